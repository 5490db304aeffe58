#include "app/updates/feed.hpp"

#include <sys/utsname.h>

#include "app/context/product.hpp"
#include "app/updates/version.hpp"
#include "common/record.hpp"
#include "common/url.hpp"

namespace app {
namespace {

using common::Result;

struct Package {
    std::string url;
    std::string signature;

    static constexpr auto members() {
        return common::members("Package", common::required("url", &Package::url),
                               common::required("signature", &Package::signature));
    }
};

struct Feed {
    std::string version;
    std::optional<std::string> notes;
    common::Json platforms;

    static constexpr auto members() {
        return common::members("Feed", common::required("version", &Feed::version),
                               common::member("notes", &Feed::notes), common::required("platforms", &Feed::platforms));
    }
};

std::string platform_name() {
    utsname system{};
    ::uname(&system);
    return std::string("linux-") + system.machine;
}

Result<common::Url> safe_url(std::string_view text, const common::Url* base = nullptr) {
    TRY(common::Url url, common::parse_url(text, base));
    if (url.scheme == "https" || (url.scheme == "http" && url.is_loopback())) return url;
    return common::fail("updates come only over https, not from " + url.text());
}

Result<std::optional<Update>> ask(net::HttpClient& http, const std::string& address, std::stop_token stop) {
    TRY(const common::Url url, safe_url(address));
    const net::HttpRequest request{.url = address,
                                   .headers = {{"Accept", "application/json"}},
                                   .redirects = net::Redirects::follow,
                                   .min_speed = min_speed,
                                   .patience = patience};
    TRY(const net::HttpResponse response, http.send(request, stop));
    if (!response.ok()) return common::fail("the server answered " + response.status_text());
    TRY(const common::Json json, common::parse_json(response.body));
    TRY(const Feed feed, common::decode<Feed>(json));
    if (!is_version(feed.version)) return common::fail("\"" + feed.version + "\" is no version");
    if (!is_newer(feed.version, version)) return std::optional<Update>();
    const common::Json& found = feed.platforms[platform_name()];
    if (found.is_null()) return common::fail("version " + feed.version + " is not there for " + platform_name());
    TRY(const Package package, common::decode<Package>(found));
    TRY(const common::Url package_url, safe_url(package.url, &url));
    return std::optional(Update{feed.version, feed.notes, package_url.text(), package.signature});
}

}  // namespace

Result<std::optional<Update>> find_update(net::HttpClient& http, const std::vector<std::string>& feeds,
                                          std::stop_token stop) {
    Result<std::optional<Update>> found = common::fail("no address is set where updates are announced");
    for (const std::string& feed : feeds)
        if ((found = ask(http, feed, stop)) || stop.stop_requested()) break;
    return found;
}

}  // namespace app
