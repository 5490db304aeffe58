#pragma once
// The coding CLI that the engine's core runs.

#include <string_view>

namespace state {

enum class CoreRuntime { claude, codex };

constexpr std::string_view name_of(CoreRuntime runtime) { return runtime == CoreRuntime::codex ? "codex" : "claude"; }

}  // namespace state
