#pragma once
// What the engine's supervisor is to do with the voice agent: put a key to use, take one out of use, or start the agent
// anew. It all stands in a journal, DATA/pending-voice-operations.json, so that a restart of the program forgets
// nothing. Changes of the key come here through the outbox of the credentials document. Any thread may call.

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "engine/supervisor_verdict.hpp"
#include "state/managed_credentials.hpp"
#include "voice/operation_step.hpp"

namespace voice {

class Operations {
public:
    explicit Operations(engine::Engine& engine);

    void add_commands(commands::Table& table);

    // Begins at once, if the supervisor can be asked just now. The log says when it can't be noted down.
    void submit(const std::filesystem::path& workspace, const state::OutboxRecord& record);

    // Takes everything a step further. Gives the generations of the cloud's keys that the voice agent can't use, for
    // which new ones are needed.
    std::vector<std::string> advance(const std::filesystem::path& workspace);
    // Only looks at results; true when that operation has ended as it should.
    bool settle(const std::filesystem::path& workspace, const std::string& id);
    // Ends what would put a key to use that the cloud has taken back.
    common::Result<> withdraw(const std::filesystem::path& workspace, const state::ManagedCancel& cancel);

private:
    using Journal = std::vector<JournalOp>;

    std::filesystem::path journal_path() const;
    common::Result<Journal> read_journal() const;
    common::Result<> write_journal(Journal journal) const;  // without what ended a day ago

    common::Result<> submit_as(const engine::SupervisorVerdict& verdict, const std::filesystem::path& workspace,
                               const state::OutboxRecord& record);
    void hand_over_outbox(const std::filesystem::path& workspace, const common::Json& credentials);
    std::vector<std::string> advance_journal(const std::filesystem::path& workspace, bool may_request);
    common::Result<std::string> restart(const std::string& kind, const std::string& reason_code,
                                        const std::optional<std::string>& generation);
    common::Json status_of(const std::string& id) const;

    engine::Engine& engine_;
    std::mutex journal_mutex_;  // held from the reading to the end of the writing
};

}  // namespace voice
