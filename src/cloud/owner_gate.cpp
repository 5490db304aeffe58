#include "cloud/owner_gate.hpp"

#include "common/log.hpp"
#include "engine/engine.hpp"

namespace cloud {

state::OwnerRecord OwnerGate::read_owner_record() const {
    if (const auto settings = engine_.workspace.engine_claude_config_dir())
        return state::read_wayfarer_owner(*settings);
    // An engine that is there, but doesn't tell where its settings are, may have an owner.
    std::error_code ignored;
    return {.unreadable =
                std::filesystem::exists(engine_.layout.engine_dir() / "kestrel/scripts/kestrel-config.sh", ignored)};
}

bool OwnerGate::owner_gate_allows(const state::OwnerRecord& record, const std::string& user_id,
                                  const std::string& component) {
    static constexpr struct {
        bool allowed;
        std::string_view line;
    } verdicts[] = {
        {true, ""},
        {true, "no owner cloud account on record, cloud tools wired as before"},
        {false, "the signed-in cloud account does not own this agent, cloud tools not wired"},
        {false, "the cloud session names no account, cloud tools not wired"},
        {false, "the owner record could not be read, cloud tools not wired"},
    };
    const bool has_owner = record.owner && record.cloud_user_id;
    const int verdict = record.unreadable                  ? 4
                        : !has_owner                       ? 1
                        : user_id.empty()                  ? 3
                        : user_id == *record.cloud_user_id ? 0
                                                           : 2;
    if (last_.exchange(verdict) != verdict)
        if (const std::string_view line = verdicts[verdict].line; !line.empty())
            common::log(component + ": owner gate: " + std::string(line));
    return verdicts[verdict].allowed;
}

}  // namespace cloud
