#pragma once
// Which addresses a window may show. Its pages are ours and stay; a link to anywhere else goes to the user's browser.
//
// The guards answer at once, on the window thread. Handing an address to the browser happens on a task.

#include <atomic>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <variant>

#include "common/tasks.hpp"
#include "common/url.hpp"
#include "platform/desktop.hpp"
#include "state/addresses.hpp"

namespace app {

class Navigation {
public:
    // Says whether the user has let this address of a remote browser's live view into our windows.
    using IsLiveView = std::function<bool(const common::Url&)>;
    Navigation(const state::Addresses& addresses, IsLiveView is_live_view, platform::Desktop& desktop,
               common::Tasks& tasks);

    bool is_app_internal_url(const common::Url& url) const;
    bool is_first_party_host(std::string_view host) const;  // the whole host, as a URL has it

    // True when the window may show the address.
    bool window_navigation_guard(const std::string& url);               // others go to the browser
    bool main_window_navigation_guard(const std::string& url);          // the same, without the glance window's view
    bool internal_only_navigation_guard(const std::string& url) const;  // others go nowhere

    // Does not wait. What would open a file or run a script is refused; the log gets neither query nor fragment.
    void open_in_default_browser(const std::string& url);

private:
    const state::Addresses& addresses_;
    const IsLiveView is_live_view_;
    platform::Desktop& desktop_;
    common::Tasks& tasks_;
    std::atomic<bool> glance_refusal_logged_ = false;
};

// Where a window's page lies: at an address, at a path within the program's own pages, or at their root.
using PageLocation = std::variant<std::monostate, common::Url, std::filesystem::path>;

// The base is the root of the program's own pages when none is given.
common::Result<common::Url> resolve_webview_url(const PageLocation& location, const common::Url* base = nullptr);

}  // namespace app
