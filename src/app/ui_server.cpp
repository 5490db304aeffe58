#include "app/ui_server.hpp"

#include <utility>

namespace app {
namespace {

net::Response answer(const net::Request& request, std::string_view pages) {
    common::Result<Asset> asset = resolve_asset(request.path, pages);
    if (!asset) return {.status = "500 Internal Server Error"};
    net::Headers headers{{"Content-Type", asset->media_type}};
    if (!asset->security_policy.empty())
        headers.push_back({"Content-Security-Policy", std::string(asset->security_policy)});
    headers.push_back({"Cache-Control", "no-cache"});
    return {.headers = std::move(headers), .body = net::shared_text(std::move(asset->body))};
}

}  // namespace

common::Result<std::unique_ptr<UiServer>> UiServer::start(common::Clock& clock, uint16_t port, std::string_view pages) {
    TRY(auto server,
        net::LoopbackServer::start(clock, {.name = "localhost-server", .port = port},
                                   [pages](const net::Request& request) { return answer(request, pages); }));
    return std::unique_ptr<UiServer>(new UiServer(std::move(server)));
}

}  // namespace app
