#include "app/system_commands.hpp"

#include "common/text.hpp"
#include "platform/login_session.hpp"
#include "platform/microphone.hpp"

namespace app {
namespace {

common::Result<> with_subject(const std::string& subject, const common::Result<>& outcome) {
    if (!outcome) return common::fail(subject + ": " + outcome.error().text, outcome.error().kind);
    return {};
}

common::Result<> open_settings(platform::Host& host, const std::string& pane) {
    if (pane == "microphone") return with_subject("open settings", platform::open_microphone_settings(host));
    if (pane == "accessibility" || pane == "screen-recording") return {};  // no permission is needed
    return common::fail("unknown settings pane: " + pane);
}

common::Result<std::string> grant_permission(platform::Host& host, const std::string& permission,
                                             std::stop_token stop) {
    const std::string name = common::replace_all(permission, "-", "_");
    if (name == "accessibility" || name == "screen_recording")
        return "Windows needs no permission for this; it is already allowed.";
    if (name != "microphone") return common::fail("unknown permission '" + permission + "'");
    if (platform::microphone_consent(host, stop) == "granted") return "Microphone access is already allowed.";
    CHECK(with_subject("open Windows microphone settings", platform::open_microphone_settings(host)));
    return "Opened Windows Settings > Privacy & security > Microphone.";
}

}  // namespace

common::Json permission_status(platform::Host& host, std::stop_token stop) {
    common::Json::Object status(common::Json::Object::Order::declared);
    status.append("microphone", platform::microphone_consent(host, stop));
    status.append("screen_recording", "granted");
    status.append("accessibility", "granted");
    status.append("grant_health", "healthy-unverified");
    return status;
}

void add_system_commands(commands::Table& table, platform::Host& host, const Windows& windows) {
    table.add("open_dashboard", {},
              [&] { return with_subject("open dashboard", host.desktop.open_url(windows.dashboard_url())); });
    table.add("open_system_settings", {"pane"}, [&](const std::string& pane) { return open_settings(host, pane); });
    table.add("grant_permission", {"id"}, [&](const std::string& permission, std::stop_token stop) {
        return grant_permission(host, permission, stop);
    });
    table.add("permission_status", {}, [&](std::stop_token stop) { return permission_status(host, stop); });
    table.add("system_idle_seconds", {}, [&] { return platform::idle_seconds(host.environment); });
}

}  // namespace app
