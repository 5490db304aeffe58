#include "redlamp/recording_mark.hpp"

#include <algorithm>
#include <cmath>

namespace redlamp {
namespace {

// Most trays show no title, so its dot and its word are drawn, 22 units wide and high as their icons are.
struct Stroke {
    double x, y, to_x, to_y;
    double radius = 1;
};
constexpr Stroke strokes[] = {
    {11, 5.5, 11, 5.5, 5.5},                                                                       // the dot
    {2, 13, 2, 21},          {2, 13, 5, 13},   {6, 14, 6, 16},   {2, 17, 5, 17},  {4, 17, 6, 21},  // R
    {9, 13, 9, 21},          {9, 13, 13, 13},  {9, 17, 12, 17},  {9, 21, 13, 21},                  // E
    {16, 14, 16, 20},        {17, 13, 20, 13}, {17, 21, 20, 21},                                   // C
};
constexpr uint32_t red = 0xe5484d;  // seen on light and on dark panels

// How far the point lies outside of the stroke.
double distance(const Stroke& stroke, double x, double y) {
    const double along_x = stroke.to_x - stroke.x, along_y = stroke.to_y - stroke.y;
    const double square = along_x * along_x + along_y * along_y;
    const double part =
        square > 0 ? std::clamp(((x - stroke.x) * along_x + (y - stroke.y) * along_y) / square, 0.0, 1.0) : 0;
    return std::hypot(stroke.x + part * along_x - x, stroke.y + part * along_y - y) - stroke.radius;
}

platform::Picture draw_mark() {
    constexpr int scale = 2, size = 22 * scale;
    platform::Picture picture{size, size, {}};
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            double nearest = size;
            for (const Stroke& stroke : strokes)
                nearest = std::min(nearest, distance(stroke, (x + 0.5) / scale, (y + 0.5) / scale));
            const double cover = std::clamp(0.5 - nearest * scale, 0.0, 1.0);
            picture.pixels.push_back(static_cast<uint32_t>(std::lround(cover * 255)) << 24 | red);
        }
    return picture;
}

}  // namespace

platform::TrayLook recording_mark() {
    return {.name = "redlamp", .title = "⏺ REC", .tool_tip = "Kestrel screen recording", .picture = draw_mark()};
}

}  // namespace redlamp
