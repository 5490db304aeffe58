#pragma once
// Whether the user lets programs hear him, and where he changes that. Any thread may call.

#include <stop_token>
#include <string_view>

#include "platform/host.hpp"

namespace platform {

std::string_view microphone_consent(Host& host, std::stop_token stop);  // "granted", "denied" or "unknown"

common::Result<> open_microphone_settings(Host& host);  // those of the desktop

}  // namespace platform
