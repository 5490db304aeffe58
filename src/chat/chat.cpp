#include "chat/chat.hpp"

#include "cloud/cloud.hpp"
#include "engine/engine.hpp"

namespace chat {

Chat::Chat(engine::Engine& engine, cloud::Cloud& cloud)
    : sign_in(engine, cloud.session, cloud.sign_in),
      room_hosts(engine, cloud.connect),
      room_apps(engine.host, engine.addresses) {
    cloud.session.add_step({.signing_out = [this] { room_hosts.owner().invalidate_soon(); }});
}

void Chat::add_commands(commands::Table& table) {
    sign_in.add_commands(table);
    room_hosts.add_commands(table);
    room_apps.add_commands(table);
}

}  // namespace chat
