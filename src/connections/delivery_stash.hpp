#pragma once
// What the cloud has delivered for a lane and nobody has written yet: the line with the lane's token. The cloud gives
// it only once, so it is kept here before the page sees it, in DATA/connect-delivery/<lane>.json, or in memory while
// the disk refuses it. A lane has one delivery, its newest, for a day. Lanes go by their keys. Any thread may call.

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "common/record.hpp"
#include "common/secret.hpp"
#include "platform/host.hpp"

namespace connections {

// For whom it is: the user's chat account, and the page's name for the way on which it asked. Blanks around them don't
// count, and an empty text is none.
struct ConnectPurpose {
    std::optional<std::string> account = {};
    std::optional<std::string> journey = {};
};

// A text from a page without the blanks around it; none when nothing is left.
std::optional<std::string> without_blanks(const std::optional<std::string>& text);

// What is to be written for a lane.
struct ConnectLine {
    common::Secret env_line;
    std::optional<std::string> agent_id = {};
    std::string delivery = {};  // its id; empty when none can be forgotten afterwards
};

struct Delivery {
    std::string env_line;
    std::optional<std::string> agent_id;
    std::string account;
    std::optional<std::string> journey;
    uint64_t received_at = 0;  // seconds since 1970
    std::string id;
    uint64_t seq = 0;  // a newer one has a higher number

    static constexpr auto members() {
        return common::members(
            "Delivery", common::required("env_line", &Delivery::env_line),
            common::member("agent_id", &Delivery::agent_id), common::required("account", &Delivery::account),
            common::member("journey", &Delivery::journey), common::required("received_at", &Delivery::received_at),
            common::member("id", &Delivery::id), common::member("seq", &Delivery::seq));
    }
};

class DeliveryStash {
public:
    explicit DeliveryStash(platform::Host& host) : host_(host) {}

    // Keeps what a successful answer of the cloud delivers. Tells whether it lies on the disk; none when there was
    // nothing to keep.
    std::optional<bool> stash_connect_delivery(const std::string& lane, const ConnectPurpose& purpose, int http_status,
                                               const common::Json& body);

    // The page's own line, or without one that of the delivery.
    common::Result<ConnectLine> resolve_stashed_env_line(const std::string& lane, const ConnectPurpose& purpose,
                                                         const std::optional<common::Secret>& env_line,
                                                         const std::optional<std::string>& agent_id);
    // It has been written, now or before. A newer one stays.
    void commit_stashed_delivery(const std::string& lane, const std::string& delivery);

    // Without a journey, any counts.
    common::Result<bool> has_pending_delivery(const ConnectPurpose& purpose);
    // Of all lanes. Tells from how many something was removed.
    common::Result<uint32_t> discard_account_deliveries(const std::string& account);
    void forget();  // all of them

private:
    std::filesystem::path folder() const { return host_.folders.app_data_dir() / "connect-delivery"; }
    std::filesystem::path file(const std::string& lane) const { return folder() / (lane + ".json"); }
    uint64_t now() const { return static_cast<uint64_t>(host_.clock.unix_ms()) / 1000; }

    // The caller holds the mutex.
    common::Result<std::optional<Delivery>> load(const std::string& lane);
    common::Result<std::map<std::string, Delivery>> load_all_of(const std::string& account);

    platform::Host& host_;
    std::mutex mutex_;                           // held from reading a file to writing it
    std::map<std::string, Delivery> in_memory_;  // of lanes whose file could not be written
    uint64_t last_seq_ = 0;
};

}  // namespace connections
