#include "state/active_homeserver.hpp"

#include "common/text.hpp"
#include "common/url.hpp"
#include "platform/files.hpp"

namespace state {

std::optional<std::string> read_active_homeserver(const platform::Folders& folders) {
    const std::string text = platform::read_file(folders.app_data_dir() / "channels/active-homeserver").value_or("");
    const std::string_view name = common::trim(text);
    return name.empty() ? std::nullopt : std::optional(std::string(name));
}

CloudEnv homeserver_cloud_env(const Addresses& addresses, std::string_view homeserver) {
    const auto host = common::url_host_lower(homeserver);
    for (const std::string& domain : addresses.product_domains) {
        if (host == domain) return CloudEnv::production;
        if (host == "dev." + domain) return CloudEnv::development;
    }
    return CloudEnv::none;
}

std::string concierge_user_id(const Addresses& addresses, std::string_view homeserver) {
    const bool is_own = homeserver_cloud_env(addresses, homeserver) != CloudEnv::none;
    return "@kestrel-concierge:" + (is_own ? *common::url_host_lower(homeserver) : addresses.product_domains.front());
}

}  // namespace state
