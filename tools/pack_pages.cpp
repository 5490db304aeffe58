// Build tool: packs a folder of web pages into one file that the program carries.
//
//     pack_pages FOLDER PACK

#include <brotli/encode.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <thread>
#include <unordered_map>
#include <vector>

#include "app/context/pack.hpp"
#include "common/bug.hpp"
#include "common/print.hpp"
#include "common/result.hpp"
#include "platform/files.hpp"

namespace {

namespace fs = std::filesystem;
using common::fail;
using common::Result;

constexpr int window_bits = 22;
constexpr int quality = 5;  // 9 takes five times as long for a tenth less

struct Page {
    std::string key;
    uint64_t file_size;
    std::string body;  // the file, until it is compressed
};

void compress(Page& page) {
    std::string stream(BrotliEncoderMaxCompressedSize(page.file_size), '\0');
    size_t size = stream.size();
    if (!BrotliEncoderCompress(quality, window_bits, BROTLI_MODE_GENERIC, page.file_size,
                               reinterpret_cast<const uint8_t*>(page.body.data()), &size,
                               reinterpret_cast<uint8_t*>(stream.data())))
        common::bug("cannot compress " + page.key);
    if (size >= page.file_size) return;
    stream.resize(size);
    if (app::unpack(stream, page.file_size) != page.body) common::bug(page.key + " does not decode to itself");
    page.body = std::move(stream);
}

// A window waits for whatever it loads, and decoding takes longer than all the rest of an answer. So only source maps
// are compressed: a good part of the text, which nobody but a developer's tools asks for.
void compress_source_maps(std::vector<Page>& pages) {
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> threads;
    for (unsigned i = 0; i < std::max(1U, std::thread::hardware_concurrency()); ++i)
        threads.emplace_back([&] {
            for (size_t place; (place = next++) < pages.size();)
                if (pages[place].key.ends_with(".map")) compress(pages[place]);
        });
}

// Header, entries, then keys and bodies; equal bodies once.
std::string joined(const std::vector<Page>& pages) {
    const app::PackHeader header{pages.size()};
    std::vector<app::PackEntry> entries;
    std::string bytes(sizeof header + pages.size() * sizeof(app::PackEntry), '\0');
    std::unordered_map<std::string_view, uint64_t> bodies;
    for (const Page& page : pages) {
        const uint64_t key = bytes.size();
        bytes += page.key;
        const auto [body, is_new] = bodies.try_emplace(page.body, bytes.size());
        if (is_new) bytes += page.body;
        entries.push_back({key, page.key.size(), body->second, page.body.size(), page.file_size});
    }
    std::memcpy(bytes.data(), &header, sizeof header);
    std::memcpy(bytes.data() + sizeof header, entries.data(), entries.size() * sizeof(app::PackEntry));
    return bytes;
}

Result<> run(const fs::path& root, const fs::path& pack) {
    std::vector<Page> pages;
    for (const fs::directory_entry& entry :
         fs::recursive_directory_iterator(root, fs::directory_options::follow_directory_symlink)) {
        if (entry.is_directory()) continue;
        TRY(std::string file, platform::read_file(entry.path()));
        pages.push_back({"/" + entry.path().lexically_relative(root).string(), file.size(), std::move(file)});
    }
    std::ranges::sort(pages, {}, &Page::key);
    if (!std::ranges::binary_search(pages, "/index.html", {}, &Page::key))
        return fail(root.string() + " has no index.html");
    compress_source_maps(pages);
    const std::string bytes = joined(pages);
    CHECK(platform::write_file_atomic(pack, bytes));
    common::print_output(fmt::format("Packed {} files into {:.1f} MB", pages.size(), bytes.size() / 1e6));
    return {};
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        common::print_line(STDERR_FILENO, "usage: pack_pages FOLDER PACK");
        return 2;
    }
    try {
        const Result<> done = run(arguments[1], arguments[2]);
        if (!done) common::print_line(STDERR_FILENO, "pack_pages: " + done.error().text);
        return done ? 0 : 1;
    } catch (const fs::filesystem_error& error) {
        common::print_line(STDERR_FILENO, std::string("pack_pages: ") + error.what());
        return 1;
    }
}
