#include "state/homeserver_cloud.hpp"

#include "common/url.hpp"

namespace state {

CloudEnv homeserver_cloud_env(const Addresses& addresses, std::string_view homeserver) {
    const auto host = common::url_host_lower(homeserver);
    for (const std::string& domain : addresses.product_domains) {
        if (host == domain) return CloudEnv::production;
        if (host == "dev." + domain) return CloudEnv::development;
    }
    return CloudEnv::none;
}

std::string concierge_user_id(const Addresses& addresses, std::string_view homeserver) {
    const std::string host = common::url_host_lower(homeserver).value_or("");
    const bool is_legacy = !host.empty() && host == addresses.legacy_domain;
    const bool is_own = homeserver_cloud_env(addresses, homeserver) != CloudEnv::none;
    return "@kestrel-concierge:" + (is_legacy ? addresses.product_domains.back()
                                    : is_own  ? host
                                              : addresses.product_domains.front());
}

}  // namespace state
