#include "app/tray/rows.hpp"

#include <utility>

namespace app {

void Rows::append(shell::MenuItem item) {
    if (std::exchange(separated_, false) && !menu_.empty()) menu_.push_back({});
    menu_.push_back(std::move(item));
}

void Rows::add(std::string id, std::string text, Action action, char control_key) {
    if (!action) return;
    actions_[id] = std::move(action);
    append({.id = std::move(id), .text = std::move(text), .control_key = control_key});
}

void Rows::add(std::string id, std::string text, std::function<void()> action, char control_key) {
    if (action)
        add(
            std::move(id), std::move(text), [action](std::stop_token) { action(); }, control_key);
}

void Rows::tell(std::string id, std::string text) {
    append({.id = std::move(id), .text = std::move(text), .enabled = false});
}

void Rows::open(std::string text, Rows rows, bool enabled, std::string id) {
    if (rows.menu_.empty()) return;
    append({.id = std::move(id), .text = std::move(text), .enabled = enabled, .items = std::move(rows.menu_)});
    actions_.merge(rows.actions_);
}

void Rows::separate() { separated_ = true; }

Rows::Action Rows::action(const std::string& id) const {
    const auto found = actions_.find(id);
    return found == actions_.end() ? nullptr : found->second;
}

}  // namespace app
