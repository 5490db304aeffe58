#pragma once
// Where the cloud is: the production one's address, the development one's, or another that the user has set. Nobody
// else decides this. Any thread may call.

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "platform/environment.hpp"
#include "state/addresses.hpp"
#include "state/homeserver_cloud.hpp"

namespace cloud {

using state::CloudEnv, state::homeserver_cloud_env;

// The name in the vault of something that belongs to one cloud: "WYF_CLOUD_TOKEN_HTTPS___A_B_<digits>".
std::string cloud_credential_key(std::string_view name, std::string_view base);

class CloudBase {
public:
    // WYF_CLOUD_ORIGIN stands above every choice.
    CloudBase(const state::Addresses& addresses, const platform::Environment& environment);

    void choose(CloudEnv cloud) { chosen_ = cloud; }

    std::string effective_cloud_base_url() const { return base_of(chosen_); }  // without a slash at its end
    std::string base_of(CloudEnv cloud) const;                                 // what it would be
    // Earlier versions kept what belongs to this base under the names of these.
    std::vector<std::string> former_bases(std::string_view base) const;

private:
    const state::Addresses& addresses_;
    const std::string cloud_origin_override_;
    const std::string shipped_cloud_base_url_;
    std::atomic<CloudEnv> chosen_ = CloudEnv::none;
};

}  // namespace cloud
