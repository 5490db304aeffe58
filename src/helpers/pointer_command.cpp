#include "helpers/pointer_command.hpp"

#include <algorithm>
#include <cmath>

#include "common/json.hpp"

namespace helpers {

std::optional<OverlayCommand> parse_overlay_command(std::string_view text, double last_stamp) {
    const common::Json command = common::parse_json(text).value_or({});
    const auto stamp = command["ts"].as_number(), x = command["nx"].as_number(), y = command["ny"].as_number();
    if (!stamp || !(*stamp > last_stamp)) return std::nullopt;
    if (command["hide"] == common::Json(true)) return OverlayCommand{.stamp = *stamp, .hides = true};
    if (!x || !y) return std::nullopt;
    return OverlayCommand{.stamp = *stamp,
                          .place = {*x, *y},
                          .screen_width = command["sw"].as_number().value_or(0),
                          .screen_height = command["sh"].as_number().value_or(0),
                          .label = command["label"].text_or("")};
}

double read_overlay_command_stamp(std::string_view text) {
    return common::parse_json(text).value_or({})["ts"].as_number().value_or(0);
}

platform::Monitor pick_overlay_monitor(const std::vector<platform::Monitor>& monitors, double width, double height) {
    const auto same_size = std::ranges::find_if(monitors, [&](const platform::Monitor& monitor) {
        return std::abs(monitor.width - width) < 1 && std::abs(monitor.height - height) < 1;
    });
    return same_size != monitors.end() ? *same_size : platform::find_primary_monitor(monitors);
}

std::pair<Point, Point> overlay_path_point(const Point& start, const Point& target, double progress) {
    const double rise = std::min(0.2 * std::hypot(target.x - start.x, target.y - start.y), 80.0);
    const Point top = {(start.x + target.x) / 2, (start.y + target.y) / 2 - rise};
    const double even = std::clamp(progress, 0.0, 1.0), part = even * even * (3 - 2 * even), rest = 1 - part;
    const auto place = [&](double Point::*axis) {
        return rest * rest * start.*axis + 2 * rest * part * top.*axis + part * part * target.*axis;
    };
    const auto speed = [&](double Point::*axis) {
        return 2 * rest * (top.*axis - start.*axis) + 2 * part * (target.*axis - top.*axis);
    };
    const Point way = {speed(&Point::x), speed(&Point::y)};
    const double length = std::hypot(way.x, way.y);
    const Point direction = length > 1e-6 ? Point{way.x / length, way.y / length} : Point{0, -1};
    return {{place(&Point::x), place(&Point::y)}, direction};
}

}  // namespace helpers
