#pragma once
// Writing the small files in DATA/accounts. Any thread may call.

#include <filesystem>
#include <source_location>
#include <string_view>

#include "common/result.hpp"

namespace accounts {

// Whole or not at all, readable for the user alone. The failure names who asked.
common::Result<> save_account_file(const std::filesystem::path& path, std::string_view bytes,
                                   std::source_location caller = std::source_location::current());

}  // namespace accounts
