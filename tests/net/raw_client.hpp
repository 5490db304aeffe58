/*
 * One blocking TCP connection, opened by the constructor and closed with its descriptor. A failed
 * connection is not thrown but kept for connected(). The end of the stream and a failed read both
 * come back as an empty string, which is what receive_all stops at, so it blocks while the server
 * keeps the connection open.
 */
#pragma once
// A client that sends bytes as they are, also what no HTTP library would.

#include <netdb.h>
#include <sys/socket.h>

#include <memory>
#include <string>
#include <string_view>

#include "platform/descriptor.hpp"

class RawClient {
public:
    explicit RawClient(uint16_t port, const char* address = "127.0.0.1") {
        addrinfo numeric{};  // else it finds no "::1" where the network has only IPv4
        numeric.ai_flags = AI_NUMERICHOST;
        addrinfo* found = nullptr;
        ::getaddrinfo(address, std::to_string(port).c_str(), &numeric, &found);
        const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> place(found, ::freeaddrinfo);
        socket_ = platform::Descriptor(::socket(place->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
        connected_ = ::connect(socket_.get(), place->ai_addr, place->ai_addrlen) == 0;
    }

    bool connected() const { return connected_; }

    bool send(std::string_view bytes) {
        while (!bytes.empty()) {
            // The call may take only part of the bytes, hence the loop. MSG_NOSIGNAL turns writing
            // to a closed connection into an error; otherwise SIGPIPE would end the test program.
            const ssize_t sent = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent <= 0) return false;
            bytes.remove_prefix(static_cast<size_t>(sent));
        }
        return true;
    }
    std::string receive_some() {
        char buffer[4096];
        // One read gives at most 4096 bytes, possibly just part of an answer.
        const ssize_t size = ::recv(socket_.get(), buffer, sizeof buffer, 0);
        return std::string(buffer, size > 0 ? static_cast<size_t>(size) : 0);
    }
    std::string receive_all() {  // until the server ends the connection
        std::string all;
        for (std::string piece; !(piece = receive_some()).empty();) all += piece;
        return all;
    }

private:
    platform::Descriptor socket_;
    bool connected_ = false;
};
