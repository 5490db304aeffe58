#pragma once
// Takes credentials out of a line that an installer or a sign-in has printed, and leaves the rest readable. Any thread
// may call.

#include <string>
#include <string_view>

namespace logging {

std::string redact_line_secrets(std::string_view line);

bool is_secret_key_name(std::string_view name);  // "access_token", "PASSWORD_FILE", "proxy_auth"

}  // namespace logging
