#include "shell/gtk/page_picture.hpp"

#include <memory>

namespace shell::gtk {
namespace {

using Outcome = common::Result<platform::Picture>;
using Reply = std::function<void(Outcome)>;

Outcome read_pixels(cairo_surface_t* surface) {
    cairo_surface_t* image = cairo_surface_map_to_image(surface, nullptr);
    platform::Picture picture{cairo_image_surface_get_width(image), cairo_image_surface_get_height(image), {}};
    const unsigned char* row = cairo_image_surface_get_data(image);
    const int row_size = cairo_image_surface_get_stride(image);
    picture.pixels.reserve(static_cast<size_t>(picture.width) * static_cast<size_t>(picture.height));
    for (int y = 0; row && y < picture.height; ++y, row += row_size) {
        const auto* pixels = reinterpret_cast<const uint32_t*>(row);  // Cairo keeps them as we do
        picture.pixels.insert(picture.pixels.end(), pixels, pixels + picture.width);
    }
    cairo_surface_unmap_image(surface, image);
    if (picture.pixels.empty()) return common::fail("empty snapshot");
    return picture;
}

}  // namespace

void take_picture(WebKitWebView* page, Reply reply) {
    const auto on_picture = [](GObject* page, GAsyncResult* result, gpointer data) {
        const std::unique_ptr<Reply> reply(static_cast<Reply*>(data));
        g_autoptr(GError) error = nullptr;
        cairo_surface_t* surface = webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(page), result, &error);
        if (!surface) return (*reply)(common::fail(std::string("snapshot: ") + error->message));
        (*reply)(read_pixels(surface));
        cairo_surface_destroy(surface);
    };
    webkit_web_view_get_snapshot(page, WEBKIT_SNAPSHOT_REGION_VISIBLE, WEBKIT_SNAPSHOT_OPTIONS_NONE, nullptr,
                                 on_picture, new Reply(std::move(reply)));
}

}  // namespace shell::gtk
