#include "health/preflight.hpp"

#include <algorithm>

#include "common/bug.hpp"
#include "common/log.hpp"
#include "health/engine_checks.hpp"
#include "health/launch_checks.hpp"
#include "health/network_checks.hpp"

namespace health {
namespace {

using common::Json;

constexpr std::chrono::milliseconds limit(8000);

const std::vector<std::string>& checks_of(Stage stage) {
    static const std::vector<std::string> lists[] = {
        {"bundle", "macos", "reachability", "stray-kestrel", "clock", "browser-launch", "install-location",
         "url-handler"},
        {"disk", "ports", "stray-kestrel", "download-host", "bundle", "macos", "cloud-session"},
        {"relay", "ports", "stray-kestrel", "cloud-session"},
    };
    return lists[static_cast<size_t>(stage)];
}

Finding unfinished(const char* outcome) {
    return {Verdict::warn, {{"outcome", outcome}, {"timeout_ms", limit.count()}}};
}

void log(Stage stage, const std::string& id, const Finding& finding, bool is_known) {
    std::string line = "preflight: stage=" + std::string(name_of(stage)) + " id=" + id +
                       " verdict=" + std::string(name_of(finding.verdict));
    const Json* outcome = finding.facts.find("outcome");
    if (outcome && outcome->as_text()) line += " outcome=" + *outcome->as_text();
    common::log(line + (is_known ? "" : " warning: unknown check id"));
}

}  // namespace

std::shared_ptr<Preflight::Look> Preflight::start(const Check& check, const Asked& asked) {
    if (!under_way_.insert(check.id).second) return nullptr;
    const auto look = std::make_shared<Look>();
    const auto work = [this, look, &check, asked](std::stop_token stop) {
        std::optional<Finding> finding;
        common::guarded([&] { finding = check.look(asked, std::move(stop)); });
        std::scoped_lock lock(mutex_);
        look->finding = std::move(finding);
        look->has_ended = true;
        under_way_.erase(check.id);
        changed_.notify_all();
    };
    if (!tasks_.run("preflight-" + check.id, work)) {
        under_way_.erase(check.id);
        *look = {.has_ended = true, .finding = unfinished("spawn-failed")};
    }
    return look;
}

Json Preflight::run(const std::vector<std::string>& ids, const Asked& asked, std::stop_token stop) {
    struct Entry {
        bool is_known = true;
        std::shared_ptr<Look> look = {};
    };
    const common::TimeLimit time(clock_, limit, std::move(stop));
    std::unique_lock lock(mutex_);
    std::vector<Entry> entries;
    for (const std::string& id : ids) {
        const auto check = std::ranges::find(checks_, id, &Check::id);
        entries.push_back(check == checks_.end() ? Entry{.is_known = false} : Entry{.look = start(*check, asked)});
    }
    changed_.wait(lock, time.token(), [&] {
        return std::ranges::all_of(entries, [](const Entry& entry) { return !entry.look || entry.look->has_ended; });
    });

    Json::Array records;
    for (size_t i = 0; i < ids.size(); ++i) {
        const auto& [is_known, look] = entries[i];
        Finding finding = !is_known         ? Finding{.facts = {{"skipped", "unknown-id"}}}
                          : !look           ? unfinished("still-running")
                          : look->finding   ? *look->finding
                          : look->has_ended ? unfinished("panic")
                                            : unfinished("timeout");
        log(asked.stage, ids[i], finding, is_known);
        Json::Object record(Json::Object::Order::declared);
        record.append("id", ids[i]);
        record.append("verdict", name_of(finding.verdict));
        record.append("facts", std::move(finding.facts));
        records.push_back(std::move(record));
    }
    return records;
}

Json Preflight::run_stage(Stage stage, std::stop_token stop) {
    return run(checks_of(stage), {.stage = stage}, std::move(stop));
}

void Preflight::add_commands(commands::Table& table, std::function<void()> on_launch) {
    table.add(
        "onboarding_preflight", {"stage", "checks", "account"},
        [this, on_launch = std::move(on_launch)](Stage stage, const std::vector<std::string>& checks,
                                                 const std::optional<std::string>& account, std::stop_token stop) {
            if (stage == Stage::launch) on_launch();
            return run(checks, {stage, account}, std::move(stop));
        });
}

std::vector<Check> all_checks(engine::Engine& engine, cloud::Session& session) {
    std::vector<Check> checks;
    for (auto& some : {launch_checks(engine), engine_checks(engine), network_checks(engine, session)})
        checks.insert(checks.end(), some.begin(), some.end());
    return checks;
}

}  // namespace health
