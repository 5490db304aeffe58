#pragma once
// Every port, outside address, domain and public key that the program knows, in one record. Tests replace it, so that
// they never meet a running quill or a real service.

#include <cstdint>
#include <string>
#include <vector>

#include "common/record.hpp"

namespace state {

struct Addresses {
    uint16_t ui_port = 44548;     // 0: any free one
    uint16_t voice_port = 9900;   // of the engine's voice service
    uint16_t vision_port = 7847;  // of its control of the screen
    // Where a core listens that the user started himself.
    std::string shared_tmux_socket = "/tmp/kestrel-tmux.sock";
    std::string cloud_token_prefix = "wyfc_";
    // The maker's own domains and their variants; pages below /app/ there may be shown in our windows.
    std::vector<std::string> first_party_hosts = {
        "wayfarer.example",          "wyf.example",          "dev.wayfarer.example",      "dev.wyf.example",
        "apps.wayfarer.example",     "apps.wyf.example",     "chat.wayfarer.example",     "chat.wyf.example",
        "dev-apps.wayfarer.example", "dev-chat.wyf.example", "dev-chat.wayfarer.example", "dev-apps.wyf.example",
        "chat-dev.wyf.example"};
    std::vector<std::string> deep_link_schemes = {"wayfarer", "wyf.example"};
    std::vector<std::string> update_endpoints = {"https://releases.wyf.example/quill/latest.json"};
    // A minisign public key file in base64. Whoever publishes a build signs its updates with the other half of his own.
    std::string update_public_key =
        "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXkgNUNEMTJDNEU2N0U0QTI4NApS"
        "V1NFb3VSblRpelJYS1BRb2s2MEQzaFlBNFJ6WDF2V2c1VjN4V1dzL25TaW1sMTI0TkU2K0YwdQo=";

    static constexpr auto members() {
        return common::members("Addresses", common::member("ui_port", &Addresses::ui_port),
                               common::member("voice_port", &Addresses::voice_port),
                               common::member("vision_port", &Addresses::vision_port),
                               common::member("shared_tmux_socket", &Addresses::shared_tmux_socket),
                               common::member("cloud_token_prefix", &Addresses::cloud_token_prefix),
                               common::member("first_party_hosts", &Addresses::first_party_hosts),
                               common::member("deep_link_schemes", &Addresses::deep_link_schemes),
                               common::member("update_endpoints", &Addresses::update_endpoints),
                               common::member("update_public_key", &Addresses::update_public_key));
    }
};

}  // namespace state
