#include "state/active_homeserver.hpp"

#include <algorithm>

#include "common/text.hpp"
#include "common/url.hpp"
#include "platform/files.hpp"

namespace state {

std::optional<std::string> read_active_homeserver(const platform::Folders& folders) {
    const std::string text = platform::read_file(folders.app_data_dir() / "channels/active-homeserver").value_or("");
    const std::string_view name = common::trim(text);
    return name.empty() ? std::nullopt : std::optional(std::string(name));
}

std::string concierge_user_id(const Addresses& addresses, std::string_view homeserver) {
    std::string host = common::url_host_lower(homeserver).value_or("");
    const bool is_own = std::ranges::any_of(addresses.product_domains, [&](const std::string& domain) {
        return host == domain || host == "dev." + domain;
    });
    return "@kestrel-concierge:" + (is_own ? host : addresses.product_domains.front());
}

}  // namespace state
