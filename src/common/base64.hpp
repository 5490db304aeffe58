#pragma once
// Base64 of the standard alphabet; that of the web is read, too. Any thread may call.

#include <optional>
#include <string>
#include <string_view>

namespace common {

std::string base64_encode(std::string_view bytes);                // padded
std::optional<std::string> base64_decode(std::string_view text);  // blanks don't count, nor does missing padding

}  // namespace common
