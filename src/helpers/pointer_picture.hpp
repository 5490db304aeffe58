#pragma once
// What the agent's pointer looks like.

#include <cstdint>
#include <string>
#include <vector>

#include "helpers/pointer_command.hpp"

namespace helpers {

// A box beside the pointer that says what it points at: to the right and above, unless the monitor ends there.
struct PointerLabel {
    int width = 0;
    int height = 0;
    bool is_left = false;
    bool is_below = false;
    std::vector<uint32_t> pixels{};  // as in a picture; each row is as long as the widest box
};
PointerLabel draw_pointer_label(const std::string& text, const Point& target, const platform::Monitor& monitor);

struct PointerPicture {
    static constexpr int width = 760;
    static constexpr int height = 220;
    static constexpr uint32_t colour = 0xff339eff;  // of all but the label's text

    int anchor_x = 110;  // the pixel that lies on what is pointed at
    int anchor_y = 110;
    std::vector<uint32_t> pixels = std::vector<uint32_t>(width * height);  // 0xAARRGGBB, times their alpha
};
// `ring` is the radius of the circle around the place, 0 for none.
PointerPicture draw_overlay_frame(const Point& direction, double ring, const PointerLabel& label);

}  // namespace helpers
