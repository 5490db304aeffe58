#include "cloud/cloud_base.hpp"

#include <fmt/format.h>

#include "cloud/web_client.env.hpp"
#include "cloud/web_client.json.hpp"
#include "common/json.hpp"
#include "common/text.hpp"

namespace cloud {
namespace {

std::string without_slashes(std::string_view url) {
    url = common::trim(url);
    return std::string(url.substr(0, url.find_last_not_of('/') + 1));
}

// The cloud that the chat client in the pages was made for.
std::string shipped_cloud_base_url(const state::Addresses& addresses) {
    const common::Json config = common::parse_json(web_client_json).value_or({});
    const common::Json::Array* const list = config["homeserverList"].as_array();
    const size_t chosen = config["defaultHomeserver"].as_unsigned().value_or(0);
    const std::string homeserver = (list && chosen < list->size() ? (*list)[chosen] : common::Json())
                                       .text_or(config["clerk"]["primaryDomain"].text_or(""));
    if (homeserver_cloud_env(addresses, homeserver) == CloudEnv::development) return addresses.cloud_base_dev;

    constexpr std::string_view name = "VITE_CLOUD_ORIGIN=";
    for (std::string_view line : common::lines(web_client_env)) {
        line = common::trim(line);
        if (!line.starts_with(name)) continue;
        line = common::trim(line.substr(name.size()));
        const size_t start = line.find_first_not_of("\"'");
        if (start == std::string_view::npos) continue;
        line = line.substr(start, line.find_last_not_of("\"'") + 1 - start);
        if (std::string base = without_slashes(line); !base.empty()) return base;
    }
    return addresses.cloud_base;
}

}  // namespace

std::string cloud_credential_key(std::string_view name, std::string_view base) {
    std::string key(name);
    key += '_';
    for (std::string_view rest = base; !rest.empty();) {
        const common::Character character = common::first_character(rest);
        const char32_t code = character.code;
        if (code >= 'a' && code <= 'z')
            key += static_cast<char>(code - 'a' + 'A');
        else
            key += (code >= 'A' && code <= 'Z') || (code >= '0' && code <= '9') ? static_cast<char>(code) : '_';
        rest.remove_prefix(character.size);
    }
    uint64_t hash = 0xcbf29ce484222325;  // FNV-1a
    for (const char byte : base) hash = (hash ^ static_cast<unsigned char>(byte)) * 0x100000001b3;
    return key + fmt::format("_{:016X}", hash);
}

CloudBase::CloudBase(const state::Addresses& addresses, const platform::Environment& environment)
    : addresses_(addresses),
      cloud_origin_override_(without_slashes(environment.get_or("WYF_CLOUD_ORIGIN", ""))),
      shipped_cloud_base_url_(shipped_cloud_base_url(addresses)) {}

std::string CloudBase::base_of(CloudEnv cloud) const {
    if (!cloud_origin_override_.empty()) return cloud_origin_override_;
    switch (cloud) {
        case CloudEnv::production: return addresses_.cloud_base;
        case CloudEnv::development: return addresses_.cloud_base_dev;
        case CloudEnv::none: break;
    }
    return shipped_cloud_base_url_;
}

std::vector<std::string> CloudBase::former_bases(std::string_view base) const {
    return base == addresses_.cloud_base ? addresses_.former_cloud_bases : std::vector<std::string>();
}

}  // namespace cloud
