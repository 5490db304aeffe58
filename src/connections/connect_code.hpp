#pragma once
// "Add" for a chat server: its page in the user's browser makes a code and sends it back to this computer, and the
// agent connects with it. One code is awaited at a time. Any thread may call.

#include <stop_token>
#include <string>
#include <string_view>

#include "commands/table.hpp"
#include "common/newest.hpp"
#include "connections/core_connections.hpp"

namespace connections {

// "https://Chat.Example.org:8448/" gives "chat.example.org:8448".
common::Result<std::string> normalize_homeserver_name(const std::string& text);

// "https://", an address, "|" and more, without blanks.
bool connect_code_shape_ok(std::string_view code);
// Whether the code's address and the server belong to the same domain. Only the agent knows whose code it is.
bool code_is_for_server(std::string_view code, std::string_view name);

class ConnectCode {
public:
    explicit ConnectCode(engine::Engine& engine) : engine_(engine) {}

    // Waits ten minutes for the browser, unless another call takes its place. Opens none that could be of no use.
    common::Result<ConnectionOutcome> hand_off(const std::string& server, std::stop_token stop);
    void cancel() { waiting_.stop(); }

    void add_commands(commands::Table& table);

private:
    common::Result<common::Secret> receive_connect_code(const std::string& name, std::stop_token stop);

    engine::Engine& engine_;
    common::Newest waiting_;
};

}  // namespace connections
