#pragma once
// An HTTP/1.1 server that only this machine reaches: on 127.0.0.1 and, where there is IPv6, on the same port of ::1.
//
//     TRY(auto server, LoopbackServer::start(clock, {.port = 0}, [](const Request& request) {
//         return Response{.headers = {{"Content-Type", "text/plain"}}, .body = shared_text("You asked for " +
//         request.path)};
//     }));
//
// The handler is called from many threads at once, and only with a method that the settings allow; HEAD is answered
// like GET, without the body. Malformed, oversized and stalled requests get no answer. When there are too many
// connections, a new one takes the place of the one that has waited longest for its client. Destroying the server ends
// every connection; it waits for handlers that still run and for answers under way, but not for idle clients.
//
// A handler that takes a Stream as well reads and writes bodies of any length piece by piece, with as much time as the
// client takes. The server's end cuts its connection off.

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <thread>
#include <variant>
#include <vector>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "common/tasks.hpp"
#include "net/headers.hpp"

namespace net {

struct Request {
    std::string method;
    std::string target;  // as it was sent
    std::string path;    // the target without host, query and fragment
    Headers headers;
    std::string body;  // shorter than announced when the client ended early
};

struct Response {
    std::string status = "200 OK";
    Headers headers = {};                               // the server adds Content-Length and Connection after these
    std::shared_ptr<const std::string> body = nullptr;  // none is an empty one; shared, so that nothing is copied
};

inline std::shared_ptr<const std::string> shared_text(std::string text) {
    return std::make_shared<const std::string>(std::move(text));
}

// A request's body and its answer. Each call waits for the client; a failure means that he has gone, or the server
// ends.
class Stream {
public:
    virtual ~Stream() = default;

    virtual common::Result<size_t> read(std::span<char> space) = 0;  // of the body; 0 at its end
    virtual bool is_ready() const = 0;                               // false: nothing has come that could be read

    // The head goes out at once. Without a size the client learns only at the end how long the body is.
    virtual common::Result<> begin(const Response& head, std::optional<uint64_t> size) = 0;
    virtual common::Result<> write(std::string_view piece) = 0;
    virtual common::Result<> end() = 0;  // else the client learns that something is missing
    common::Result<> answer(const Response& whole);

    // After the answer 101 the connection is the handler's until he returns.
    struct Taken {
        int socket;
        std::string received;  // what the client has sent already
    };
    virtual common::Result<Taken> switch_protocols(const Headers& headers) = 0;

    virtual int socket() const = 0;  // tells whoever waits for something else that the client has gone
};

class LoopbackServer {
public:
    struct Settings {
        std::string name = "localhost-server";               // begins its lines in the log
        uint16_t port = 0;                                   // 0: any free one
        std::vector<std::string> methods = {"GET", "HEAD"};  // none: any
        size_t max_connections = 64;                         // of each address
        size_t max_head = 64 * 1024;
        size_t max_body = 1024 * 1024;
        bool one_request = false;                                   // each connection ends with its first answer
        common::Duration idle_limit = std::chrono::seconds(60);     // between two requests
        common::Duration request_limit = std::chrono::seconds(10);  // for a head to come, and for a body
    };
    using Handler = std::function<Response(const Request&)>;
    using StreamHandler = std::function<void(const Request&, Stream&)>;

    // Tries for two seconds when the port is in use. A failure has the kind of the socket's error and is in the log.
    static common::Result<std::unique_ptr<LoopbackServer>> start(common::Clock& clock, Settings settings,
                                                                 std::variant<Handler, StreamHandler> handler,
                                                                 std::stop_token stop = {});
    ~LoopbackServer();

    uint16_t port() const { return port_; }

private:
    class Connection;
    struct Listener;

    LoopbackServer(common::Clock& clock, Settings settings, std::variant<Handler, StreamHandler> handler);

    common::Result<> bind();
    bool make_room(Listener& listener) const;
    void accept_connections(Listener& listener, std::stop_token stop);

    common::Clock& clock_;
    const Settings settings_;
    const std::variant<Handler, StreamHandler> handler_;
    uint16_t port_ = 0;
    std::list<Listener> listeners_;
    common::Tasks connections_;
    std::vector<std::jthread> accepting_;
};

}  // namespace net
