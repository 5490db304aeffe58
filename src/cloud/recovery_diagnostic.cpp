#include "cloud/recovery_diagnostic.hpp"

#include <fmt/format.h>

#include "common/log.hpp"

namespace cloud {

void log_recovery_diagnostic(std::string_view component, std::string_view code) {
    common::log(fmt::format("recovery-diagnostic component={} code={}", component, code));
}

std::string_view sign_in_code(const common::Error& error) {
    const std::string_view text = error.text;
    if (text.contains("sign-in timed out")) return "login_timeout";
    if (text.starts_with("no cloud session")) return "no_session";
    if (text.starts_with("request failed:")) return "network_error";
    if (text.starts_with("cloud returned ")) return "http_error";
    if (text.starts_with("the browser is signed in to another cloud account")) return "other_account";
    return "unknown_error";
}

}  // namespace cloud
