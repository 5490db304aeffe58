/*
 * Moves the gateway to the lane that serves the chat server a page has signed in to, and at the
 * program's start repairs a move that was broken off. A move writes the choice under the lane
 * lock, restarts the gateway, and puts the former choice back when the restart fails. The wish has
 * a mutex of its own and is set before anyone waits for the lane lock, so that a caller who
 * finally gets the lock can tell that it was overtaken.
 */
#include "connections/homeserver_switch.hpp"

#include <algorithm>

#include "common/at_exit.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "connections/lane_switch.hpp"
#include "engine/engine.hpp"
#include "state/connect_state.hpp"
#include "state/homeserver_base.hpp"

namespace connections {
namespace {

using common::fail, common::Result;
using state::LaneChoice, state::Lanes;

// The lane to which the gateway must move; none when it is right as it is, or when no lane serves that server.
std::optional<std::string> wanted_lane(const Lanes& lanes, const LaneChoice& choice, const std::string& homeserver,
                                       const std::optional<std::string>& base_url) {
    // May be none, and is then also the answer wherever it is returned below.
    const auto serving = lanes.serving(homeserver, base_url);
    if (choice.homeserver != homeserver || !choice.lane || choice.lane == "all") return serving;
    const auto active = lanes.active();
    // With no active lane, a choice that already names the serving lane is left alone.
    if (!active) return serving == choice.lane ? std::nullopt : serving;
    // An unset list of parked lanes differs from an empty one. With lane a active, b to be parked
    // beside it and the list unset, the answer is a itself, so that the caller writes the choice
    // again, now with b parked. With an empty list nothing moves.
    const bool others_never_rested = !choice.parked && !lanes.parked_beside(*active).empty();
    return others_never_rested ? active : std::nullopt;
}

}  // namespace

Result<std::string> HomeserverSwitch::note_active_homeserver(const std::string& homeserver,
                                                             const std::optional<std::string>& base_url,
                                                             std::stop_token stop) {
    // An address from which no host can be read becomes empty, and ends at the next line.
    const std::string host = common::url_host_lower(homeserver).value_or("");
    if (host.empty()) return fail("empty homeserver");
    if (!state::lane_of_server(engine_.addresses, homeserver)) return fail("invalid homeserver host: " + host);
    state::record_homeserver_base(engine_.host.folders, homeserver, base_url);
    // A failure returns before the wish is set, so a caller who waits with another server isn't
    // made to give up by it.
    CHECK(session_.note_cloud_environment(homeserver, stop));
    {
        const std::scoped_lock lock(mutex_);
        wish_ = homeserver;
    }
    // Called outside the mutex, and also when the lane then turns out to be unchanged.
    client_ready_();

    Lanes& lanes = engine_.lanes;
    const auto is_unchanged = [&](const LaneChoice& choice) {
        return choice.homeserver == homeserver && !wanted_lane(lanes, choice, homeserver, base_url);
    };
    const std::string unchanged = "active homeserver unchanged (" + homeserver + ")";
    // A first look without the lane lock, so that naming the same server again needn't wait for a
    // restart that is under way. The answer may be outdated, hence the second look under the lock.
    if (is_unchanged(lanes.choice())) return unchanged;
    const auto guard = lanes.lock(stop);
    if (!guard) return fail("the program is ending", common::ErrorKind::stopped);
    // While a restart for A holds the lock, B waits; if C is named meanwhile, B finds C here and
    // gives up, and C goes on.
    if (const std::scoped_lock lock(mutex_); wish_ != homeserver)
        return fail("another chat server was chosen meanwhile");
    const LaneChoice before = lanes.choice();  // another window may have asked for the same meanwhile
    if (is_unchanged(before)) return unchanged;
    const auto lane = wanted_lane(lanes, before, homeserver, base_url);
    if (!lane) {
        // Only the server changes in the choice. Lane and parked lanes stay, so no restart is
        // needed.
        CHECK(lanes.choose(*guard, {before.lane, homeserver, before.parked}));
        return "no lane serves " + homeserver +
               " yet — keeping the current gateway; connect on this server to create one";
    }

    // The caller gets the error of this first attempt; whether the old choice could be put back is
    // not reported.
    if (auto outcome = lanes.choose(*guard, {lane, homeserver, lanes.parked_beside(*lane)}); !outcome) {
        (void)lanes.choose(*guard, before);
        return std::move(outcome).failure();
    }
    // Runs on every return from here on, failures included. It is declared after the guard and so
    // destroyed before it: lane_changed is called with the lane lock still held.
    const common::AtExit tell(lane_changed);
    using enum engine::GatewayRestartOutcome::Kind;
    const engine::GatewayRestartOutcome restart = agent_.restart_gateway(stop);
    const std::string now = "active homeserver now " + homeserver;
    if (restart.kind == restarted) return now + " — gateway restarting on lane " + *lane;
    // This and the next case count as success: the new choice stays although no gateway was
    // restarted.
    if (restart.kind == switched_off) return now + " (the agent is switched off)";
    if (restart.kind == no_control_script) return now + " (engine not bundled — restart the gateway where it runs)";
    // A program that is quitting has no time for the whole way back; its next start goes on with the new lane.
    if (restart.error != common::ErrorKind::stopped) {
        (void)lanes.choose(*guard, before);
        // Must come after the old choice is back, since it reads the active lane afresh.
        switch_lane(engine_);
    }
    if (restart.kind == unfinished) return fail(restart.text, restart.error);
    return fail("gateway restart for " + homeserver + " failed (will retry on next launch): " + restart.text);
}

namespace {

// The token may be there, but not whose it is.
void complete_binding(engine::Engine& engine, const std::string& lane) {
    const auto intent = state::read_lane_state(engine.host.folders, lane).intent;
    const auto token = engine.lanes.token(lane);
    // Binds only when the agent that was intended is also the one that the lane names, and there
    // is a token to bind it to.
    if (!intent || intent->agent.empty() || intent->agent != engine.lanes.agent(lane) || !token || !*token) return;
    if (state::agent_of_lane(engine.host.folders, lane, (*token)->token)) return;
    const auto outcome = state::write_lane_agent(engine.host.folders, lane, intent->agent, (*token)->token);
    // A failure is only logged, so that the other lanes still get their turn.
    if (!outcome) common::log("lane switch: the agent of lane " + lane + ": " + outcome.error().text);
}

}  // namespace

void HomeserverSwitch::complete_choice(std::stop_token stop) {
    Lanes& lanes = engine_.lanes;
    const auto guard = lanes.lock(std::move(stop));
    const std::vector<std::string> installed = lanes.installed();
    if (!guard || installed.empty()) return;
    for (const std::string& lane : installed) complete_binding(engine_, lane);
    const LaneChoice before = lanes.choice();
    // Changed as a copy, so that it can be compared with what was there and written only when it
    // differs.
    LaneChoice choice = before;
    const auto has = [](const auto& names, const std::string& lane) { return std::ranges::count(names, lane) > 0; };
    // One that has no token yet.
    if (choice.parked) std::erase_if(*choice.parked, [&](const auto& lane) { return !has(installed, lane); });
    if (choice.homeserver && choice.lane && *choice.lane != "all") {
        // If the choice names lane a but b serves its server, b becomes the lane, with the others
        // parked beside it. The same is done when the serving lane is itself in the parked list.
        // When no lane serves, the choice stays.
        const auto lane = lanes.serving(*choice.homeserver);
        const bool is_parked = lane && choice.parked && has(*choice.parked, *lane);
        if (lane && (lane != choice.lane || is_parked)) choice = {lane, choice.homeserver, lanes.parked_beside(*lane)};
    }
    if (choice == before) return;
    const auto outcome = lanes.choose(*guard, choice);
    common::log("lane switch: a choice that was broken off " +
                (outcome ? "is complete, lane " + choice.lane.value_or("unset") : outcome.error().text));
}

void HomeserverSwitch::align_engine(std::stop_token stop) {
    const int64_t changed = engine_.lanes.changed_at();
    const auto is_older_gateway = [&](const platform::ProcessInfo& process) {
        // Allows for start times that are slightly off: with a change at 1000, a process started
        // at 1002 still counts as older, one started at 1003 does not. One whose start can't be
        // read counts as newer.
        constexpr int64_t inexact = 2;
        return process.command.contains("remote-gateway-bridge") &&
               process.command.contains(engine_.layout.engine_dir().native()) &&
               platform::process_start_time(process.id).value_or(INT64_MAX) <= changed + inexact;
    };
    const common::TimeLimit limit(engine_.host.clock, std::chrono::seconds(30), std::move(stop));
    const bool is_behind = std::ranges::any_of(engine_.list_processes(), is_older_gateway);
    using enum engine::GatewayRestartOutcome::Kind;
    // When no gateway is behind, or the restart doesn't succeed, the identity is brought up to
    // date below.
    if (is_behind && agent_.restart_gateway(limit.token()).kind == restarted) return;  // which sees to the rest
    switch_lane(engine_);
}

SignInLanes HomeserverSwitch::sign_in_lanes() const {
    LaneChoice choice = engine_.lanes.choice();
    return {std::move(choice.lane), std::move(choice.parked).value_or(std::vector<std::string>()),
            engine_.lanes.user_started()};
}

Result<std::string> HomeserverSwitch::start_sign_in_lane(const std::string& name, std::stop_token stop) {
    const std::string lane(common::trim(name));
    {
        // The lock is given back at the end of this block, before the restart. A restart that
        // fails leaves the lane kept.
        const auto guard = engine_.lanes.lock(stop);
        if (!guard) return fail("the program is ending", common::ErrorKind::stopped);
        CHECK(engine_.lanes.keep_running(*guard, lane));
    }
    using enum engine::GatewayRestartOutcome::Kind;
    const engine::GatewayRestartOutcome restart = agent_.restart_gateway(std::move(stop));
    if (restart.kind == unfinished) return fail(restart.text, restart.error);
    if (restart.kind == failed) return fail("lane " + lane + " kept, but gateway restart failed: " + restart.text);
    return "lane " + lane + " started and kept across sign-ins";
}

void HomeserverSwitch::add_commands(commands::Table& table) {
    table.add("sign_in_lanes", {}, this, &HomeserverSwitch::sign_in_lanes);
    table.add("note_active_homeserver", {"homeserver", "baseUrl"}, this, &HomeserverSwitch::note_active_homeserver);
    table.add("start_sign_in_lane", {"lane"}, this, &HomeserverSwitch::start_sign_in_lane);
}

}  // namespace connections
