#include "engine/stand_view.hpp"

#include <fmt/format.h>

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "state/connect_state.hpp"

namespace engine {
namespace {

using common::Json;
using Text = std::optional<std::string>;

void log(const std::string& line) { common::log("agent-stand-view: " + line); }

Text stand_text(const Json& value) {
    if (const std::string* text = value.as_text()) return *text;
    return value.as_number() ? Text(common::write_json(value)) : std::nullopt;
}

std::optional<StandChannel> read_channel(const Json& channel, const Text& stand_id) {
    const std::string* provider = channel["provider"].as_text();
    if (!provider) return std::nullopt;
    Text status = stand_text(channel["status"]);
    const bool is_linked = stand_id && channel["stand_id"] == Json(*stand_id);
    if (!is_linked && (status == "verified_unlinked" || status == "active")) status = "configured_unverified";
    return StandChannel{.display_name = stand_text(channel["display"]["name"]),
                        .identity_id = stand_text(channel["identity"]["id"]),
                        .provider = *provider,
                        .status = std::move(status),
                        .subject_evidence = stand_text(channel["evidence"]["subject_evidence"])};
}

// The agent that this computer has enrolled on the lane that runs: "" for none, and nothing where that cannot be told.
Text enrolled_agent(const Engine& engine) {
    const std::string lane = engine.lanes.active().value_or(std::string(state::primary_lane));
    const auto token = engine.lanes.token(lane);
    if (!token) return "";
    const platform::Folders& folders = engine.host.folders;
    if (*token)
        if (Text agent = state::agent_of_lane(folders, lane, (*token)->token)) return agent;
    if (lane == state::primary_lane)
        if (Text agent = state::primary_agent(folders, engine.lanes)) return agent;
    return lane == state::primary_lane ? std::nullopt : Text("");
}

}  // namespace

std::optional<StandView> read_stand_view(Engine& engine, std::stop_token stop) {
    const auto tool = engine.layout.resolve_engine_resource("engine/kestrel/bin/kestrel");
    const auto settings = engine.workspace.engine_claude_config_dir();
    if (!tool || !settings) return std::nullopt;
    platform::ChildEnvPairs environment = engine.scripts.engine_environment(stop);
    environment.emplace_back("CLAUDE_CONFIG_DIR", *settings);
    const platform::Command command{.program = engine.bash.find_git_bash(),
                                    .arguments = {*tool, "stand", "--json"},
                                    .environment = std::move(environment)};
    const auto output = platform::run_with_timeout(engine.host.children, engine.host.clock, command,
                                                   std::chrono::seconds(15), std::move(stop));
    if (!output) {
        log("stand --json did not complete: " + output.error().text);
        return std::nullopt;
    }
    if (!output->exit.success()) {
        log(fmt::format("stand --json exited exit code: {}", output->exit.code.value_or(-1)));
        return std::nullopt;
    }
    const auto report = common::parse_json(output->out);
    if (!report) log("stand --json printed no JSON");
    if (!report || !report->as_object()) return std::nullopt;

    StandView view{.channels = {}, .stand_id = stand_text((*report)["stand"]["stand_id"])};
    if (const Json::Array* channels = (*report)["channels"].as_array())
        for (const Json& channel : *channels)
            if (auto read = read_channel(channel, view.stand_id)) view.channels.push_back(*std::move(read));
    const Text enrolled = enrolled_agent(engine);
    if (enrolled == "") {
        log("the running lane has no enrolled agent");
        return std::nullopt;
    }
    if (enrolled && view.stand_id && enrolled != view.stand_id) {
        log("the engine's stand is not this device's agent");
        return std::nullopt;
    }
    return view;
}

void add_stand_commands(commands::Table& table, Engine& engine) {
    table.add("agent_stand_view", {},
              [&engine](std::stop_token stop) { return read_stand_view(engine, std::move(stop)); });
}

}  // namespace engine
