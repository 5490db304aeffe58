#include "cloud/cloud.hpp"

namespace cloud {

Cloud::Cloud(engine::Engine& engine, engine::AgentControl& agent) : session(engine, agent) {}

void Cloud::add_commands(commands::Table& table) {
    table.add("cloud_session_status", {}, [this](std::stop_token stop) { return session.load_cloud_session(stop); });
}

}  // namespace cloud
