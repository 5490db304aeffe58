#pragma once
// Where the web pages of the user's chat server lie. Mostly that follows from its domain, but one of his own may be
// anywhere, so the address at which he has signed in is kept: DATA/channels/active-homeserver-base, for one domain at a
// time. Any thread may call.

#include <optional>
#include <string>
#include <string_view>

#include "platform/folders.hpp"

namespace state {

bool is_loopback_host(std::string_view host);  // as a URL has it: also names below "localhost"

// Without slashes at the end; none when the address can't belong to the domain.
std::optional<std::string> validate_homeserver_base(std::string_view domain, std::string_view base);

std::string chat_base_url(const platform::Folders& folders, const std::string& domain);

// Without a valid address, one that is known for the domain stays. A failure is only logged.
void record_homeserver_base(const platform::Folders& folders, const std::string& domain,
                            const std::optional<std::string>& base);

}  // namespace state
