#include "connections/connect_writer.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"

common::Result<connections::ExpectedLaneBinding> common::Codec<connections::ExpectedLaneBinding>::decode(
    const Json& json) {
    const Json::Object* object = json.as_object();
    if (!json.as_text() && (!object || object->members().size() != 1)) return wrong_type(json, "string or map");
    const std::string variant = object ? object->members().front().name : *json.as_text();
    const Json value = object ? object->members().front().value : Json();
    if (variant == "none") {
        if (!value.is_null()) return wrong_type(value, "unit");
        return connections::ExpectedLaneBinding();
    }
    if (variant != "agent") return fail("unknown variant `" + variant + "`, expected `none` or `agent`");
    if (!object) return fail("invalid type: unit variant, expected newtype variant");
    TRY(std::string agent, common::decode<std::string>(value));
    return connections::ExpectedLaneBinding{std::move(agent)};
}

namespace connections {
namespace {

using common::fail, common::Result;
using state::Lane, state::LaneChoice, state::Lanes;

void log(const std::string& text) { common::log("connect: " + text); }

// The lane may belong to nobody, to the new agent, or to the one that the page expects.
Result<> check_binding(const engine::Engine& engine, const Lane& lane, const ExpectedLaneBinding& expected,
                       const std::string& agent, bool was_interrupted) {
    const std::string refusal = "lane-bound-to-another-agent: this PC's lane is bound ";
    const auto token = engine.lanes.token(lane.key());
    if (token && !*token && !engine.lanes.is_connected(lane.key())) return {};
    const auto bound =
        token && *token ? state::agent_of_lane(engine.host.folders, lane.key(), (*token)->token) : std::nullopt;
    if (!bound) return was_interrupted ? Result<>() : fail(refusal + "with no agent id");
    return *bound == agent || *bound == expected.agent ? Result<>() : fail(refusal + "to " + *bound);
}

// The agent works with that lane, too.
LaneChoice with_beside(LaneChoice choice, const std::string& lane) {
    if (choice.parked) std::erase(*choice.parked, lane);
    return choice;
}

// The agent has the connection, though not as its primary one.
bool was_added(const common::Error& error) { return error.kind == common::ErrorKind::already_exists; }

std::string describe_caller(const std::string& caller, const std::string& window) {
    constexpr const char* known[] = {"first_run",         "settings_connect", "settings_reconnect",
                                     "upgrade_reconnect", "regen_stored",     "regen_rotate"};
    const bool is_known = std::ranges::count(known, caller) > 0;
    return "caller=" + (caller.empty() ? "unset" : is_known ? caller : "other") + " window=" + window;
}

}  // namespace

Result<std::string> ConnectWriter::write_connect_env(const ConnectRequest& request, std::stop_token stop) {
    TRY(const Lane lane, state::lane_of_server(engine_.addresses, request.homeserver));
    const std::string key = lane.key(), operation = without_blanks(request.operation).value_or("");
    const platform::Folders& folders = engine_.host.folders;
    Lanes& lanes = engine_.lanes;

    ConnectSessions::Attempt attempt(sessions_, key, operation, without_blanks(request.purpose.account).value_or(""));
    CHECK(attempt.arrive());
    TRY(const Lanes::Guard guard, attempt.take_turn(lanes, stop));
    const auto env_line = request.env_line ? std::optional(common::Secret(*request.env_line)) : std::nullopt;
    TRY(const ConnectLine line, stash_.resolve_stashed_env_line(key, request.purpose, env_line, request.agent_id));
    const common::Secret token = state::token_of_line(line.env_line.reveal());
    if (token.empty()) return fail("the connect code holds no token; nothing was written");
    if (common::strip_control_chars(token.reveal()) != token.reveal())
        return fail("refusing to write WYF_REMOTE_TOKEN: value contains a control character");

    const std::string agent = without_blanks(line.agent_id).value_or("");
    const state::LaneState state = state::read_lane_state(folders, key);
    const bool was_interrupted = !operation.empty() && state.intent && state.intent->operation == operation;
    if (request.expected_binding)
        CHECK(check_binding(engine_, lane, *request.expected_binding, agent, was_interrupted));
    auto binding = attempt.admit(state, agent, without_blanks(request.purpose.journey).value_or(""), request.caller);
    if (!binding) {
        if (binding.error().kind == common::ErrorKind::already_exists)
            stash_.commit_stashed_delivery(key, line.delivery);
        return std::move(binding).failure();
    }

    const auto done = [&](const char* step, auto outcome) {
        if (!outcome)
            common::log("connect_op write_failed op=" + (operation.empty() ? "legacy" : operation) + " lane=" + key +
                        " at=" + step);
        return outcome;
    };
    CHECK(done("intent", state::write_lane_intent(folders, key, *binding)));
    CHECK(done("intent", lanes.choose(guard, lanes.choice_without(key))));  // before its token is there
    const bool is_writable = common::strip_control_chars(agent) == agent;
    if (!is_writable) log("agent mxid env persist failed (non-fatal): it contains a control character");
    CHECK(done("token",
               lanes.connect(guard, lane, token, agent.empty() || !is_writable ? std::nullopt : std::optional(agent))));
    // The engine takes on the lane's agent as soon as the gateway restarts.
    TRY(const auto saved, done("effects", lanes.token(key)));
    if (!agent.empty() && saved) CHECK(done("effects", state::write_lane_agent(folders, key, agent, saved->token)));

    auto outcome = done("effects", put_to_work(guard, lane, token, stop));
    if (!outcome) return outcome;

    binding->finished = attempt.stamp();
    if (const auto recorded = done("promote", state::write_lane_record(folders, key, *binding)); !recorded)
        return fail("token saved, but the binding record failed: " + recorded.error().text);
    attempt.finish();
    stash_.commit_stashed_delivery(key, line.delivery);
    return outcome;
}

// For the server that the user works with, the other lanes rest.
Result<std::string> ConnectWriter::put_to_work(const Lanes::Guard& guard, const Lane& lane, const common::Secret& token,
                                               std::stop_token stop) {
    Lanes& lanes = engine_.lanes;
    const LaneChoice before = lanes.choice();
    LaneChoice choice = with_beside(before, lane.key());
    if (lanes.becomes_active(lane)) choice.lane = lane.key();
    const bool is_chosen = choice.lane == lane.key();
    if (is_chosen) choice.parked = lanes.parked_beside(lane.key());

    if (runs_outside()) {
        register_tools();  // the lane's may know only its former token
        const auto handed =
            offer_.hand_over(lane.key(), token, is_chosen ? Place::primary : Place::secondary, std::move(stop));
        if (handed) {
            if (handed->is_connected) CHECK(choose(guard, choice));
            return handed->text;
        }
        if (!was_added(handed.error())) return fail("not connected: " + handed.error().text, handed.error().kind);
        CHECK(choose(guard, with_beside(before, lane.key())));
        return fail(handed.error());
    }
    const auto move = [&]() -> Result<Brought> {
        CHECK(choose(guard, choice));
        return bring_to_agent(lane, stop);
    };
    auto brought = move();
    // A program that is quitting leaves it to its next start to go on with the new lane.
    const bool is_put_off = !brought && brought.error().kind == common::ErrorKind::stopped;
    if (!is_put_off && !(brought && brought->is_at_work)) (void)choose(guard, before);
    if (!brought) return std::move(brought).failure();
    return brought->text;
}

Result<> ConnectWriter::choose(const Lanes::Guard& guard, const LaneChoice& choice) {
    CHECK(engine_.lanes.choose(guard, choice));
    register_tools();
    return {};
}

void ConnectWriter::register_tools() {
    if (!register_agent_mcp) return;
    const auto is_new = register_agent_mcp();
    log("agent MCP registration " +
        (is_new ? *is_new ? "applied" : "already current" : "skipped: " + is_new.error().text));
}

Result<std::string> ConnectWriter::accept_offer(std::stop_token stop) {
    const auto guard = engine_.lanes.lock(stop);
    if (!guard) return fail("the program is ending; nothing was connected", common::ErrorKind::stopped);
    const LaneChoice before = engine_.lanes.choice();
    const std::string lane = offer_.lane();
    CHECK(engine_.lanes.choose(*guard, with_beside(before, lane)));
    auto outcome = offer_.core_connect_accept(std::move(stop));
    if (!outcome && !was_added(outcome.error())) {
        (void)engine_.lanes.choose(*guard, before);
        return outcome;
    }
    // The user wants it, whichever server he works with. Else nobody would know that the agent is there.
    if (const auto kept = engine_.lanes.keep_running(*guard, lane); !kept)
        log("the accepted lane is not listed: " + kept.error().text);
    register_tools();
    return outcome;
}

// The user may run the core himself, from a checkout of his own.
bool ConnectWriter::runs_outside() {
    if (engine_.preferences.read_runtime_core_path()) return true;
    const engine::CoreSocketInfo core = engine_.core.core_socket_info();
    return core.agent_live && core.socket == engine_.core.shared_socket() &&
           core.socket != engine_.core.core_tmux_socket();
}

Result<ConnectWriter::Brought> ConnectWriter::bring_to_agent(const Lane& lane, std::stop_token stop) {
    using enum engine::GatewayRestartOutcome::Kind;
    const engine::GatewayRestartOutcome restart = agent_.restart_gateway(std::move(stop));
    const std::string saved = lane.is_primary() ? "token saved" : "token saved for lane " + lane.host;
    switch (restart.kind) {
        case restarted:
            return Brought{true, "connected — " + saved +
                                     (lane.is_primary() ? ", gateway restarting" : ", its gateway restarting")};
        case no_control_script:
            return Brought{
                true, saved + (lane.is_primary() ? " (engine not bundled — manage the gateway where it runs)"
                                                 : " (engine not bundled — launch its bridge where the engine runs)")};
        case switched_off: return Brought{true, saved + " (the agent is switched off)"};
        case failed:
            log("token saved, but gateway restart failed (the gateway check decides): " + restart.text);
            return Brought{false, "token saved — gateway restart failed (" + restart.text +
                                      "); checking whether the gateway is up"};
        case unfinished: break;
    }
    return fail("token saved, but the " + restart.text, restart.error);
}

void ConnectWriter::add_commands(commands::Table& table) {
    table.add("core_connect_accept", {}, this, &ConnectWriter::accept_offer);
    using Text = std::optional<std::string>;
    table.add("write_connect_env",
              {"envLine", "agentId", "homeserver", "expectedBinding", "opId", "account", "journey", "caller"},
              [this](const shell::Caller& page, const Text& env_line, const Text& agent_id, const Text& homeserver,
                     const std::optional<ExpectedLaneBinding>& expected, const Text& operation, const Text& account,
                     const Text& journey, const Text& caller, std::stop_token stop) {
                  return write_connect_env({env_line,
                                            agent_id,
                                            homeserver,
                                            expected,
                                            operation,
                                            {account, journey},
                                            describe_caller(without_blanks(caller).value_or(""), page.window)},
                                           std::move(stop));
              });
}

}  // namespace connections
