#pragma once
// What the agent's pointer is told, and the way that it takes.

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/x_connection.hpp"

namespace helpers {

struct Point {
    double x = 0;
    double y = 0;
    bool operator==(const Point&) const = default;
};

// A place is a fraction of the width and height of the screen that the agent has seen.
struct OverlayCommand {
    double stamp = 0;
    bool hides = false;
    Point place{};
    double screen_width = 0;  // 0 where the agent doesn't say
    double screen_height = 0;
    std::string label{};
    bool operator==(const OverlayCommand&) const = default;
};
// None when the text isn't one, or is no newer than the last.
std::optional<OverlayCommand> parse_overlay_command(std::string_view text, double last_stamp);
double read_overlay_command_stamp(std::string_view text);  // 0 when there is none

// The first of that size, else the primary one.
platform::Monitor pick_overlay_monitor(const std::vector<platform::Monitor>& monitors, double width, double height);

// An arc, slower at both ends. Gives the place there, and the direction as a vector of length 1.
std::pair<Point, Point> overlay_path_point(const Point& start, const Point& target, double progress);

}  // namespace helpers
