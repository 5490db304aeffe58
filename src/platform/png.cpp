#include <png.h>

#include "platform/screen.hpp"

namespace platform {

common::Result<std::string> encode_png(const Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(picture.width);
    image.height = static_cast<png_uint_32>(picture.height);
    image.format = PNG_FORMAT_BGR;
    image.flags = PNG_IMAGE_FLAG_FAST;
    std::string colours;  // without what lies between them
    colours.reserve(picture.pixels.size() * 3);
    for (const uint32_t pixel : picture.pixels)
        colours.append({static_cast<char>(pixel), static_cast<char>(pixel >> 8), static_cast<char>(pixel >> 16)});
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::string png(size, '\0');
    if (!png_image_write_to_memory(&image, png.data(), &size, false, colours.data(), 0, nullptr))
        return common::fail(std::string("the picture can't be saved: ") + image.message);
    png.resize(size);
    return png;
}

}  // namespace platform
