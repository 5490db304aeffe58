#include "voice/voice.hpp"

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "voice/local_target.hpp"

namespace voice {

using namespace std::chrono_literals;

Voice::Voice(engine::Engine& engine, accounts::Accounts& accounts, cloud::Cloud& cloud)
    : engine(engine),
      operations(engine),
      managed_key(engine, cloud, operations),
      own_key(engine, accounts.secrets, operations),
      rounds(engine.tasks, engine.host.clock, "voice", 2s, [this](std::stop_token stop) { look(std::move(stop)); }) {
    cloud.sign_out.revoke_voice_key = [this](const auto& workspace, const auto& revocation, std::stop_token stop) {
        return revoke(workspace, revocation, std::move(stop));
    };
}

void Voice::follow(cloud::Session& session) {
    session.add_step({.signed_in = [this](const std::string& label, std::stop_token stop) {
        common::log(label + ": managed Gemini sync => " + managed_key.sync_soon(std::move(stop)).code);
    }});
}

void Voice::start() {
    managed_key.start();
    rounds.start();
}

void Voice::look(std::stop_token stop) {
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) return;
    if (!has_recovered_) own_key.recover(*workspace, stop);
    const auto rejected = operations.advance(*workspace);
    if (std::exchange(has_recovered_, true)) managed_key.renew_rejected(*workspace, rejected, std::move(stop));
}

bool Voice::revoke(const std::filesystem::path& workspace, const state::OutboxRecord& revocation,
                   std::stop_token stop) {
    operations.submit(workspace, revocation);
    const common::TimeLimit limit(engine.host.clock, 3s, std::move(stop));
    while (engine.host.clock.sleep(250ms, limit.token()))
        if (operations.settle(workspace, revocation.logical_op_id)) return true;
    return false;
}

void Voice::add_commands(commands::Table& table) {
    operations.add_commands(table);
    managed_key.add_commands(table);
    own_key.add_commands(table);
    add_room_key_commands(table, engine);
    table.add("local_voice_target", {},
              [this](std::stop_token stop) { return resolve_local_voice_target(engine, std::move(stop)); });
    vision.add_commands(table);
}

}  // namespace voice
