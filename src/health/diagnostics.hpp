#pragma once
// The diagnostics report: what a helper must know about this installation, in one JSON object that names nobody and
// opens no door. Its facts come from sources that look side by side. Whatever hangs on this computer, the answer is
// there after ten seconds, and says what is missing. Any thread may call.

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "commands/table.hpp"
#include "common/clock.hpp"
#include "common/record.hpp"
#include "common/tasks.hpp"
#include "health/check.hpp"
#include "logging/redaction.hpp"

namespace engine {
struct Engine;
}

namespace health {

// One group of facts. It answers null when it finds none, and stops looking when the token asks for it.
struct Source {
    std::string name;
    std::function<common::Json(std::stop_token)> look;
    std::string subject = {};  // what the facts are about, where reports ask about different things
};

struct Findings {
    common::Json::Object facts;     // by the names of their sources
    std::vector<std::string> late;  // the sources without an answer
};

// Who asks a source that still looks for somebody else shares its answer. So one that hangs holds one thread, however
// often it is asked. A late one may still answer when nobody listens any more.
class Inquiry : public std::enable_shared_from_this<Inquiry> {
public:
    Findings ask(common::Tasks& tasks, common::Clock& clock, const std::vector<Source>& sources, common::Duration limit,
                 std::stop_token stop);

private:
    struct Look {
        bool has_ended = false;
        std::optional<common::Json> fact = {};
    };
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::map<std::pair<std::string, std::string>, std::shared_ptr<Look>> under_way_;  // by name and subject
};

struct Diagnostics {
    common::Json report(const std::string& journey_id, Stage stage, std::stop_token stop) const;
    void add_commands(commands::Table& table) const;

    engine::Engine& engine;
    const logging::Redaction& redaction;
    std::string version;  // of the program
    // Known since the start: a home folder that hangs by now must not keep the answer back.
    std::vector<std::string> home_variants;
    // What only others can tell; null as long as nobody does.
    std::function<common::Json(std::stop_token)> permissions = [](auto) { return common::Json(); };
    std::function<common::Json(Stage, std::stop_token)> preflight = [](auto, auto) { return common::Json(); };
    std::shared_ptr<Inquiry> inquiry = std::make_shared<Inquiry>();
};

}  // namespace health
