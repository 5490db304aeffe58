#pragma once
// Comparing paths, and texts regardless of their case.

#include <filesystem>
#include <string>
#include <string_view>

namespace platform {

std::string lower_case(std::string_view text);  // in any script

// "/" for every backslash, and no double quotes. Command lines are compared in this form.
std::string unquoted_forward_slash_path(std::string_view text);

// Whether a path is the folder or lies below it, where links lead. What does not exist is taken as it is written.
bool lies_inside(const std::filesystem::path& path, const std::filesystem::path& folder);

}  // namespace platform
