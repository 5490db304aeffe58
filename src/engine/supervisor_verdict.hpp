#pragma once
// Whether the engine's supervisor can be asked to do something with the voice agent just now: only if it is alive,
// belongs to this run of the program, and the core isn't one that the user runs himself. Any thread may call.

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "engine/supervisor_status.hpp"

namespace engine {

struct SupervisorVerdict {
    enum class Kind { usable, unavailable, external_core } kind = Kind::usable;
    std::string detail = {};  // why not, for people
};

enum class ExternalCore { none, core_path, shared_socket };  // by what one is known that isn't the program's
ExternalCore find_external_core(Engine& engine);             // asks tmux when there is a shared socket

SupervisorVerdict judge_supervisor_status(const std::optional<SupervisorStatusDoc>& document, ExternalCore core,
                                          std::string_view app_session_id, int64_t now_ms);
SupervisorVerdict check_voice_supervisor(Engine& engine, const std::filesystem::path& workspace);

}  // namespace engine
