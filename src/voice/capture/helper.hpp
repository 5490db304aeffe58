#pragma once
// Starts this program again as one of its own helpers, which lives as long as its input is open. What it says goes to
// the log.

#include <filesystem>
#include <memory>
#include <string>

#include "platform/host.hpp"

namespace voice {

common::Result<std::unique_ptr<platform::Child>> start_helper(
    platform::Host& host, const std::string& mode, const std::filesystem::path& file,
    std::vector<std::pair<std::string, std::string>> environment = {});

}  // namespace voice
