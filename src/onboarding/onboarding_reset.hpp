#pragma once
// Starting over with one chat server. A page first asks what goes then and how large that is, and has the chosen items
// done in their order. The first that fails is the last, and so is the one during which the program quits; all can be
// done again. Any thread may call; one reset at a time, which takes seconds.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "accounts/account_store.hpp"
#include "commands/table.hpp"
#include "engine/agent_control.hpp"

namespace onboarding {

struct PreflightFileEntry {
    std::string path;
    uint64_t bytes = 0;  // of a folder, with all that is in it

    static constexpr auto members() {
        return common::members("PreflightFileEntry", common::member("path", &PreflightFileEntry::path),
                               common::member("bytes", &PreflightFileEntry::bytes));
    }
};

struct ResetPlanItem {
    std::string id;
    std::string label;
    std::string detail;
    bool required = false;
    bool checked = false;  // until the person decides
    std::vector<PreflightFileEntry> files;

    static constexpr auto members() {
        using common::member;
        return common::members("ResetPlanItem", member("id", &ResetPlanItem::id),
                               member("label", &ResetPlanItem::label), member("detail", &ResetPlanItem::detail),
                               member("required", &ResetPlanItem::required), member("checked", &ResetPlanItem::checked),
                               member("files", &ResetPlanItem::files));
    }
};

struct ResetItemResult {
    std::string id;
    std::string outcome;  // "done", "not-found", "failed" or "not-run"
    std::string detail;   // may be empty

    static constexpr auto members() {
        return common::members("ResetItemResult", common::member("id", &ResetItemResult::id),
                               common::member("outcome", &ResetItemResult::outcome),
                               common::member("detail", &ResetItemResult::detail));
    }
};

class OnboardingReset {
public:
    OnboardingReset(engine::Engine& engine, engine::AgentControl& control, accounts::AccountStore& accounts);
    void add_commands(commands::Table& table);

    common::Result<std::vector<ResetPlanItem>> plan(const std::optional<std::string>& homeserver);
    // `owner` is the user in the chat: nothing is done when somebody else's connection is meant.
    common::Result<std::vector<ResetItemResult>> apply(const std::optional<std::string>& homeserver,
                                                       const std::vector<std::string>& items,
                                                       const std::optional<std::string>& owner, std::stop_token stop);

private:
    engine::Engine& engine_;
    engine::AgentControl& control_;
    accounts::AccountStore& accounts_;
    common::FairMutex turn_;
};

}  // namespace onboarding
