#include "voice/capture/pointer_supervision.hpp"

#include <fmt/format.h>

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "voice/capture/helper.hpp"

namespace voice {
namespace {

using namespace std::chrono_literals;

void log(const std::string& line) { common::log("pointer-overlay: " + line); }

}  // namespace

void PointerSupervision::start() {
    const platform::Environment& environment = engine_.host.environment;
    if (environment.get_or("DISPLAY", "").empty() || !environment.get_or("WAYLAND_DISPLAY", "").empty())
        return std::call_once(told_, [] { log("this is no X11 desktop — point_at will not render"); });
    if (is_live_.exchange(true)) return log("spawn skipped — a supervision thread is already live");
    engine_.tasks.run("pointer-overlay", [this](std::stop_token stop) { supervise(std::move(stop)); });
}

void PointerSupervision::supervise(std::stop_token stop) {
    common::Clock& clock = engine_.host.clock;
    const auto file = engine_.layout.workspace_dir() / "state/pointer-cmd.json";
    std::chrono::seconds pause = 1s;
    do {
        const common::Instant begin = clock.now();
        const auto overlay = start_helper(engine_.host, "--pointer-overlay", file, {{"KESTREL_POINTER_CMD", file}});
        if (!overlay) {
            log(fmt::format("spawn failed: {} — retrying in {}s", overlay.error().text, pause.count()));
        } else {
            const auto exit = (*overlay)->wait(stop);
            if (!exit) return (*overlay)->end_child();
            const auto lived = std::chrono::floor<std::chrono::seconds>(clock.now() - begin);
            if (lived >= 1min) pause = 1s;
            log(fmt::format("exited (Ok({})) after {}s — restarting in {}s", exit->text(), lived.count(),
                            pause.count()));
        }
    } while (clock.sleep(std::exchange(pause, std::min(2 * pause, 30s)), stop));
}

}  // namespace voice
