#include "app/navigation.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"

namespace app {
namespace {

using common::Url;

bool is_this_computer(const Url& url) { return url.host == "localhost" || url.host == "127.0.0.1"; }

bool is_glance_view(const Url& url) {
    const std::string_view fragment = url.fragment ? std::string_view(*url.fragment) : "";
    return fragment == "/glance" || fragment.starts_with("/glance/") || fragment.starts_with("/glance?");
}

// Without what may hold a token.
std::string describe(const Url& url) {
    if (!url.host || url.host->empty()) return url.scheme + ":<redacted>";
    return url.scheme + "://" + *url.host + (url.port ? ":" + std::to_string(*url.port) : "") + url.path;
}

void hand_over(platform::Desktop& desktop, const std::string& text) {
    const auto url = common::parse_url(text);
    const std::string description = url ? describe(*url) : "<unparseable url>";
    // The system would open a file, or run what the address itself carries.
    constexpr std::string_view refused[] = {"file", "data", "javascript", "blob"};
    if (!url || std::ranges::find(refused, url->scheme) != std::end(refused))
        return common::log("[nav] external URL refused: " + description);

    common::log("[nav] external URL -> default browser: " + description);
    if (const auto opened = desktop.open_url(text); !opened)
        common::log("[nav] opener().open_url failed for " + description + ": " +
                    common::replace_all(opened.error().text, text, description));
}

}  // namespace

Navigation::Navigation(const state::Addresses& addresses, IsLiveView is_live_view, platform::Desktop& desktop,
                       common::Tasks& tasks)
    : addresses_(addresses), is_live_view_(std::move(is_live_view)), desktop_(desktop), tasks_(tasks) {}

bool Navigation::is_first_party_host(std::string_view host) const {
    return std::ranges::find(addresses_.first_party_hosts, host) != addresses_.first_party_hosts.end();
}

bool Navigation::is_app_internal_url(const Url& url) const {
    if (url.scheme == "app" || url.scheme == "about") return true;
    if (url.scheme == "http") return is_this_computer(url);
    if (url.scheme != "https") return false;
    return is_this_computer(url) || (is_first_party_host(*url.host) && url.path.starts_with("/app/")) ||
           is_live_view_(url);
}

bool Navigation::internal_only_navigation_guard(const std::string& text) const {
    const auto url = common::parse_url(text);
    return url && is_app_internal_url(*url);
}

bool Navigation::window_navigation_guard(const std::string& text) {
    if (internal_only_navigation_guard(text)) return true;
    open_in_default_browser(text);
    return false;
}

bool Navigation::main_window_navigation_guard(const std::string& text) {
    if (!window_navigation_guard(text)) return false;
    if (!is_glance_view(*common::parse_url(text))) return true;
    if (!glance_refusal_logged_.exchange(true)) common::log("[nav] main window refused the glance route: " + text);
    return false;
}

void Navigation::open_in_default_browser(const std::string& url) {
    tasks_.run("open-in-browser", [&desktop = desktop_, url](std::stop_token) { hand_over(desktop, url); });
}

common::Result<Url> resolve_webview_url(const PageLocation& location, const Url* base) {
    if (const auto* url = std::get_if<Url>(&location)) return *url;
    const auto* path = std::get_if<std::filesystem::path>(&location);
    TRY(const Url root, common::parse_url("app://localhost/"));
    return common::parse_url(path ? path->string() : "", base ? base : &root);
}

}  // namespace app
