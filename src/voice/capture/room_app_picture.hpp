#pragma once
// Pictures of an app that a page shows in one of its frames, for the page. Any thread may call.

#include <optional>

#include "commands/table.hpp"
#include "common/clock.hpp"
#include "common/record.hpp"
#include "shell/shell.hpp"

namespace voice {

struct CaptureRect {  // as the page lays itself out
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;

    bool is_usable() const;

    static constexpr auto members() {
        return common::members("CaptureRect", common::required("x", &CaptureRect::x),
                               common::required("y", &CaptureRect::y), common::required("width", &CaptureRect::width),
                               common::required("height", &CaptureRect::height));
    }
};

// That part of a window's picture, which has `scale` pixels for each of the page's; at most 1600 pixels wide where
// `share` is 1. None when the rectangle lies beside it.
std::optional<platform::Picture> crop_capture(const platform::Picture& window, const CaptureRect& rect, double scale,
                                              double share);

void add_room_app_picture_commands(commands::Table& table, shell::Shell& shell, common::Clock& clock);

}  // namespace voice
