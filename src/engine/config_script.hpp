#pragma once
// Questions to an engine checkout's configuration script, "scripts/kestrel-config.sh". Equal questions asked at once
// start one process; within a Memo each is asked once. Any thread may call; a call waits for the script, at most 30 s.

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/json.hpp"
#include "common/result.hpp"
#include "engine/bash.hpp"
#include "engine/layout.hpp"
#include "platform/host.hpp"

namespace engine {

bool is_engine_checkout(const std::filesystem::path& folder);  // it has the script

class ConfigScript {
public:
    ConfigScript(platform::Host& host, const Layout& layout, Bash& bash);
    ~ConfigScript();

    // While one exists, this thread asks every question once. An inner one shares the outer one's answers.
    class Memo {
    public:
        explicit Memo(ConfigScript& script);
        ~Memo();
        Memo(const Memo&) = delete;

    private:
        ConfigScript* script_;  // none for an inner one
    };

    using Pairs = std::vector<std::pair<std::string, std::string>>;
    common::Result<platform::Output> run_config_script(const std::filesystem::path& checkout,
                                                       std::vector<std::string> question, Pairs environment = {});
    // The answer without blanks around it; none when the script fails or says nothing.
    std::optional<std::string> config_script_value(const std::filesystem::path& checkout,
                                                   std::vector<std::string> question);
    // The configuration of a checkout as a document ("runtime"), kept for half a minute; null when there is none.
    common::Json config_script_json_cached(const std::filesystem::path& checkout);

    void clear_cache();              // what was answered before counts no more
    uint64_t generation() const;     // counts those calls
    uint64_t failures_here() const;  // counts this thread's failed questions

    void request_stop();  // ends the scripts that run; later questions fail

private:
    struct State;
    // The answer may follow from the engine's settings alone, or also from how things are just now.
    enum class From { settings, present };
    common::Result<platform::Output> ask(const std::filesystem::path& checkout, std::vector<std::string> question,
                                         Pairs environment, From from);

    std::unique_ptr<State> state_;
};

// A value that follows from the script's answers, kept for a while, but not beyond clear_cache(). One that was derived
// while a question failed, or before clear_cache(), is used once and not kept.
template <class Value>
class DerivedValue {
public:
    DerivedValue(const ConfigScript& script, const common::Clock& clock, common::Duration age)
        : script_(script), clock_(clock), age_(age) {}

    std::optional<Value> get(const std::function<std::optional<Value>()>& derive) {
        const uint64_t generation = script_.generation(), failures = script_.failures_here();
        {
            std::scoped_lock lock(mutex_);
            if (kept_ && kept_->generation == generation && clock_.now() - kept_->since < age_) return kept_->value;
        }
        std::optional<Value> value = derive();
        if (value && script_.failures_here() == failures) {
            std::scoped_lock lock(mutex_);
            kept_ = Kept{*value, generation, clock_.now()};
        }
        return value;
    }

private:
    struct Kept {
        Value value;
        uint64_t generation;
        common::Instant since;
    };

    const ConfigScript& script_;
    const common::Clock& clock_;
    const common::Duration age_;
    std::mutex mutex_;
    std::optional<Kept> kept_;
};

}  // namespace engine
