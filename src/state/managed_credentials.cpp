#include "state/managed_credentials.hpp"

#include <algorithm>

#include "common/digest.hpp"
#include "common/text.hpp"
#include "platform/documents.hpp"

namespace state {
namespace {

using namespace std::chrono_literals;
using common::Json, common::Result;
using OperationId = std::optional<std::string>;

Result<> edit(const std::filesystem::path& workspace, const std::function<void(Json::Object&)>& change) {
    constexpr platform::DocumentForm form{.layout = platform::DocumentForm::Layout::pretty, .line_feed = true};
    return platform::edit_document(workspace / "state/auth/managed-credentials.json", form,
                                   [&](Json::Object& document) {
                                       if (!document.find("version")) document.set("version", 1);
                                       change(document);
                                   });
}

uint64_t revision(const Json::Object& document, std::string_view name) {
    const Json* const value = document.find(name);
    return value ? value->as_unsigned().value_or(0) : 0;
}

void count_session(Json::Object& document) {
    document.set("sessionRevision", revision(document, "sessionRevision") + 1);
}

OperationId queue_logout_revocation(Json::Object& document, const common::Clock& clock) {
    count_session(document);
    document.set("quarantined", true);
    const Json* const capabilities = document.find("capabilities");
    const Json voice = capabilities ? (*capabilities)["gemini-voice"] : Json();
    if (voice["key"].text_or("").empty()) return std::nullopt;
    const std::string* const generation = voice["generation"].as_text();
    const OutboxRecord record{
        .logical_op_id = new_operation_id(),
        .kind = "credential-revocation",
        .reason_code = "logout-quarantine",
        .generation = generation ? std::optional(*generation) : std::nullopt,
        .commit_revision = revision(document, "credentialCommitRevision"),
        .deadline_at_ms = clock.unix_ms() + std::chrono::milliseconds(10min).count(),
        .created_at_ms = clock.unix_ms(),
    };
    push_outbox_op(document, record);
    return record.logical_op_id;
}

}  // namespace

std::string new_operation_id() { return common::replace_all(common::new_uuid_v4(), "cg1-", "op1-"); }

void push_outbox_op(Json::Object& document, const OutboxRecord& record) {
    if (!document.find("outbox")) document.set("outbox", Json::Array());
    Json::Array* const outbox = document.find("outbox")->as_array();
    if (!outbox) return;
    const auto waits_for_activation = [](const std::string& kind, const std::string& state) {
        return kind == "credential-activation" && state == "pending";
    };
    const bool is_activation = waits_for_activation(record.kind, record.state);
    std::erase_if(*outbox, [&](const Json& older) {
        return older["logicalOpId"] == record.logical_op_id ||
               (is_activation && waits_for_activation(older["kind"].text_or(""), older["state"].text_or("")));
    });
    outbox->push_back(common::sorted(common::encode(record)));
    constexpr size_t most = 10;
    if (outbox->size() > most) outbox->erase(outbox->begin(), outbox->end() - most);
}

Result<OperationId> quarantine_on_logout(const std::filesystem::path& workspace, const common::Clock& clock) {
    OperationId queued;
    CHECK(edit(workspace, [&](Json::Object& document) { queued = queue_logout_revocation(document, clock); }));
    return queued;
}

Result<OperationId> quarantine_managed_credentials(const std::filesystem::path& workspace, const common::Clock& clock) {
    OperationId queued;
    CHECK(edit(workspace, [&](Json::Object& document) {
        const Json* const quarantined = document.find("quarantined");
        if (quarantined && quarantined->as_bool().value_or(false))
            count_session(document);
        else
            queued = queue_logout_revocation(document, clock);
    }));
    return queued;
}

}  // namespace state
