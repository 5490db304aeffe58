#include "health/diagnostics.hpp"

#include <algorithm>

#include "common/bug.hpp"
#include "common/log.hpp"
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

constexpr const char* log_name = "log_slice";
constexpr const char* permission_name = "send_logs";

bool may_show_log(engine::Engine& engine) {
    return read_feedback_preferences(engine.workspace.resolve_workspace_cached()).send_logs;
}

Source log_source(const Diagnostics& diagnostics, const std::string& journey_id) {
    return {log_name,
            [&engine = diagnostics.engine, &redaction = diagnostics.redaction, journey_id](auto) -> Json {
                if (!may_show_log(engine)) return {};
                const platform::Folders& folders = engine.host.folders;
                logging::LogSlice slice =
                    logging::read_log_slice(redaction, logging::log_folder(folders), journey_id, folders.home_dir());
                return Json::Object{{"kind", std::move(slice.kind)}, {"text", std::move(slice.text)}};
            },
            journey_id};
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

Findings Inquiry::ask(common::Tasks& tasks, common::Clock& clock, const std::vector<Source>& sources,
                      common::Duration limit, std::stop_token stop) {
    const common::TimeLimit time(clock, limit, std::move(stop));
    std::unique_lock lock(mutex_);
    std::vector<std::shared_ptr<const Look>> looks;
    for (const Source& source : sources) {
        std::shared_ptr<Look>& look = under_way_[{source.name, source.subject}];
        if (!look) {
            look = std::make_shared<Look>();
            const auto work = [self = shared_from_this(), look, source, &clock, limit](std::stop_token stop) {
                const common::TimeLimit time(clock, limit, std::move(stop));
                std::optional<Json> fact;
                common::guarded([&] { fact = source.look(time.token()); });
                std::scoped_lock lock(self->mutex_);
                // Who was told to stop may know only half.
                if (!time.token().stop_requested()) look->fact = std::move(fact);
                look->has_ended = true;
                self->under_way_.erase({source.name, source.subject});
                self->changed_.notify_all();
            };
            look->has_ended = !tasks.run("diag-" + source.name, work);
        }
        looks.push_back(look);
    }
    changed_.wait(lock, time.token(), [&] { return std::ranges::all_of(looks, &Look::has_ended); });

    Findings findings;
    for (size_t i = 0; i < sources.size(); ++i) {
        if (looks[i]->fact)
            findings.facts.append(sources[i].name, *looks[i]->fact);
        else
            findings.late.push_back(sources[i].name);
    }
    return findings;
}

Json Diagnostics::report(const std::string& journey_id, Stage stage, std::stop_token stop) const {
    std::vector<Source> sources = diagnostic_sources(*this, stage);
    // Asked beside all else, as it may take long to find out.
    sources.push_back({permission_name, [&engine = engine](auto) -> Json { return may_show_log(engine); }});
    sources.push_back(log_source(*this, journey_id));
    auto [facts, late] = inquiry->ask(engine.tasks, engine.host.clock, sources, 10s, stop);

    const Json* permission = facts.find(permission_name);
    const bool log_is_allowed = permission && *permission == Json(true);
    const Json* found = facts.find(log_name);
    const Json log = found ? *found : Json();
    facts.remove(permission_name);
    facts.remove(log_name);
    std::erase(late, permission_name);
    if (!log_is_allowed) std::erase(late, log_name);
    if (!late.empty() && !stop.stop_requested())
        common::log("diagnostics: report partial, timed out: " + common::join(late, ","));

    Json report = std::move(facts);
    redact_texts(report,
                 [&](const std::string& text) { return redaction.redact_diagnostics_text(text, home_variants); });

    Json::Object& members = *report.as_object();
    members.set("stage", name_of(stage));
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

void Diagnostics::add_commands(commands::Table& table) const {
    table.add("diagnostics_report", {"journeyId", "stage"}, this, &Diagnostics::report);
}

}  // namespace health
