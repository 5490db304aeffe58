#include "cloud/cloud.hpp"

#include "cloud/station_core.hpp"

namespace cloud {

Cloud::Cloud(engine::Engine& engine, engine::AgentControl& agent)
    : session(engine, agent),
      owner_gate(engine),
      relay(engine, agent, session, owner_gate),
      sign_in(engine, agent, session, owner_gate),
      sign_out(engine, agent, session),
      station(engine),
      oauth_relay(engine, station) {}

void Cloud::add_commands(commands::Table& table) {
    table.add("cloud_session_status", {}, [this](std::stop_token stop) { return session.load_cloud_session(stop); });
    sign_in.add_commands(table);
    sign_out.add_commands(table);
    add_station_core_commands(table, station);
    oauth_relay.add_commands(table);
}

}  // namespace cloud
