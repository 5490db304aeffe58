#pragma once
// Every port, outside address, domain and public key that the program knows, in one record. Tests replace it, so that
// they never meet a running quill or a real service.

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "common/record.hpp"

namespace state {

// Where the makers of the coding CLIs tell how much of a subscription is used. The CLIs' own tokens go there.
struct UsageHosts {
    std::string claude = "https://api.anthropic.com";
    std::string codex = "https://chatgpt.com";
    std::string antigravity = "https://cloudcode-pa.googleapis.com";

    static constexpr auto members() {
        return common::members("UsageHosts", common::member("claude", &UsageHosts::claude),
                               common::member("codex", &UsageHosts::codex),
                               common::member("antigravity", &UsageHosts::antigravity));
    }
};

// Where a person can get the coding CLIs himself.
struct DownloadPages {
    std::string claude = "https://code.claude.com/docs/en/setup";
    std::string codex = "https://github.com/openai/codex";

    static constexpr auto members() {
        return common::members("DownloadPages", common::member("claude", &DownloadPages::claude),
                               common::member("codex", &DownloadPages::codex));
    }
};

// Whether the coding CLIs can be had. Without an address, the registry that the user's npm is set to use is asked.
struct DownloadHosts {
    std::string claude;
    std::string codex;

    static constexpr auto members() {
        return common::members("DownloadHosts", common::member("claude", &DownloadHosts::claude),
                               common::member("codex", &DownloadHosts::codex));
    }
};

struct Addresses {
    uint16_t ui_port = 44548;     // 0: any free one
    uint16_t voice_port = 9900;   // of the engine's voice service
    uint16_t vision_port = 7847;  // of its control of the screen
    uint16_t engine_api_port = 7843;
    uint16_t dashboard_port = 7844;  // of the engine's own pages
    // Where a core listens that the user started himself.
    std::string shared_tmux_socket = "/tmp/kestrel-tmux.sock";
    std::string cloud_token_prefix = "wyfc_";
    // Where the cloud's API begins. Saved sign-ins are found by the exact text, also those of former bases.
    std::string cloud_base = "https://apps.wyf.example";
    std::string cloud_base_dev = "https://dev-apps.wyf.example";
    std::vector<std::string> former_cloud_bases = {"https://apps.wayfarer.example", "https://wayfarer.example"};
    // The hosts of the maker's own chat server, the primary one first; "dev." before one is its development server.
    std::vector<std::string> product_domains = {"wayfarer.example", "wyf.example"};
    std::string legacy_domain = {};  // an old name of the second one
    // By which name a chat server of the maker's was known before.
    std::map<std::string, std::string> older_domains;
    // Where a developer's own service for the secrets of rooms listens on this computer.
    std::vector<uint16_t> room_secrets_ports = {9995, 9996};
    std::string loopback_domain = "loopback.example";  // whose names all mean this computer
    // The maker's own domains and their variants; pages below /app/ there may be shown in our windows.
    std::vector<std::string> first_party_hosts = {
        "wayfarer.example",          "wyf.example",          "dev.wayfarer.example",      "dev.wyf.example",
        "apps.wayfarer.example",     "apps.wyf.example",     "chat.wayfarer.example",     "chat.wyf.example",
        "dev-apps.wayfarer.example", "dev-chat.wyf.example", "dev-chat.wayfarer.example", "dev-apps.wyf.example",
        "chat-dev.wyf.example"};
    // Where remote browsers show themselves that the agent drives: proxy.<name>.view-proxy.example, <name>.view.example
    std::string live_view_proxy_domain = "view-proxy.example";
    std::string live_view_domain = "view.example";
    std::vector<std::string> deep_link_schemes = {"wayfarer", "wyf.example"};
    UsageHosts usage_hosts;
    DownloadPages download_pages;
    DownloadHosts download_hosts;
    std::string chrome_extension_page = "https://claude.ai/chrome";  // where Chrome's Claude extension is to be had
    std::string portal_page = "https://www.debian.org/";             // answers whoever has reached the internet
    std::vector<std::string> update_endpoints = {"https://releases.wyf.example/quill/latest.json"};
    // A minisign public key file in base64. Whoever publishes a build signs its updates with the other half of his own.
    std::string update_public_key =
        "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXkgNUNEMTJDNEU2N0U0QTI4NApS"
        "V1NFb3VSblRpelJYS1BRb2s2MEQzaFlBNFJ6WDF2V2c1VjN4V1dzL25TaW1sMTI0TkU2K0YwdQo=";

    static constexpr auto members() {
        return common::members("Addresses", common::member("ui_port", &Addresses::ui_port),
                               common::member("voice_port", &Addresses::voice_port),
                               common::member("vision_port", &Addresses::vision_port),
                               common::member("engine_api_port", &Addresses::engine_api_port),
                               common::member("dashboard_port", &Addresses::dashboard_port),
                               common::member("shared_tmux_socket", &Addresses::shared_tmux_socket),
                               common::member("cloud_token_prefix", &Addresses::cloud_token_prefix),
                               common::member("cloud_base", &Addresses::cloud_base),
                               common::member("cloud_base_dev", &Addresses::cloud_base_dev),
                               common::member("former_cloud_bases", &Addresses::former_cloud_bases),
                               common::member("product_domains", &Addresses::product_domains),
                               common::member("legacy_domain", &Addresses::legacy_domain),
                               common::member("older_domains", &Addresses::older_domains),
                               common::member("room_secrets_ports", &Addresses::room_secrets_ports),
                               common::member("loopback_domain", &Addresses::loopback_domain),
                               common::member("first_party_hosts", &Addresses::first_party_hosts),
                               common::member("live_view_proxy_domain", &Addresses::live_view_proxy_domain),
                               common::member("live_view_domain", &Addresses::live_view_domain),
                               common::member("deep_link_schemes", &Addresses::deep_link_schemes),
                               common::member("usage_hosts", &Addresses::usage_hosts),
                               common::member("download_pages", &Addresses::download_pages),
                               common::member("download_hosts", &Addresses::download_hosts),
                               common::member("chrome_extension_page", &Addresses::chrome_extension_page),
                               common::member("portal_page", &Addresses::portal_page),
                               common::member("update_endpoints", &Addresses::update_endpoints),
                               common::member("update_public_key", &Addresses::update_public_key));
    }
};

}  // namespace state
