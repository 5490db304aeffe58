#include "connections/connections.hpp"

#include "connections/channel_environment.hpp"
#include "connections/lane_commands.hpp"
#include "connections/session_commands.hpp"
#include "engine/engine.hpp"

namespace connections {

Connections::Connections(engine::Engine& engine, engine::AgentControl& agent)
    : engine(engine),
      agent(agent),
      sessions(engine.host),
      stash(engine.host),
      offer(engine),
      writer(engine, agent, sessions, stash, offer),
      code(engine),
      reenrolment(engine) {}

void Connections::add_commands(commands::Table& table) {
    add_session_commands(table, engine, sessions, stash);
    add_lane_commands(table, engine, agent);
    add_channel_environment_commands(table, engine);
    writer.add_commands(table);
    offer.add_commands(table);
    connections::add_commands(table, code);
    reenrolment.add_commands(table);
}

}  // namespace connections
