#pragma once
// The user's chats: the apps in their rooms. Any thread may use them.

#include "chat/room_apps.hpp"
#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace chat {

struct Chat {
    explicit Chat(engine::Engine& engine);

    void add_commands(commands::Table& table);

    RoomApps room_apps;
};

}  // namespace chat
