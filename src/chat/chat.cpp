#include "chat/chat.hpp"

#include "engine/engine.hpp"

namespace chat {

Chat::Chat(engine::Engine& engine) : room_apps(engine.host, engine.addresses) {}

void Chat::add_commands(commands::Table& table) { room_apps.add_commands(table); }

}  // namespace chat
