#pragma once
// One thing to look at before the agent can run, and what comes of it.

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "common/record.hpp"

namespace health {

enum class Stage { launch, core, connect };  // what is about to happen, and so has to be in order
std::string_view name_of(Stage stage);

enum class Verdict { pass, warn, block };  // block: what is about to happen would fail
std::string_view name_of(Verdict verdict);

struct Finding {
    Verdict verdict = Verdict::pass;
    common::Json::Object facts = common::Json::Object();
};

// As long as the agent is not about to start, there is time to mend it.
inline Verdict problem_at(Stage stage) { return stage == Stage::launch ? Verdict::warn : Verdict::block; }

struct Asked {
    Stage stage = Stage::launch;
    std::optional<std::string> account = {};  // who should be signed in to the cloud, if that matters
};

struct Check {
    std::string id;
    std::function<Finding(const Asked& asked, std::stop_token stop)> look;
};

}  // namespace health

template <>
struct common::Codec<health::Stage> {
    static Result<health::Stage> decode(const Json& json);
};
