#include <png.h>

#include "platform/screen.hpp"

namespace platform {
namespace {

void append(png_structp writer, png_bytep bytes, size_t size) {
    static_cast<std::string*>(png_get_io_ptr(writer))->append(reinterpret_cast<const char*>(bytes), size);
}

// Where it fails, the library jumps back to the beginning: nothing here may need a destructor.
bool write(png_structp writer, png_infop about, const Picture& picture, std::string& png) {
    if (setjmp(png_jmpbuf(writer))) return false;
    png_set_write_fn(writer, &png, append, nullptr);
    png_set_IHDR(writer, about, static_cast<png_uint_32>(picture.width), static_cast<png_uint_32>(picture.height), 8,
                 PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_compression_level(writer, 1);        // a third of the time of the usual one
    png_set_filter(writer, 0, PNG_ALL_FILTERS);  // without them, a photo takes nearly twice the room
    png_write_info(writer, about);
    png_set_bgr(writer);
    png_set_filler(writer, 0, PNG_FILLER_AFTER);
    for (size_t row = 0; row < static_cast<size_t>(picture.height); ++row)
        png_write_row(writer,
                      reinterpret_cast<png_const_bytep>(&picture.pixels[row * static_cast<size_t>(picture.width)]));
    png_write_end(writer, nullptr);
    return true;
}

}  // namespace

common::Result<std::string> encode_png(const Picture& picture) {
    std::string png;
    png_structp writer = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop about = png_create_info_struct(writer);
    const bool is_written = write(writer, about, picture, png);
    png_destroy_write_struct(&writer, &about);
    if (!is_written) return common::fail("the picture can't be saved");
    return png;
}

}  // namespace platform
