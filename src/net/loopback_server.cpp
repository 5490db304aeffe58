#include "net/loopback_server.hpp"

#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <functional>
#include <memory>
#include <optional>
#include <system_error>

#include "common/bug.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"

namespace net {
namespace {

using namespace std::chrono_literals;
using common::Result;
using common::TimeLimit;
using platform::Descriptor;

constexpr auto unread_limit = 30s;  // for a client that takes nothing of its answer

struct Head {
    std::string version;
    uint64_t body_size = 0;
    bool body_is_chunked = false;
    bool asks_to_close = false;
    bool asks_to_stay = false;

    // HTTP/1.0 closes unless asked to stay, later versions stay unless asked to close. When both
    // are asked for, closing wins.
    bool keep_open() const { return !asks_to_close && (asks_to_stay || version != "HTTP/1.0"); }
};

std::string_view path_of(std::string_view target) {
    target = target.substr(0, target.find_first_of("?#"));
    const size_t host = target.find("://");
    if (target.starts_with('/') || host == std::string_view::npos) return target;
    const size_t path = target.find('/', host + 3);
    return path == std::string_view::npos ? "/" : target.substr(path);
}

// What a header line says about the connection and the body.
void apply_header(Head& head, const Header& header) {
    // The names compared here are lower case already, as read_head() stores them that way. Tokens
    // add up over repeated headers.
    if (header.name == "connection") {
        for (const std::string_view token : common::split(header.value, ',')) {
            head.asks_to_stay |= common::equals_ignoring_ascii_case(common::trim(token), "keep-alive");
            head.asks_to_close |= common::equals_ignoring_ascii_case(common::trim(token), "close");
        }
    } else if (header.name == "transfer-encoding") {
        head.asks_to_close = true;  // only streams understand such a body, so nothing can follow it
        head.body_is_chunked = common::equals_ignoring_ascii_case(header.value, "chunked");
    } else if (header.name == "content-length") {
        const char* start = header.value.data() + header.value.starts_with('+');
        const char* end = header.value.data() + header.value.size();
        uint64_t size = 0;
        if (const auto read = std::from_chars(start, end, size); read.ec == std::errc() && read.ptr == end)
            head.body_size = size;
    }
}

std::string length_line(uint64_t size) { return "Content-Length: " + std::to_string(size) + "\r\n"; }
std::string connection_line(bool keep_open) {
    return keep_open ? "Connection: keep-alive\r\n" : "Connection: close\r\n";
}

// What comes before the body. The last lines say how long that is, and what becomes of the connection.
std::string head_text(const Response& response, std::string_view last_lines) {
    std::string head = "HTTP/1.1 " + response.status + "\r\n";
    // A line break in a value would begin a header of its own, so such a header is left out whole.
    for (const Header& header : response.headers)
        if (header.value.find_first_of("\r\n") == std::string::npos) head += header.name + ": " + header.value + "\r\n";
    // last_lines end in their own line breaks, or are empty; the one added here makes the blank
    // line that ends the head.
    return head.append(last_lines) + "\r\n";
}

}  // namespace

// The size is known beforehand, so the body is announced with a length instead of going out in
// chunks. The first step that fails ends the answer.
Result<> Stream::answer(const Response& whole) {
    const std::string_view body = whole.body ? std::string_view(*whole.body) : std::string_view();
    CHECK(begin(whole, body.size()));
    CHECK(write(body));
    return end();
}

// One accepted socket and the loop that serves it. The accepting thread also looks at
// waiting_since() and may call end_input(), as may a time limit's callback, hence the two atomics;
// the other members are left to the serving thread.
class LoopbackServer::Connection {
public:
    using AnyHandler = std::variant<Handler, StreamHandler>;
    Connection(common::Clock& clock, const Settings& settings, const AnyHandler& handler, Descriptor socket)
        : clock_(clock),
          settings_(settings),
          handler_(handler),
          socket_(std::move(socket)),
          waiting_since_(clock.now()) {}

    void serve(std::stop_token stop) {
        stop_ = std::move(stop);
        while (serve_request()) waiting_since_ = clock_.now();
        // A socket that is closed with input unread takes the answer back from the client, so that goes first.
        ::shutdown(socket_.get(), SHUT_WR);
        // Reading on lasts until the client closes, but a second at most. Emptying the buffer each
        // round keeps a client that goes on sending from filling memory.
        const InputLimit limit(*this, 1s);
        do buffer_.clear();
        while (receive());
    }

    // Since when it has waited for a whole request; the end of time while it answers one.
    common::Instant waiting_since() const { return waiting_since_; }

    // Called from other threads to wake a blocked recv(). The flag comes first, so that receive()
    // starts no further read after the wake-up. Output stays open, and an answer under way can
    // still be finished.
    void end_input() {
        input_ended_ = true;
        ::shutdown(socket_.get(), SHUT_RD);
    }

private:
    // Waits for input end when the time is up or the server stops. The connection reads nothing afterwards.
    class InputLimit {
    public:
        InputLimit(Connection& connection, common::Duration duration)
            : limit_(connection.clock_, duration, connection.stop_),
              end_(limit_.token(), [&connection] { connection.end_input(); }) {}

    private:
        // Declared before end_ and thus destroyed after it. The destructor of a stop_callback
        // waits for a callback that is running, so none reaches the connection once the limit is
        // gone.
        TimeLimit limit_;
        std::stop_callback<std::function<void()>> end_;
    };

    // True when another request may follow.
    bool serve_request() {
        // Bytes can be left from the last round when a client sends its next request without
        // waiting for the answer. Then there is no idle time to limit.
        if (buffer_.empty()) {
            const InputLimit limit(*this, settings_.idle_limit);
            if (!receive()) return false;
        }
        Request request;
        const std::optional<Head> head = read_head(request);
        if (!head) return false;
        // Stream handlers branch off here, so max_body, the method list and one_request apply to
        // plain handlers only.
        if (const auto* handler = std::get_if<StreamHandler>(&handler_)) return serve_stream(*handler, request, *head);
        // Judged by the announced size, before any of the body is read.
        if (head->body_size > settings_.max_body) return false;
        const auto& methods = settings_.methods;
        if (!methods.empty() && std::ranges::find(methods, request.method) == methods.end()) {
            const std::string allowed = common::join(methods, ", ");
            send({.status = "405 Method Not Allowed", .headers = {{"Allow", allowed}}}, false, false);
            return false;
        }
        const bool has_content = request.method != "GET" && request.method != "HEAD";
        bool keep_open = head->keep_open() && !settings_.one_request;
        // When the connection stays open, even the body of a GET has to be taken out of the
        // buffer, or it would be read as the next request's head. When it closes anyway, that body
        // is left alone. A body that falls short still reaches the handler, but the connection
        // closes after the answer.
        if (keep_open || has_content) keep_open &= read_body(request.body, head->body_size);
        waiting_since_ = common::Instant::max();
        return send(std::get<Handler>(handler_)(request), request.method != "HEAD", keep_open) && keep_open;
    }

    class Exchange;
    bool serve_stream(const StreamHandler& handler, const Request& request, const Head& head);

    std::optional<Head> read_head(Request& request) {
        std::optional<InputLimit> limit;  // a head mostly comes whole, and a limit costs the clock's thread a wake-up
        // The limit then holds for all lines of the head together, not for each one anew, so a
        // client can't stretch it by sending line after line.
        if (!buffer_.contains("\r\n\r\n")) limit.emplace(*this, settings_.request_limit);
        size_t size = 0;
        // `size` runs on through all lines, which makes max_head a bound on the whole head.
        const std::optional<std::string> first_line = read_line(size);
        if (!first_line) return std::nullopt;
        const std::vector<std::string_view> words = common::words(*first_line);
        if (words.size() != 3) return std::nullopt;
        request.method = words[0];
        request.target = words[1];
        request.path = path_of(words[1]);
        Head head{.version = std::string(words[2])};
        while (true) {
            const std::optional<std::string> line = read_line(size);
            if (!line) return std::nullopt;
            if (line->empty()) return head;
            const size_t colon = line->find(':');
            if (colon == std::string::npos) return std::nullopt;
            const std::string_view text = *line;
            // Lower case, so that apply_header() and later lookups need not care how the client
            // wrote the name.
            request.headers.push_back(
                {common::lower_ascii(text.substr(0, colon)), std::string(common::trim(text.substr(colon + 1)))});
            apply_header(head, request.headers.back());
        }
    }

    // Without its end; `head_size` grows by what it took.
    std::optional<std::string> read_line(size_t& head_size) {
        size_t end;
        // Gives up on a line that has no end yet once the head is full. With a max_head of 16384
        // and 16000 bytes taken, 384 buffered bytes without a line break are enough to refuse.
        while ((end = buffer_.find('\n')) == std::string::npos)
            if (head_size + buffer_.size() >= settings_.max_head || !receive()) return std::nullopt;
        head_size += end + 1;
        std::string line = buffer_.substr(0, end);
        buffer_.erase(0, end + 1);
        // The loop above doesn't catch a line that arrived whole but reaches past the limit: 16300
        // bytes taken and a line of 100 make 16400.
        if (head_size > settings_.max_head || (!serves_streams() && !common::is_utf8(line))) return std::nullopt;
        // A blank line is "\r" here; nothing else is found, npos + 1 is 0, and the line becomes
        // empty, which ends the head.
        line.erase(line.find_last_not_of('\r') + 1);
        return line;
    }

    // False when the client sends less than it announced.
    bool read_body(std::string& body, size_t size) {
        // No timer is set up when the body came along with the head.
        if (buffer_.size() < size) {
            const InputLimit limit(*this, settings_.request_limit);
            while (buffer_.size() < size && receive()) {
            }
        }
        // Takes `size` bytes at most and leaves what follows for the next request. If fewer came,
        // substr() gives those, and the sizes differ.
        body = buffer_.substr(0, size);
        buffer_.erase(0, size);
        return body.size() == size;
    }

    // Blocks until something arrives and appends it to buffer_. False when the client has closed
    // its side, on an error, and after end_input(). The flag is checked again after an interrupted
    // call, as the input may have been ended in between.
    bool receive() {
        char piece[8192];
        ssize_t size = 0;
        do {
            if (input_ended_) return false;
            size = ::recv(socket_.get(), piece, sizeof piece, 0);
        } while (size < 0 && errno == EINTR);
        if (size <= 0) return false;
        buffer_.append(piece, static_cast<size_t>(size));
        return true;
    }

    // Content-Length gives the body's size even when the body itself is held back, as the answer
    // to a HEAD wants it.
    bool send(const Response& response, bool with_body, bool keep_open) {
        const std::string_view body = response.body ? std::string_view(*response.body) : std::string_view();
        return write(head_text(response, length_line(body.size()) + connection_line(keep_open)),
                     with_body ? body : std::string_view());
    }

    // Sends both parts in one call, so that a small answer can go out in one piece, and repeats
    // with the rest. With a head of 100 and a body of 1000 bytes, a call that takes 300 uses up
    // the head and leaves 800 of the body.
    bool write(std::string_view head, std::string_view body) {
        std::optional<common::Instant> stalled;
        while (true) {
            iovec parts[] = {{const_cast<char*>(head.data()), head.size()},
                             {const_cast<char*>(body.data()), body.size()}};
            msghdr message{};
            message.msg_iov = parts;
            message.msg_iovlen = 2;
            // Without MSG_NOSIGNAL, writing to a client that has closed would raise SIGPIPE, which
            // ends the process by default.
            const ssize_t result = ::sendmsg(socket_.get(), &message, MSG_NOSIGNAL);
            // EAGAIN isn't a failure here: the socket's send timeout of one second, set in
            // accept_connections(), reports itself that way. It brings the loop round to look at
            // the stop and the stall.
            if (result < 0 && errno != EINTR && errno != EAGAIN) return false;
            const size_t sent = static_cast<size_t>(std::max<ssize_t>(result, 0));
            const size_t of_head = std::min(sent, head.size());
            head.remove_prefix(of_head);
            body.remove_prefix(sent - of_head);
            if (head.empty() && body.empty()) return true;
            // Only a client that is slow to read leaves a rest. The server's end does not wait for it.
            if (stop_.stop_requested()) return false;
            const common::Instant now = clock_.now();
            // The clock restarts whenever the client takes anything, so a slow download may last
            // longer than unread_limit as long as it moves. Streams aren't cut off for stalling.
            if (sent > 0 || !stalled) stalled = now;
            if (now - *stalled >= unread_limit && !serves_streams()) return false;
        }
    }

    bool serves_streams() const { return std::holds_alternative<StreamHandler>(handler_); }

    // These refer to the server's own members, so the server has to outlive the connection's
    // thread.
    common::Clock& clock_;
    const Settings& settings_;
    const AnyHandler& handler_;
    const Descriptor socket_;
    std::stop_token stop_;
    std::string buffer_;  // received and not yet used
    std::atomic<common::Instant> waiting_since_;
    std::atomic<bool> input_ended_ = false;
};

// One request and its answer as a stream handler sees them. Body bytes come out of the
// connection's buffer_, and left_ and has_more_chunks_ tell how much is still to come. The
// connection is used again only if both the request's body and the answer were finished.
class LoopbackServer::Connection::Exchange final : public Stream {
public:
    // Any transfer-encoding has set asks_to_close, but the end of a chunked body can be told. So
    // for that one the version decides, not Head::keep_open().
    Exchange(Connection& connection, const Request& request, const Head& head)
        : connection_(connection),
          left_(head.body_is_chunked ? 0 : head.body_size),
          may_be_chunked_(head.version != "HTTP/1.0"),
          keep_open_(head.body_is_chunked ? may_be_chunked_ : head.keep_open()),
          has_body_(request.method != "HEAD"),
          has_more_chunks_(head.body_is_chunked) {
        const std::string* expected = find_header(request.headers, "expect");
        // Such a client holds its body back until it is told to go on, which the first read()
        // does. A handler that refuses without reading spares it the upload.
        waits_for_go_ahead_ = expected && common::equals_ignoring_ascii_case(*expected, "100-continue");
    }

    // True when another request may follow.
    bool is_complete() const { return has_ended_ && keep_open_ && left_ == 0 && !has_more_chunks_; }

    // Gives what is at hand, which can be less than the space, so a caller repeats until it gets
    // zero at the body's end.
    Result<size_t> read(std::span<char> space) override {
        if (std::exchange(waits_for_go_ahead_, false) && !connection_.write("HTTP/1.1 100 Continue\r\n\r\n", {}))
            return gone();
        if (left_ == 0 && has_more_chunks_) CHECK(begin_chunk());
        if (left_ == 0) return size_t{0};
        std::string& buffer = connection_.buffer_;
        if (buffer.empty() && !connection_.receive()) return gone();
        // left_ keeps the next request out of it: with 10 bytes left, 25 buffered and room for
        // 4096, it takes 10 and leaves 15.
        const size_t size = std::min({space.size(), buffer.size(), static_cast<size_t>(left_)});
        std::ranges::copy_n(buffer.begin(), static_cast<ptrdiff_t>(size), space.begin());
        buffer.erase(0, size);
        left_ -= size;
        // A line break follows each chunk's data. Taking it right away lets begin_chunk() start at
        // a size line.
        if (left_ == 0 && has_more_chunks_ && !read_line()) return gone();
        return size;
    }

    // True also at the body's end, and while the client waits for the go-ahead, since only a
    // read() sends that. poll() returns at once, and a hang-up counts as ready too, so that read()
    // can report it.
    bool is_ready() const override {
        if ((left_ == 0 && !has_more_chunks_) || !connection_.buffer_.empty() || waits_for_go_ahead_) return true;
        pollfd input{socket(), POLLIN, 0};
        return ::poll(&input, 1, 0) != 0;
    }

    Result<> begin(const Response& head, std::optional<uint64_t> size) override {
        // Answers with these statuses never have a body, so later writes are dropped. A 304 may
        // still name the size; a 204 may not.
        constexpr std::string_view bodiless[] = {"204", "304"};
        if (std::ranges::find(bodiless, head.status.substr(0, 3)) != std::end(bodiless)) has_body_ = false;
        std::string length = size && !head.status.starts_with("204") ? length_line(*size) : "";
        unsent_ = size;
        // Without a size, the body's end has to show in another way: by chunks, or, for HTTP/1.0,
        // which doesn't know them, by closing the connection.
        if (has_body_ && !size) {
            is_chunked_ = may_be_chunked_;
            keep_open_ &= is_chunked_;  // else the body's end is the connection's
            if (is_chunked_) length = "Transfer-Encoding: chunked\r\n";
        }
        return sent(connection_.write(head_text(head, length + connection_line(keep_open_)), {}));
    }

    Result<> write(std::string_view piece) override {
        // An empty piece must not go out as a chunk, because a chunk of size 0 ends the body.
        if (!has_body_ || piece.empty()) return {};
        if (unsent_) *unsent_ -= std::min<uint64_t>(*unsent_, piece.size());
        std::string beginning;
        // The line break that ends a chunk is sent with the next one's size. "abc" and then 16
        // bytes go out as "3\r\nabc" and "\r\n10\r\n" with the 16 bytes; end() supplies the last
        // break.
        if (is_chunked_)
            beginning = fmt::format("{}{:x}\r\n", std::exchange(has_chunks_, true) ? "\r\n" : "", piece.size());
        return sent(connection_.write(beginning, piece));
    }

    Result<> end() override {
        // An answer that falls short of its announced size doesn't count as ended: with 100
        // announced and 60 written, the connection closes, and the client doesn't take the next
        // answer for the missing 40 bytes.
        has_ended_ = !has_body_ || unsent_.value_or(0) == 0;
        if (!has_body_ || !is_chunked_) return {};
        return sent(connection_.write(has_chunks_ ? "\r\n0\r\n\r\n" : "0\r\n\r\n", {}));
    }

    // Adds no length or connection line, so the headers given have to hold all that the new
    // protocol needs. Bytes already received go along, as the client may have begun to speak it.
    // The connection keeps the socket and shuts it down once the handler returns.
    Result<Taken> switch_protocols(const Headers& headers) override {
        keep_open_ = false;
        CHECK(sent(connection_.write(head_text({.status = "101 Switching Protocols", .headers = headers}, ""), {})));
        return Taken{socket(), std::exchange(connection_.buffer_, {})};
    }

    int socket() const override { return connection_.socket_.get(); }

private:
    static common::Failure gone() { return common::fail("the client has gone", common::ErrorKind::stopped); }

    // A failed write leaves the client with half an answer, so the connection can't be used again.
    Result<> sent(bool outcome) {
        if (outcome) return {};
        keep_open_ = false;
        return gone();
    }

    // Counts from zero each time, so here max_head bounds a single line.
    std::optional<std::string> read_line() {
        size_t size = 0;
        return connection_.read_line(size);
    }

    // Its size, and after the last one the lines that may follow.
    Result<> begin_chunk() {
        // Anything after a semicolon is an extension and is ignored: "1a;x=y" gives the digits
        // "1a", and left_ becomes 26.
        const std::optional<std::string> line = read_line();
        if (!line) return gone();
        const std::string_view digits = common::trim(std::string_view(*line).substr(0, line->find(';')));
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), left_, 16);
        if (digits.empty() || error != std::errc() || end != digits.data() + digits.size())
            return common::fail("the request's body is broken");
        if (left_ > 0) return {};
        // Size 0 marks the last chunk. The trailing lines are read and dropped up to the blank
        // one, so that the buffer then starts at the next request.
        for (auto trailer = read_line(); !trailer || !trailer->empty(); trailer = read_line())
            if (!trailer) return gone();
        has_more_chunks_ = false;
        return {};
    }

    Connection& connection_;
    uint64_t left_;  // of the request's body, or of its chunk
    const bool may_be_chunked_;
    bool keep_open_;
    bool has_body_;  // the answer
    bool has_more_chunks_;
    bool waits_for_go_ahead_ = false;
    bool is_chunked_ = false;
    bool has_chunks_ = false;
    bool has_ended_ = false;
    std::optional<uint64_t> unsent_;  // of the size that was announced
};

bool LoopbackServer::Connection::serve_stream(const StreamHandler& handler, const Request& request, const Head& head) {
    if (find_header(request.headers, "transfer-encoding") && !head.body_is_chunked) return false;  // it is compressed
    waiting_since_ = common::Instant::max();
    // A stream handler reads without an InputLimit, so this is what wakes it when the server
    // stops. Both directions are shut, as it may be blocked in a write as well.
    const std::stop_callback end(stop_, [this] { ::shutdown(socket_.get(), SHUT_RDWR); });
    Exchange exchange(*this, request, head);
    handler(request, exchange);
    return exchange.is_complete();
}

namespace {

Result<Descriptor> listen_on(const char* address, uint16_t port) {
    // Numeric only, so no name lookup takes place.
    addrinfo numeric{};
    numeric.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
    numeric.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (const int error = ::getaddrinfo(address, std::to_string(port).c_str(), &numeric, &found); error != 0)
        return common::fail(std::string(address) + ": " + ::gai_strerror(error));
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> place(found, ::freeaddrinfo);
    Descriptor socket(::socket(place->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // SO_REUSEADDR lets a restarted server bind its port while old connections on it are still in
    // TIME_WAIT.
    const int on = 1;
    if (!socket || ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
        ::bind(socket.get(), place->ai_addr, place->ai_addrlen) != 0 || ::listen(socket.get(), SOMAXCONN) != 0)
        // A machine without IPv6 has none of its addresses.
        return platform::system_failure(address, errno == EAFNOSUPPORT ? EADDRNOTAVAIL : errno);
    return socket;
}

uint16_t port_of(const Descriptor& socket) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

}  // namespace

// The pointers are weak because the serving thread owns the connection: once that ends, the entry
// expires, and make_room() clears it away.
struct LoopbackServer::Listener {
    Descriptor socket;
    std::vector<std::weak_ptr<Connection>> connections = {};  // of the thread that accepts them
};

LoopbackServer::LoopbackServer(common::Clock& clock, Settings settings, std::variant<Handler, StreamHandler> handler)
    : clock_(clock), settings_(std::move(settings)), handler_(std::move(handler)) {}

LoopbackServer::~LoopbackServer() = default;

Result<std::unique_ptr<LoopbackServer>> LoopbackServer::start(common::Clock& clock, Settings settings,
                                                              std::variant<Handler, StreamHandler> handler,
                                                              std::stop_token stop) {
    std::unique_ptr<LoopbackServer> server(new LoopbackServer(clock, std::move(settings), std::move(handler)));
    const TimeLimit window(clock, 2s, stop);
    Result<> bound = server->bind();
    // A port that is in use may be given up in a moment, so this tries again about every 100 ms
    // for two seconds. Other failures are final at once.
    while (!bound && bound.error().kind == common::ErrorKind::address_in_use && !window.token().stop_requested()) {
        clock.sleep(100ms, stop);
        bound = server->bind();
    }
    if (!bound) {
        common::log("[" + server->settings_.name + "] cannot bind port " + std::to_string(server->settings_.port) +
                    ": " + bound.error().text);
        return std::move(bound).failure();
    }
    // The threads keep references into listeners_, so they start after the last bind(), which
    // empties and refills it.
    for (Listener& listener : server->listeners_)
        server->accepting_.emplace_back(
            [&server = *server, &listener](std::stop_token stop) { server.accept_connections(listener, stop); });
    return server;
}

// The IPv4 socket comes first, as it settles the port: if 0 becomes 50000, ::1 is asked for 50000
// too. If that is in use there, the whole attempt fails, and start() begins anew, perhaps with
// another port. A machine without ::1 is served on IPv4 alone.
Result<> LoopbackServer::bind() {
    listeners_.clear();
    TRY(Descriptor first, listen_on("127.0.0.1", settings_.port));
    port_ = port_of(first);
    Result<Descriptor> second = listen_on("::1", port_);
    if (!second && second.error().kind != common::ErrorKind::address_not_available) return std::move(second).failure();
    listeners_.push_back({std::move(first)});
    if (second) listeners_.push_back({*std::move(second)});
    return {};
}

// True when there is room for one more, if need be because one that waits for its client had to go.
bool LoopbackServer::make_room(Listener& listener) const {
    // Each listener has its own list, so max_connections holds for each address separately.
    auto& connections = listener.connections;
    std::erase_if(connections, [](const auto& connection) { return connection.expired(); });
    if (connections.size() < settings_.max_connections) return true;
    // A connection that ended since the clean-up sorts first and is simply replaced.
    const auto waiting_since = [](const std::weak_ptr<Connection>& connection) {
        const auto open = connection.lock();
        return open ? open->waiting_since() : common::Instant::min();
    };
    const auto longest = std::ranges::min_element(connections, {}, waiting_since);
    // Connections that are answering a request stand at the end of time. If even the earliest
    // does, all are busy, and none is cut off.
    if (waiting_since(*longest) == common::Instant::max()) return false;
    // This only ends its input; its own thread finishes soon after. The entry goes at once, so for
    // a moment there can be one connection more than the limit.
    if (const auto open = longest->lock()) open->end_input();
    connections.erase(longest);
    return true;
}

void LoopbackServer::accept_connections(Listener& listener, std::stop_token stop) {
    common::name_this_thread(settings_.name);
    // accept4() would block on after a stop; shutting down the listening socket makes it return,
    // and the loop's condition then ends the thread.
    const std::stop_callback wake(stop, [&] { ::shutdown(listener.socket.get(), SHUT_RDWR); });
    while (!stop.stop_requested()) {
        Descriptor socket(::accept4(listener.socket.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket) {
            const int error = errno;
            if (error == EINTR || stop.stop_requested()) continue;
            common::log("[" + settings_.name + "] accept failed: " + platform::system_error_text(error));
            // The pause keeps a lasting failure, such as having run out of descriptors, from
            // turning into a busy loop that floods the log.
            clock_.sleep(50ms, stop);
            continue;
        }
        if (!make_room(listener)) continue;
        // With TCP_NODELAY, small pieces of a stream go out at once instead of waiting for the
        // client to acknowledge earlier ones.
        const int on = 1;
        ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        // So that a client that reads nothing is noticed.
        const timeval moment{.tv_sec = 1, .tv_usec = 0};
        ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &moment, sizeof moment);
        const auto connection = std::make_shared<Connection>(clock_, settings_, handler_, std::move(socket));
        listener.connections.push_back(connection);
        try {
            // The task holds the connection until serve() returns. If no thread can be started,
            // the connection is given up, its entry expires, and the loop goes on accepting.
            connections_.run("localhost-conn", [connection](std::stop_token stop) { connection->serve(stop); });
        } catch (const std::system_error& error) {
            common::log("[" + settings_.name + "] cannot spawn connection thread: " + error.what());
        }
    }
}

}  // namespace net
