#include "health/diagnostics.hpp"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>

#include "common/bug.hpp"
#include "common/print.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "health/feedback_preferences.hpp"
#include "health/sources.hpp"
#include "logging/host_log.hpp"
#include "logging/log_slice.hpp"

namespace health {
namespace {

using namespace std::chrono_literals;
using common::Json;

constexpr std::string_view stage_names[] = {"launch", "core", "connect"};
constexpr const char* log_name = "log_slice";

// Whether the log may be shown is asked beside all else, as it may take long to find out.
Source log_source(const Diagnostics& diagnostics, std::string journey_id,
                  std::shared_ptr<std::atomic<bool>> is_allowed) {
    return {log_name,
            [&engine = diagnostics.engine, &redaction = diagnostics.redaction, journey_id = std::move(journey_id),
             is_allowed = std::move(is_allowed)](auto) -> Json {
                if (!read_feedback_preferences(engine.workspace.resolve_workspace_cached()).send_logs) return {};
                *is_allowed = true;
                const platform::Folders& folders = engine.host.folders;
                logging::LogSlice slice =
                    logging::read_log_slice(redaction, logging::log_folder(folders), journey_id, folders.home_dir());
                return Json::Object{{"kind", std::move(slice.kind)}, {"text", std::move(slice.text)}};
            }};
}

using Redact = std::function<std::string(const std::string&)>;

void redact_texts(Json& value, const Redact& redact) {
    if (const std::string* text = value.as_text()) value = redact(*text);
    if (Json::Array* items = value.as_array())
        for (Json& item : *items) redact_texts(item, redact);
    if (const Json::Object* members = value.as_object()) {
        Json::Object redacted(members->order());
        for (Json::Member member : members->members()) {
            redact_texts(member.value, redact);
            redacted.append(std::move(member.name), std::move(member.value));
        }
        value = std::move(redacted);
    }
}

}  // namespace

Findings ask_sources(common::Tasks& tasks, common::Clock& clock, const std::vector<Source>& sources,
                     common::Duration limit, std::stop_token stop) {
    // A late source may still answer when nobody listens any more.
    struct Answers {
        std::mutex mutex;
        std::condition_variable_any changed;
        std::map<std::string, Json> facts;
        size_t awaited = 0;
    };
    const auto answers = std::make_shared<Answers>();
    const common::TimeLimit time(clock, limit, std::move(stop));
    std::unique_lock lock(answers->mutex);
    for (const Source& source : sources) {
        answers->awaited += tasks.run("diag-" + source.name, [answers, source, stop = time.token()](auto) {
            std::optional<Json> fact;
            common::guarded([&] { fact = source.look(stop); });
            std::scoped_lock lock(answers->mutex);
            // Who was told to stop may know only half.
            if (fact && !stop.stop_requested()) answers->facts.emplace(source.name, *std::move(fact));
            --answers->awaited;
            answers->changed.notify_all();
        });
    }
    answers->changed.wait(lock, time.token(), [&] { return answers->awaited == 0; });

    Findings findings;
    for (const Source& source : sources) {
        const auto found = answers->facts.find(source.name);
        if (found == answers->facts.end())
            findings.late.push_back(source.name);
        else
            findings.facts.append(source.name, std::move(found->second));
    }
    return findings;
}

Json Diagnostics::report(std::string journey_id, Stage stage, std::stop_token stop) const {
    const auto may_show_log = std::make_shared<std::atomic<bool>>(false);
    std::vector<Source> sources = diagnostic_sources(*this, stage);
    sources.push_back(log_source(*this, std::move(journey_id), may_show_log));
    auto [facts, late] = ask_sources(engine.tasks, engine.host.clock, sources, 10s, stop);
    const bool log_is_allowed = *may_show_log;

    const Json* found = facts.find(log_name);
    const Json log = found ? *found : Json();
    facts.remove(log_name);
    if (!log_is_allowed) std::erase(late, log_name);
    if (!late.empty() && !stop.stop_requested())
        common::print_error("diagnostics: report partial, timed out: " + common::join(late, ","));

    Json report = std::move(facts);
    redact_texts(report,
                 [&](const std::string& text) { return redaction.redact_diagnostics_text(text, home_variants); });

    Json::Object& members = *report.as_object();
    members.set("stage", stage_names[static_cast<size_t>(stage)]);
    members.set("partial", !late.empty());
    members.set("timed_out", common::encode(late));
    if (!log_is_allowed) {
        members.set("log_slice_omitted", "send_logs_off");
    } else if (!log.is_null()) {
        members.set(log_name, log["text"]);  // redacted already
        members.set("log_slice_kind", log["kind"]);
    }
    return common::sorted(std::move(report));
}

void add_diagnostics_commands(commands::Table& table, const Diagnostics& diagnostics) {
    table.add("diagnostics_report", {"journeyId", "stage"},
              [&diagnostics](const std::string& journey_id, Stage stage, std::stop_token stop) {
                  return diagnostics.report(journey_id, stage, std::move(stop));
              });
}

}  // namespace health

common::Result<health::Stage> common::Codec<health::Stage>::decode(const Json& json) {
    const std::string* name = json.as_text();
    if (!name) return wrong_type(json, "a string");
    const auto found = std::ranges::find(health::stage_names, *name);
    if (found == std::end(health::stage_names)) return wrong_value(json, "launch, core or connect");
    return static_cast<health::Stage>(found - health::stage_names);
}
