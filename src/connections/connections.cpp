#include "connections/connections.hpp"

#include "cloud/cloud.hpp"
#include "connections/channel_environment.hpp"
#include "connections/connect_commands.hpp"
#include "connections/lane_commands.hpp"
#include "connections/session_commands.hpp"
#include "engine/engine.hpp"

namespace connections {

Connections::Connections(engine::Engine& engine, engine::AgentControl& agent, cloud::Cloud& cloud,
                         std::function<void()> client_ready)
    : engine(engine),
      agent(agent),
      cloud(cloud),
      sessions(engine.host),
      stash(engine.host),
      offer(engine),
      writer(engine, agent, sessions, stash, offer),
      code(engine),
      reenrolment(engine),
      homeserver(engine, agent, cloud.session, std::move(client_ready)),
      status(engine) {
    engine.account_leaves.add([this](std::stop_token) {
        sessions.forget();
        stash.forget();
    });
}

void Connections::add_commands(commands::Table& table) {
    add_session_commands(table, engine, sessions, stash);
    add_connect_commands(table, engine, cloud.connect, sessions, stash);
    add_lane_commands(table, engine, agent);
    add_channel_environment_commands(table, engine);
    writer.add_commands(table);
    offer.add_commands(table);
    code.add_commands(table);
    reenrolment.add_commands(table);
    homeserver.add_commands(table);
    table.add("wayfarer_status", {}, &status, &WayfarerStatusProbe::probe_wayfarer_status);
}

}  // namespace connections
