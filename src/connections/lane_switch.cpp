/*
 * Makes the engine's identity file name the agent bound to the active lane's token. The decision
 * falls inside the edit, which gets the old text: it returns that text to keep it, a new one to
 * replace it, none to remove the file, or an error. The variables outside it carry what it found
 * to the log.
 */
#include "connections/lane_switch.hpp"

#include "common/log.hpp"
#include "common/time_text.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"
#include "state/connect_state.hpp"

namespace connections {
namespace {

using common::fail, common::Json, common::Result;
using std::filesystem::path;

// Whoever put a link there would have us write elsewhere.
Result<> identity_symlink_guard(const path& file) {
    // Looks at the file and its immediate folder, not at folders further up. A place that can't be
    // examined, such as one not there yet, counts as no link.
    for (const path& place : {file.parent_path(), file}) {
        std::error_code ignored;
        if (std::filesystem::is_symlink(place, ignored))
            return fail("refusing to touch the engine identity through the symlink " + place.native());
    }
    return {};
}

std::string identity_text(const std::string& agent, int64_t now_ms) {
    Json::Object identity(Json::Object::Order::declared);
    identity.append("agent_id", agent);
    // Milliseconds become whole seconds: 1700000000999 gives 1700000000.
    identity.append("enrolled_at", common::format_iso8601_utc(static_cast<uint64_t>(now_ms) / 1000));
    identity.append("schema_version", 1);
    return common::write_json(std::move(identity)) + "\n";
}

}  // namespace

void switch_lane(engine::Engine& engine) {
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) return;
    const path file = *workspace / "state/auth/wayfarer.json";
    const auto log = [](const std::string& what) { common::log("lane switch: engine identity " + what); };

    // Two switches come one after the other, each with the lane as it is by then.
    std::string lane;
    std::optional<std::string> agent;
    // Tells a token that couldn't be read from a write that failed, as both end in an error.
    bool is_readable = true;
    const auto edit = [&](const std::optional<std::string>& old) -> Result<std::optional<std::string>> {
        lane = engine.lanes.active().value_or(std::string(state::primary_lane));
        const auto token = engine.lanes.token(lane);
        is_readable = static_cast<bool>(token);
        if (!token) return fail(token.error());
        agent = *token ? state::agent_of_lane(engine.host.folders, lane, (*token)->token) : std::nullopt;
        // The same agent keeps the old text and with it the first enrolled_at. Old text that isn't
        // valid JSON matches no agent and is replaced.
        if (agent && old && common::parse_json(*old).value_or({})["agent_id"] == Json(*agent)) return old;
        CHECK(identity_symlink_guard(file));
        return agent ? std::optional(identity_text(*agent, engine.host.clock.unix_ms())) : std::nullopt;
    };
    const auto outcome = platform::edit_file(file, edit, platform::Links::replaced);
    if (!outcome && !is_readable)
        log("left as is (lane " + lane + " env unreadable: " + outcome.error().text + ")");
    else if (!outcome)
        log(std::string(agent ? "persist" : "removal") + " failed (non-fatal): " + outcome.error().text);
    else if (!agent)
        log("cleared (no agent bound to lane " + lane + ")");
}

}  // namespace connections
