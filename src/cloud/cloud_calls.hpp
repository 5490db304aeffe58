#pragma once
// Calls to the cloud's API for pages and services, made with the token of whoever is signed in: no page ever sees it,
// and an answer that repeats it has "[redacted]" there. Else its text comes as it is, a refusal as "cloud returned 404
// Not Found: " and the cloud's own words. Any thread may call, several at once; a call takes 30 s at most.

#include <optional>
#include <stop_token>
#include <string>

#include "cloud/session.hpp"
#include "commands/table.hpp"
#include "net/http_client.hpp"
#include "platform/host.hpp"

namespace cloud {

std::string refusal_text(const net::HttpResponse& response, const std::string& server = "cloud");

class CloudCalls {
public:
    CloudCalls(platform::Host& host, Session& session) : host_(host), session_(session), client_(host.environment) {}

    void add_commands(commands::Table& table);

    // The path is what follows the cloud's base: "/api/me?all". Without a session, the stored one is used.
    using OptionalSession = std::optional<engine::CloudSessionInfo>;
    common::Result<std::string> get(const std::string& path, std::stop_token stop, OptionalSession session = {});
    common::Result<std::string> post(const std::string& path, std::optional<std::string> json, std::stop_token stop,
                                     OptionalSession session = {});
    // For services that look at a refusal themselves, or get a secret of their own. Failures are those of calls that
    // had no answer.
    common::Result<net::HttpResponse> send(const std::string& method, const std::string& path,
                                           std::optional<std::string> json, std::stop_token stop,
                                           OptionalSession session = {});

private:
    common::Result<engine::CloudSessionInfo> load_session(std::stop_token stop);
    // Notes with whose session it was made.
    common::Result<net::HttpResponse> request(const std::string& method, const std::string& path,
                                              std::optional<std::string> json, std::stop_token stop,
                                              OptionalSession& session);
    common::Result<std::string> call(const std::string& method, const std::string& path,
                                     std::optional<std::string> json, std::stop_token stop,
                                     OptionalSession session = {});
    // Gives the user's cloud key to an agent's own server: to the agent `argument`, or to one that is made from it.
    common::Result<std::string> send_cloud_key(const std::string& operation, const std::string& core_base,
                                               const std::string& matrix_token, const std::string& argument,
                                               std::stop_token stop);

    platform::Host& host_;
    Session& session_;
    net::HttpClient client_;
};

}  // namespace cloud
