#include "chat/chat.hpp"

#include "cloud/cloud.hpp"
#include "engine/engine.hpp"

namespace chat {

Chat::Chat(engine::Engine& engine, cloud::Cloud& cloud)
    : sign_in(engine, cloud.session, cloud.sign_in), room_apps(engine.host, engine.addresses) {}

void Chat::add_commands(commands::Table& table) {
    sign_in.add_commands(table);
    room_apps.add_commands(table);
}

}  // namespace chat
