#pragma once
// What the program knows of the voice agent's key: WORKSPACE/state/auth/managed-credentials.json. Its counters let
// whoever waited for the cloud see that somebody has changed it meanwhile. Its "outbox" holds what the voice agent is
// still to be told. A damaged document is never replaced. Any thread may call.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "common/clock.hpp"
#include "common/record.hpp"

namespace state {

struct OutboxRecord {
    std::string logical_op_id;  // new_operation_id()
    std::string kind;           // "credential-activation" or "credential-revocation"
    std::string reason_code;
    std::optional<std::string> generation = {};  // of the key
    uint64_t commit_revision = 0;
    int64_t deadline_at_ms = 0;
    std::string state = "pending";
    int64_t created_at_ms = 0;
    std::optional<std::string> cancelled_by = {};

    static constexpr auto members() {
        return common::members("OutboxRecord", common::required("logicalOpId", &OutboxRecord::logical_op_id),
                               common::required("kind", &OutboxRecord::kind),
                               common::required("reasonCode", &OutboxRecord::reason_code),
                               common::omitted("generation", &OutboxRecord::generation),
                               common::required("commitRevision", &OutboxRecord::commit_revision),
                               common::required("deadlineAtMs", &OutboxRecord::deadline_at_ms),
                               common::required("state", &OutboxRecord::state),
                               common::required("createdAtMs", &OutboxRecord::created_at_ms),
                               common::omitted("cancelledBy", &OutboxRecord::cancelled_by));
    }
};

std::string new_operation_id();

// For use within an edit of the document. The newest ten stay, and of activations that wait only the newest.
void push_outbox_op(common::Json::Object& document, const OutboxRecord& record);

// When somebody signs out of the cloud, the key that came from there must not be used any more. Both give the id of the
// operation that will have it revoked, none when there is no such key.
common::Result<std::optional<std::string>> quarantine_on_logout(const std::filesystem::path& workspace,
                                                                const common::Clock& clock);
// Again once the session has ended, for a key may have come meanwhile.
common::Result<std::optional<std::string>> quarantine_managed_credentials(const std::filesystem::path& workspace,
                                                                          const common::Clock& clock);

}  // namespace state
