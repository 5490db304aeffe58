#include "voice/capture/agent_task.hpp"

#include <fcntl.h>
#include <fmt/format.h>

#include "common/log.hpp"
#include "common/print.hpp"
#include "engine/engine.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"
#include "state/task_files.hpp"

namespace voice {

using std::filesystem::path;

bool write_agent_task(engine::Engine& engine, const std::string& source, const std::string& payload) {
    const auto log = [](const std::string& line) { common::log("hotkeys: " + line); };
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) {
        log("could not resolve workspace; dropping " + source + " task");
        return false;
    }
    std::error_code error;
    std::filesystem::create_directories(*workspace / "tasks", error);
    if (error) {
        log("create tasks/ failed: " + platform::system_error_text(error.value()));
        return false;
    }
    const auto id = state::write_task(*workspace, engine.host.clock,
                                      {.id = "task-",
                                       .lines = {{"source", source},
                                                 {"interaction_type", "system_event"},
                                                 {"task", "User dropped context via hotkey. Process this: "}},
                                       .dropped = payload});
    log(id ? "wrote " + (*workspace / "tasks" / (*id + ".txt")).native() + " (" + source + ")"
           : "write task file failed: " + id.error().text);
    return static_cast<bool>(id);
}

bool write_file_task(engine::Engine& engine, const std::string& source, const path& file) {
    return write_agent_task(engine, source, "[File attached: " + file.native() + "]");
}

common::Result<path> write_capture(const engine::Engine& engine, std::string_view kind, int64_t unix_ms,
                                   std::string_view ending, std::string_view bytes) {
    for (;; ++unix_ms) {
        const path file = engine.host.folders.temporary_dir() / fmt::format("wyf-{}-{}.{}", kind, unix_ms, ending);
        const platform::Descriptor target(::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (!target && errno == EEXIST) continue;
        if (target && common::write_fully(target.get(), bytes)) return file;
        const int error = errno;
        if (target) ::unlink(file.c_str());
        return platform::system_failure("write " + file.native(), error);
    }
}

}  // namespace voice
