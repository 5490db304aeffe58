#include "connections/connections.hpp"

#include "engine/engine.hpp"

namespace connections {

Connections::Connections(engine::Engine& engine, engine::AgentControl& agent)
    : engine(engine), agent(agent), sessions(engine.host), code(engine), reenrolment(engine) {}

void Connections::add_commands(commands::Table& table) {
    connections::add_commands(table, code);
    reenrolment.add_commands(table);
}

}  // namespace connections
