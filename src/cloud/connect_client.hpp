#pragma once
// Calls to the cloud that a page steers: while it connects the agent to a chat, and for its rooms. The page says where
// the cloud is and whose token to send, and decides what a status means, for every status is an answer. The log has a
// line a call, the boot record the last problem. No call has a time limit of its own. Any thread may call.

#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>

#include "common/record.hpp"
#include "common/secret.hpp"
#include "net/http_client.hpp"

namespace engine {
struct Engine;
}

namespace cloud {

struct ConnectHttpResult {
    int http_status = 0;
    common::Json body = {};  // null when it was no JSON

    static constexpr auto members() {
        return common::members("ConnectHttpResult", common::member("http_status", &ConnectHttpResult::http_status),
                               common::member("body", &ConnectHttpResult::body));
    }
};

class ConnectClient {
public:
    explicit ConnectClient(engine::Engine& engine);

    // An empty token and a null body aren't sent. `label` names the call in the log and begins its failures.
    common::Result<ConnectHttpResult> connect_post(const std::string& base, std::string_view path,
                                                   const common::Secret& token, const common::Json& body,
                                                   const std::string& label, std::stop_token stop);
    common::Result<ConnectHttpResult> connect_delete(const std::string& base, std::string_view path,
                                                     const common::Secret& token, const std::string& label,
                                                     std::stop_token stop);
    // "start" posts to api/connect/start.
    common::Result<ConnectHttpResult> connect_api_call(const std::string& base, const std::string& operation,
                                                       const common::Secret& token, const common::Json& body,
                                                       std::stop_token stop);

private:
    common::Result<ConnectHttpResult> send(net::HttpRequest request, const common::Secret& token,
                                           const std::string& label, std::stop_token stop);
    bool changed_since_last_report(const std::string& label, int status);

    engine::Engine& engine_;
    net::HttpClient client_;
    std::mutex mutex_;
    std::pair<std::string, int> last_report_;  // a page may ask every second, and the log hears only of what is new
};

}  // namespace cloud
