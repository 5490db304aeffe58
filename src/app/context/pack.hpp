#pragma once
// How the web pages lie in the program. A pack is a header, its entries in the order of their keys, then the bytes that
// they point to. tools/pack_pages.cpp writes it, assets.cpp reads it.

#include <brotli/decode.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace app {

struct PackHeader {
    uint64_t count;
};

// All offsets count from the start of the pack.
struct PackEntry {
    uint64_t key_offset;  // the file's path below the packed folder, beginning with "/"
    uint64_t key_size;
    uint64_t body_offset;  // equal files share one
    uint64_t body_size;
    uint64_t file_size;
};

// The file that a body stands for: one Brotli stream, or the file itself where the sizes are equal. None when it is
// damaged.
inline std::optional<std::string> unpack(std::string_view body, size_t file_size) {
    if (body.size() == file_size) return std::string(body);
    std::string file;
    bool whole = false;
    file.resize_and_overwrite(file_size, [&](char* buffer, size_t size) {
        size_t decoded = size;
        whole = BrotliDecoderDecompress(body.size(), reinterpret_cast<const uint8_t*>(body.data()), &decoded,
                                        reinterpret_cast<uint8_t*>(buffer)) == BROTLI_DECODER_RESULT_SUCCESS &&
                decoded == size;
        return whole ? size : 0;
    });
    if (!whole) return std::nullopt;
    return file;
}

}  // namespace app
