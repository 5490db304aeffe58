#include "app/live_views.hpp"

#include <algorithm>

namespace app {

using common::fail;
using common::Result;
using common::Url;

bool LiveViews::is_live_view_host(const Url& url) const {
    if (url.scheme != "https" || url.port != 8443 || !url.host) return false;
    const auto is_below = [](std::string_view host, const std::string& domain) {
        if (!host.ends_with("." + domain)) return false;
        host.remove_suffix(domain.size() + 1);
        return !host.empty() && host.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == host.npos;
    };
    const std::string_view host = *url.host, proxy = "proxy.";
    return is_below(host, addresses_.live_view_domain) ||
           (host.starts_with(proxy) && is_below(host.substr(proxy.size()), addresses_.live_view_proxy_domain));
}

bool LiveViews::shows(const Url& url) const {
    std::scoped_lock lock(mutex_);
    return is_live_view_host(url) && std::ranges::count(origins_, url.origin()) > 0;
}

Result<> LiveViews::allow_live_view_url(const std::string& text) {
    const auto url = common::parse_url(text);
    if (!url) return fail("invalid");
    if (!is_live_view_host(*url) || !url->path.starts_with("/browser/live/"))
        return fail("refused: not a provider live-view url");
    constexpr size_t most = 8;
    std::scoped_lock lock(mutex_);
    std::erase(origins_, url->origin());
    origins_.push_back(url->origin());
    if (origins_.size() > most) origins_.erase(origins_.begin());
    return {};
}

Result<> LiveViews::forget_live_view_url(const std::string& text) {
    const auto url = common::parse_url(text);
    if (!url) return fail("invalid");
    std::scoped_lock lock(mutex_);
    std::erase(origins_, url->origin());
    return {};
}

void LiveViews::add_commands(commands::Table& table) {
    table.add("shared_browser_allow_live_view", {"url"}, this, &LiveViews::allow_live_view_url);
    table.add("shared_browser_forget_live_view", {"url"}, this, &LiveViews::forget_live_view_url);
}

}  // namespace app
