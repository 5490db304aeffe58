#pragma once
// Every port, outside address, domain and public key that the program knows, in one record. Tests replace it, so that
// they never meet a running quill or a real service.

#include <cstdint>
#include <string>
#include <vector>

#include "common/record.hpp"

namespace state {

struct Addresses {
    uint16_t ui_port = 44548;  // 0: any free one
    std::string cloud_token_prefix = "wyfc_";
    // The maker's own domains and their variants; pages below /app/ there may be shown in our windows.
    std::vector<std::string> first_party_hosts;
    std::vector<std::string> deep_link_schemes = {"wayfarer", "wyf.example"};

    static constexpr auto members() {
        return common::members("Addresses", common::member("ui_port", &Addresses::ui_port),
                               common::member("cloud_token_prefix", &Addresses::cloud_token_prefix),
                               common::member("first_party_hosts", &Addresses::first_party_hosts),
                               common::member("deep_link_schemes", &Addresses::deep_link_schemes));
    }
};

}  // namespace state
