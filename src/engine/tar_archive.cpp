#include "engine/tar_archive.hpp"

#include <archive.h>
#include <archive_entry.h>
#include <sys/stat.h>

#include <memory>

#include "common/text.hpp"

namespace engine {
namespace {

using common::fail, common::Result;

Result<std::string> plain_path(const std::string& path) {
    std::vector<std::string> parts;
    for (const std::string_view part : common::split(path, '/')) {
        if (part == "." || part == ".." || path.starts_with('/')) return fail(path + " is not a plain path");
        if (!part.empty()) parts.emplace_back(part);
    }
    return common::join(parts, "/");
}

}  // namespace

Result<std::vector<ArchiveEntry>> list_tar_archive(int file) {
    const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(), archive_read_free);
    archive* const tar = reader.get();
    const auto damaged = [&] {
        const char* reason = archive_error_string(tar);
        return fail(std::string("damaged: ") + (reason ? reason : "it ends too soon"));
    };
    archive_read_support_format_tar(tar);
    constexpr size_t block = 512;
    if (archive_read_open_fd(tar, file, 20 * block) != ARCHIVE_OK) return damaged();

    std::vector<ArchiveEntry> entries;
    off_t end = 0;  // of what has been listed
    while (true) {
        archive_entry* entry = nullptr;
        const int outcome = archive_read_next_header(tar, &entry);
        if (outcome == ARCHIVE_EOF) break;
        // A warning tells that a name isn't one of the locale's.
        if (outcome != ARCHIVE_OK && outcome != ARCHIVE_WARN) return damaged();
        const char* name = archive_entry_pathname(entry);
        if (!name) name = archive_entry_pathname_utf8(entry);
        if (!name) return damaged();
        TRY(std::string path, plain_path(name));
        const off_t content = archive_filter_bytes(tar, 0), size = archive_entry_size(entry);
        end = content + size;
        const auto type = archive_entry_filetype(entry);
        if (archive_entry_hardlink(entry) || (type != AE_IFREG && type != AE_IFDIR)) continue;
        entries.push_back({.path = std::move(path),
                           .is_folder = type == AE_IFDIR,
                           .offset = content,
                           .size = size,
                           .modified = {archive_entry_mtime(entry), 0},
                           .mode = static_cast<mode_t>(archive_entry_perm(entry) & 0777)});
    }
    // An empty block follows the last file. Where it is missing, so may others.
    struct stat status;
    if (::fstat(file, &status) < 0 || status.st_size < end + static_cast<off_t>(block)) return damaged();
    return entries;
}

}  // namespace engine
