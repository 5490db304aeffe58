#include "app/deep_links.hpp"

#include <algorithm>
#include <map>

#include "cloud/sign_in.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"

namespace app {
namespace {

using common::Result;
using common::Url;

std::string with_port(const Url& url) { return *url.host + (url.port ? ":" + std::to_string(*url.port) : ""); }

// Host and port, where the address is one to sign in at.
std::optional<std::string> homeserver_from_link(const std::string& text) {
    const auto url = common::parse_url(text);
    if (!url || !(url->scheme == "https" || (url->scheme == "http" && url->is_loopback()))) return {};
    if (!url->username.empty() || !url->password.empty() || url->query || url->fragment) return {};
    return with_port(*url);
}

// "@me:example.org" gives "example.org".
std::optional<std::string> matrix_user_server(std::string_view user) {
    const size_t colon = user.find(':');
    if (!user.starts_with('@') || colon == std::string_view::npos || colon < 2 || colon + 1 == user.size()) return {};
    if (common::words(user) != std::vector{user}) return {};
    return std::string(user.substr(colon + 1));
}

// What the log may say of it; fails with what is wrong.
Result<std::string> describe_login_link(const Url& link) {
    if (link.host != "login") return common::fail("unknown host");
    if (!link.path.empty() && link.path != "/") return common::fail("unexpected path");
    std::map<std::string, std::string> given;
    for (auto& [name, value] : common::parse_form(link.query.value_or(""))) given.emplace(name, std::move(value));

    if (given["v"] != "1") return common::fail("unsupported version");
    if (given["token"].empty()) return common::fail("no token");
    const auto user_server = matrix_user_server(given["user"]);
    if (!user_server) return common::fail("not a Matrix user id");
    const auto homeserver = homeserver_from_link(given["hs"]);
    if (!homeserver) return common::fail("homeserver is not an https URL");

    const std::string& expiry = given["exp"];
    const bool has_expiry = expiry.size() <= 16 && !expiry.starts_with('+') && common::parse_unsigned(expiry);
    return "homeserver=" + *homeserver + " user_server=" + *user_server +
           " token_len=" + std::to_string(given["token"].size()) +
           " cloud_code=" + (cloud::is_valid_link_code(given["cloudCode"]) ? "yes" : "no") +
           " exp=" + (has_expiry ? std::to_string(*common::parse_unsigned(expiry)) : "none");
}

}  // namespace

bool is_deep_link(std::string_view argument, const state::Addresses& addresses) {
    const size_t colon = argument.find(':');
    return colon != std::string_view::npos &&
           common::contains_ignore_ascii_case(addresses.deep_link_schemes, argument.substr(0, colon));
}

void DeepLinks::log(const std::string& link) const {
    const auto url = common::parse_url(link);
    if (!url) return;
    if (url->scheme != addresses_.deep_link_schemes.back()) {
        const std::string host = url->host.value_or("");
        return common::log("[deep-link] opened scheme=" + url->scheme + " host=" + (host.empty() ? "none" : host));
    }
    const auto description = describe_login_link(*url);
    common::log(description ? "[deep-link] login link received " + *description
                            : "[deep-link] login link ignored: " + description.error().text);
}

void DeepLinks::open(const std::vector<std::string>& arguments) {
    std::vector<std::string> links;
    std::ranges::copy_if(arguments, std::back_inserter(links),
                         [&](const std::string& argument) { return is_deep_link(argument, addresses_); });
    if (links.empty()) return;
    {
        std::scoped_lock lock(mutex_);
        current_ = links;
    }
    for (const std::string& link : links) log(link);
    events_.emit("deep-link://new-url", common::encode(links));
    show_main_window_();
}

std::optional<std::vector<std::string>> DeepLinks::current() const {
    std::scoped_lock lock(mutex_);
    return current_;
}

}  // namespace app
