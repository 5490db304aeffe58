/*
 * Lists the files and folders of a tar archive with the place and size of their content, which
 * itself stays unread. list_tar_archive() goes from header to header, checks each one's sum and
 * numbers, and keeps a long path from an extra entry until the entry it belongs to. Links and
 * devices are left out of the list. One damaged header or one path that isn't plain makes the
 * whole call fail.
 */
#include "platform/tar_archive.hpp"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <numeric>
#include <optional>
#include <utility>

#include "common/text.hpp"

namespace platform {
namespace {

using common::Result;

// As it stands in the archive. Texts end at their size or at a zero, numbers are octal.
struct Header {
    char name[100];
    char mode[8];
    char owner[16];
    char size[12];
    char modified[12];
    char checksum[8];
    char type;
    char link[100];
    char format[8];
    char owner_names[64];
    char device[16];
    char folder[155];
    char rest[12];
};
constexpr off_t block = 512;
static_assert(sizeof(Header) == block);

template <size_t size>
std::string_view text(const char (&field)[size]) {
    const std::string_view all(field, size);
    return all.substr(0, all.find('\0'));
}

// "0000644" gives 420. An empty field, or one with anything but a number in it, gives none, which
// the caller takes as damage.
template <size_t size>
std::optional<int64_t> number(const char (&field)[size]) {
    const std::string_view digits = common::trim(text(field));
    int64_t value = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value, 8);
    return error == std::errc() && end == digits.end() ? std::optional(value) : std::nullopt;
}

// The sum counts its own field as eight spaces, so the header comes as a copy that can be changed.
// A checksum that can't be read is none, and that equals no sum.
bool is_intact(Header header) {
    const auto checksum = number(header.checksum);
    std::ranges::fill(header.checksum, ' ');
    const auto* bytes = reinterpret_cast<const unsigned char*>(&header);
    return checksum == std::accumulate(bytes, bytes + sizeof header, int64_t{0});
}

// The path among records such as "21 path=a/long/path\n"; empty when it is not among them.
std::string path_record(std::string_view records) {
    while (!records.empty()) {
        size_t length = 0;
        const char* end = std::from_chars(records.begin(), records.end(), length).ptr;
        // The length counts the whole record with its digits, space and newline: in "12
        // path=a/b\n" it is 12, `key` is 3, and the 8 characters from there are the record. Where
        // no number can be read the length stays 0, which ends the loop.
        const size_t key = static_cast<size_t>(end - records.begin()) + 1;
        if (length <= key || length > records.size()) break;
        const std::string_view record = records.substr(key, length - key - 1);
        if (record.starts_with("path=")) return std::string(record.substr(5));
        records.remove_prefix(length);
    }
    return {};
}

common::Failure damaged(off_t offset) { return common::fail("damaged at byte " + std::to_string(offset)); }

// Refuses what could lead out of the folder that the archive is unpacked to. Empty parts are
// dropped, so "a//b/" becomes "a/b".
Result<std::string> plain_path(const std::string& path) {
    std::vector<std::string> parts;
    for (const std::string_view part : common::split(path, '/')) {
        if (part == "." || part == ".." || path.starts_with('/')) return common::fail(path + " is not a plain path");
        if (!part.empty()) parts.emplace_back(part);
    }
    return common::join(parts, "/");
}

}  // namespace

Result<std::vector<ArchiveEntry>> list_tar_archive(int file) {
    std::vector<ArchiveEntry> entries;
    std::string long_path;  // of the next entry
    off_t offset = 0;
    while (true) {
        Header header;
        if (::pread(file, &header, sizeof header, offset) != sizeof header) return damaged(offset);
        if (header.name[0] == '\0') return entries;  // an empty block is the end
        const auto size = number(header.size), modified = number(header.modified), mode = number(header.mode);
        if (!is_intact(header) || !size || !modified || !mode) return damaged(offset);
        const off_t content = offset + block;
        // Content fills whole blocks: 513 bytes take 1024, and 0 bytes take none.
        offset = content + (*size + block - 1) / block * block;

        if (header.type == 'L' || header.type == 'x') {  // what does not fit into the next header
            constexpr int64_t most = 1 << 20;
            std::string extra(static_cast<size_t>(std::min(*size, most)), '\0');
            // Beyond 1 MiB the buffer is smaller than the size, so the count can't match and the
            // entry counts as damaged, without a huge allocation.
            if (::pread(file, extra.data(), extra.size(), content) != *size) return damaged(content);
            long_path = header.type == 'L' ? extra.substr(0, extra.find('\0')) : path_record(extra);
            continue;
        }
        // The long path is left alone here, since such an entry may stand between it and its
        // owner.
        if (header.type == 'K' || header.type == 'g') continue;  // the target of a link, and what concerns all entries

        // Taking the path empties it, also for entries that are not listed, so a link's long path
        // doesn't pass to the next file.
        std::string path = std::exchange(long_path, {});
        if (path.empty()) {
            path = text(header.name);
            // Only the format whose text is exactly "ustar" keeps the front of the path in this
            // field. GNU's older one has spaces after the word and uses the place differently.
            if (text(header.format) == "ustar" && header.folder[0])
                path = std::string(text(header.folder)) + "/" + path;
        }
        TRY(path, plain_path(path));
        const bool is_folder = header.type == '5';
        if (is_folder || header.type == '0' || header.type == '\0')
            entries.push_back(
                {std::move(path), is_folder, content, *size, {*modified, 0}, static_cast<mode_t>(*mode & 0777)});
    }
}

}  // namespace platform
