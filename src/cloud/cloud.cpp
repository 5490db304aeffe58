#include "cloud/cloud.hpp"

#include "cloud/account_deletion.hpp"
#include "cloud/host_device.hpp"
#include "cloud/station_core.hpp"
#include "common/log.hpp"
#include "engine/engine.hpp"

namespace cloud {

Cloud::Cloud(engine::Engine& engine, engine::AgentControl& agent, const std::string& version)
    : host(engine.host),
      session(engine, agent),
      owner_gate(engine),
      relay(engine, agent, session, owner_gate),
      sign_in(engine, agent, session, owner_gate),
      sign_out(engine, agent, session),
      station(engine),
      station_sync(engine, session, station),
      oauth_relay(engine, station),
      calls(engine.host, session),
      connect(engine),
      heartbeat(engine, session, calls, version) {
    session.add_step({.signed_in = [this](auto&&...) { heartbeat.start_device_heartbeat_now(); }});
    session.add_step({.signing_out = [this] { set_app_nap_activity(false); }});
}

void Cloud::add_commands(commands::Table& table) {
    calls.add_commands(table);
    table.add("cloud_session_status", {}, &session, &Session::load_cloud_session);
    relay.add_commands(table);
    sign_in.add_commands(table);
    sign_out.add_commands(table);
    add_station_core_commands(table, station);
    station_sync.add_commands(table);
    oauth_relay.add_commands(table);
    add_account_deletion_commands(table, host, session);
    table.add("host_device_matches", {"candidate"},
              [this](const std::string& candidate) { return compare_host_device_id(host, candidate); });
}

void Cloud::set_app_nap_activity(bool active) {
    if (app_nap_activity.exchange(active) == active) return;
    common::log(std::string("app-nap: activity ") + (active ? "begun" : "ended"));
}

}  // namespace cloud
