#include "shell/shell.hpp"

#include <algorithm>

namespace shell {

bool Shell::is_shown(const std::string& label) const {
    const auto window = state(label);
    return window && window->visible && !window->minimized;
}

std::optional<Monitor> Shell::primary_monitor() const {
    const auto all = monitors();
    return all.empty() ? std::nullopt : std::optional(all.front());
}

std::optional<Monitor> Shell::monitor_at(Position position) const {
    const auto all = monitors();
    const auto found = std::ranges::find_if(all, [&](const Monitor& monitor) {
        const int x = position.x - monitor.position.x;
        const int y = position.y - monitor.position.y;
        return x >= 0 && y >= 0 && x * monitor.scale < monitor.size.width && y * monitor.scale < monitor.size.height;
    });
    return found == all.end() ? std::nullopt : std::optional(*found);
}

}  // namespace shell
