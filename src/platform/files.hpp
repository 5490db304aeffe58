#pragma once
// Reading and replacing files. A shared file is replaced whole: its readers see the old content or the new one.
// Only "not found" means that a file is not there; every other failure is one, and leaves the file as it is.

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/json.hpp"
#include "common/result.hpp"

namespace platform {

// "No such file or directory (os error 2)"
std::string system_error_text(int number);
common::ErrorKind system_error_kind(int number);
// fail("mkdir /x: No such file or directory (os error 2)"), with the kind that belongs to the number
common::Failure system_failure(std::string_view what, int number);

// A failure of kind not_found when there is none.
common::Result<std::string> read_file(const std::filesystem::path& path);
// Nothing when the file does not exist.
common::Result<std::optional<std::string>> read_file_if_present(const std::filesystem::path& path);

// For documents that only others write: a missing or damaged one is null, which has no members.
common::Json read_json(const std::filesystem::path& path);

// Writes a private sibling, flushes it and renames it over the target, or over the file that a link names. Missing
// folders are made. A new file gets mode 0600 unless another is given; an existing one keeps its own.
common::Result<> write_file_atomic(const std::filesystem::path& path, std::string_view bytes,
                                   std::filesystem::perms mode_of_new = std::filesystem::perms::owner_read |
                                                                        std::filesystem::perms::owner_write);

// Reads, edits and replaces one document; calls for one file come one after the other. The edit gets nothing when there
// is no file, and returns nothing to remove it.
using Edit = std::function<common::Result<std::optional<std::string>>(std::optional<std::string>)>;
common::Result<> edit_file(const std::filesystem::path& path, const Edit& edit);

// Sets members of a JSON object to texts and keeps the others. What is no JSON object is replaced by one.
using KeysAndValues = std::vector<std::pair<std::string, std::string>>;
common::Result<> merge_json_file_strings(const std::filesystem::path& path, const KeysAndValues& members);

// For markers of one line that nobody relies on: writes the text and a line feed in place, or removes the file when
// there is no text. Failures are ignored, and no folder is made.
void write_or_remove_file(const std::filesystem::path& folder, std::string_view name,
                          const std::optional<std::string>& text);

// What the files below a path take; links count themselves, and what cannot be read counts nothing.
uint64_t tree_size_bytes(const std::filesystem::path& path);

}  // namespace platform
