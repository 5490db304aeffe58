#pragma once
// The user's chats: his sign-in to their server, and the agents and apps in their rooms. Any thread may use them.

#include "chat/room_apps.hpp"
#include "chat/room_hosts.hpp"
#include "chat/sign_in.hpp"
#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace cloud {
struct Cloud;
}

namespace chat {

struct Chat {
    Chat(engine::Engine& engine, cloud::Cloud& cloud);

    void add_commands(commands::Table& table);

    SignIn sign_in;
    RoomHosts room_hosts;
    RoomApps room_apps;
};

}  // namespace chat
