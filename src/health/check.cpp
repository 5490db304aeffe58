#include "health/check.hpp"

#include <algorithm>

namespace health {
namespace {

constexpr std::string_view stage_names[] = {"launch", "core", "connect"};
constexpr std::string_view verdict_names[] = {"pass", "warn", "block"};

}  // namespace

std::string_view name_of(Stage stage) { return stage_names[static_cast<size_t>(stage)]; }
std::string_view name_of(Verdict verdict) { return verdict_names[static_cast<size_t>(verdict)]; }

}  // namespace health

common::Result<health::Stage> common::Codec<health::Stage>::decode(const Json& json) {
    const std::string* name = json.as_text();
    if (!name) return wrong_type(json, "a string");
    const auto found = std::ranges::find(health::stage_names, *name);
    if (found == std::end(health::stage_names)) return wrong_value(json, "launch, core or connect");
    return static_cast<health::Stage>(found - health::stage_names);
}
