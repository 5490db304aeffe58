#include "helpers/pointer_picture.hpp"

#include <pango/pangocairo.h>

#include <algorithm>
#include <cmath>

#include "common/text.hpp"
#include "helpers/opened_library.hpp"

namespace helpers {
namespace {

constexpr int widest_box = 628, tallest_box = 99, padding = 9, corner = 7;
constexpr int box_distance_x = 20, box_distance_y = 10;

struct TextFunctions {
    void* const library = ::dlopen("libpangocairo-1.0.so.0", RTLD_NOW);
    QUILL_FUNCTION(cairo_create);
    QUILL_FUNCTION(cairo_destroy);
    QUILL_FUNCTION(cairo_image_surface_create_for_data);
    QUILL_FUNCTION(cairo_move_to);
    QUILL_FUNCTION(cairo_set_source_rgb);
    QUILL_FUNCTION(cairo_surface_destroy);
    QUILL_FUNCTION(g_object_unref);
    QUILL_FUNCTION(pango_cairo_create_layout);
    QUILL_FUNCTION(pango_cairo_show_layout);
    QUILL_FUNCTION(pango_font_description_free);
    QUILL_FUNCTION(pango_font_description_from_string);
    QUILL_FUNCTION(pango_layout_get_pixel_extents);
    QUILL_FUNCTION(pango_layout_set_ellipsize);
    QUILL_FUNCTION(pango_layout_set_font_description);
    QUILL_FUNCTION(pango_layout_set_text);
    QUILL_FUNCTION(pango_layout_set_width);
};

void blend(uint32_t& pixel, double cover) {
    uint32_t result = 0;
    for (const int shift : {0, 8, 16, 24}) {
        const double old = pixel >> shift & 255, wanted = PointerPicture::colour >> shift & 255;
        result |= static_cast<uint32_t>(old * (1 - cover) + wanted * cover + 0.5) << shift;
    }
    pixel = result;
}

// std::hypot takes care of numbers that are larger than any screen, and ten times as long.
double length(double x, double y) { return std::sqrt(x * x + y * y); }

void draw_pointer(PointerPicture& picture, const Point& direction, double ring) {
    constexpr double side = 44, height = 38.1051177665153;
    constexpr int reach = 70;
    // A point forward and to the right of the anchor, as the pointer sees it.
    const auto at = [&](double forward, double right) {
        return Point{forward * direction.x - right * direction.y, forward * direction.y + right * direction.x};
    };
    const Point corners[] = {at(0.66 * height, 0), at(-0.34 * height, side / 2), at(-0.34 * height, -side / 2)};
    const auto depth_at = [&](const Point& point) {  // in the triangle
        double depth = side;
        for (int i = 0; i < 3; ++i) {
            const Point &from = corners[i], &to = corners[(i + 1) % 3];
            depth =
                std::min(depth, ((to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x)) / side);
        }
        return depth;
    };
    for (int y = -reach; y < reach; ++y)
        for (int x = -reach; x < reach; ++x) {
            const Point point = {x + 0.5, y + 0.5};
            const double depth = depth_at(point);
            double cover = std::max(std::clamp(depth + 0.5, 0.0, 1.0), 0.45 * std::clamp(1 + depth / 10, 0.0, 1.0));
            if (ring > 0) {
                const double distance = std::abs(length(point.x, point.y) - ring);
                cover = std::max({cover, 0.35 * std::clamp(1 - distance / 14, 0.0, 1.0),
                                  0.8 * std::clamp(2.5 - distance, 0.0, 1.0)});
            }
            if (cover > 0)
                blend(picture.pixels[(picture.anchor_y + y) * PointerPicture::width + picture.anchor_x + x], cover);
        }
}

void draw_box(PointerLabel& label) {
    const auto beyond = [](int place, int size) {
        return std::max({corner - (place + 0.5), place + 0.5 - (size - corner), 0.0});
    };
    for (int y = 0; y < label.height; ++y)
        for (int x = 0; x < label.width; ++x) {
            const double distance = length(beyond(x, label.width), beyond(y, label.height));
            blend(label.pixels[y * widest_box + x], std::clamp(corner + 0.5 - distance, 0.0, 1.0));
        }
}

struct LabelPainter : TextFunctions {
    PointerLabel draw(const std::string& text, int widest) const {
        PointerLabel label{.pixels = std::vector<uint32_t>(widest_box * tallest_box)};
        cairo_surface_t* const surface =
            cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(label.pixels.data()),
                                                CAIRO_FORMAT_ARGB32, widest_box, tallest_box, widest_box * 4);
        cairo_t* const canvas = cairo_create(surface);
        PangoLayout* const layout = pango_cairo_create_layout(canvas);
        PangoFontDescription* const font = pango_font_description_from_string("Sans Semi-Bold 20px");
        pango_layout_set_font_description(layout, font);
        pango_layout_set_width(layout, (widest - 2 * padding) * PANGO_SCALE);
        pango_layout_set_ellipsize(layout, PANGO_ELLIPSIZE_END);
        pango_layout_set_text(layout, text.data(), static_cast<int>(text.size()));
        PangoRectangle area;
        pango_layout_get_pixel_extents(layout, nullptr, &area);
        label.width = area.width + 2 * padding;
        label.height = std::min(area.height + padding, tallest_box);

        draw_box(label);
        cairo_set_source_rgb(canvas, 1, 1, 1);
        cairo_move_to(canvas, padding - area.x, padding / 2);  // what is read from the right stands there
        pango_cairo_show_layout(canvas, layout);
        pango_font_description_free(font);
        g_object_unref(layout);
        cairo_destroy(canvas);
        cairo_surface_destroy(surface);
        return label;
    }
};

void put_label(PointerPicture& picture, const PointerLabel& label) {
    const int left =
        label.is_left ? picture.anchor_x - box_distance_x - label.width : picture.anchor_x + box_distance_x;
    const int top =
        label.is_below ? picture.anchor_y + box_distance_y : picture.anchor_y - box_distance_y - label.height;
    for (int y = 0; y < label.height; ++y)
        for (int x = 0; x < label.width; ++x) {
            const uint32_t pixel = label.pixels[y * widest_box + x];
            uint32_t& below = picture.pixels[(top + y) * PointerPicture::width + left + x];
            if (pixel >> 24 == 255 || below == 0)
                below = pixel;
            else
                blend(below, (pixel >> 24) / 255.0);  // the box's corner
        }
}

}  // namespace

PointerLabel draw_pointer_label(const std::string& text, const Point& target, const platform::Monitor& monitor) {
    static const LabelPainter painter;
    if (text.empty() || !painter.library) return {};
    const double room_left = target.x - box_distance_x - monitor.left;
    const double room_right = monitor.left + monitor.width - target.x - box_distance_x;
    const double widest = std::clamp<double>(std::max(room_left, room_right), 100, widest_box);
    constexpr size_t longest = 200;  // characters, of which fewer fit
    const std::string line = common::replace_all(std::string(common::first_characters(text, longest)), "\n", " ");
    PointerLabel label = painter.draw(line, static_cast<int>(widest));
    label.is_left = label.width > room_right && room_left > room_right;
    label.is_below = target.y - box_distance_y - label.height < monitor.top;
    return label;
}

PointerPicture draw_overlay_frame(const Point& direction, double ring, const PointerLabel& label) {
    PointerPicture picture;
    if (label.is_left) picture.anchor_x = PointerPicture::width - picture.anchor_x;
    draw_pointer(picture, direction, ring);
    put_label(picture, label);
    return picture;
}

}  // namespace helpers
