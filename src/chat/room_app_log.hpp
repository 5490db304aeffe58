#pragma once
// What room apps have loaded, and what was refused, for whoever makes one. Entries lie in memory only, under the paths
// of the apps: "/app/notes/". A page says which one it watches. Any thread may call.

#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/clock.hpp"
#include "common/record.hpp"
#include "net/loopback_server.hpp"

namespace chat {

struct RoomAppEntry {
    uint64_t seq = 0;
    int64_t ts = 0;
    std::string method = {};
    std::string path = {};
    int status = 0;
    int64_t ms = 0;
    std::string kind = {};  // "http", "ws", "refused" or "proxy-error"

    static constexpr auto members() {
        return common::members("RoomAppEntry", common::member("seq", &RoomAppEntry::seq),
                               common::member("ts", &RoomAppEntry::ts), common::member("method", &RoomAppEntry::method),
                               common::member("path", &RoomAppEntry::path),
                               common::member("status", &RoomAppEntry::status), common::member("ms", &RoomAppEntry::ms),
                               common::member("kind", &RoomAppEntry::kind));
    }
};

class RoomAppLog {
public:
    explicit RoomAppLog(common::Clock& clock) : clock_(clock) {}

    // What is known when a request comes.
    struct Request {
        common::Instant start;
        std::string method;
        std::string shown_path;                // without secrets
        std::optional<std::string> path = {};  // decoded: decides where the entry goes; none: nowhere
        bool is_page_load = false;             // begins the log of an app that nobody watches anew
    };
    Request begin(const net::Request& request) const;
    void record(const Request& request, int status, const std::string& kind);

    common::Result<> set_live(const std::string& prefix, bool on);
    std::vector<RoomAppEntry> entries(const std::string& prefix, uint64_t since);  // newer ones of a watched app

private:
    struct App {
        std::deque<RoomAppEntry> entries = {};
        bool is_live = false;
        uint64_t last_use = 0;
    };
    App* touch(const std::string& prefix);

    common::Clock& clock_;
    std::mutex mutex_;
    std::map<std::string, App> apps_;
    uint64_t last_seq_ = 0;
    uint64_t uses_ = 0;
};

}  // namespace chat
