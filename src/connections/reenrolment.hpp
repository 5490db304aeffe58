#pragma once
// When the agent's chat server no longer knows this device, the engine's gateway asks to be let in again, with a code
// that the user sends to the server's concierge. Pages hear of it within ten seconds. Any thread may call.

#include <cstdint>
#include <optional>
#include <string>

#include "commands/table.hpp"
#include "common/record.hpp"
#include "common/watch.hpp"

namespace engine {
struct Engine;
}

namespace connections {

struct ReenrollState {
    std::string status = "none";  // or "pending", or "recovered"
    bool connected = false;
    std::optional<std::string> relink_code = {};     // with "pending", as is the next
    std::optional<std::string> concierge_mxid = {};  // the chat user who wants the code
    std::optional<uint64_t> recovered_at = {};
    bool operator==(const ReenrollState&) const = default;

    static constexpr auto members() {
        return common::members("ReenrollState", common::member("status", &ReenrollState::status),
                               common::member("connected", &ReenrollState::connected),
                               common::omitted("relink_code", &ReenrollState::relink_code),
                               common::omitted("concierge_mxid", &ReenrollState::concierge_mxid),
                               common::omitted("recovered_at", &ReenrollState::recovered_at));
    }
};

class Reenrolment {
public:
    explicit Reenrolment(engine::Engine& engine);

    void add_commands(commands::Table& table);
    void start() { watch_.start(); }  // tells the pages of every change from now on

    ReenrollState current_state();  // as the gateway last wrote it

private:
    void look();

    engine::Engine& engine_;
    std::optional<ReenrollState> last_;  // belongs to look()
    common::Watch watch_;
};

}  // namespace connections
