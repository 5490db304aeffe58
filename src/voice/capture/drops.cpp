#include "voice/capture/drops.hpp"

#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/ax_read_helper.hpp"
#include "engine/engine.hpp"
#include "platform/screen.hpp"
#include "voice/capture/agent_task.hpp"

namespace voice {
namespace {

using namespace std::chrono_literals;

void log_context(const std::string& line) { common::log("drop_context: " + line); }
void log_screenshot(const std::string& line) { common::log("drop_screenshot: " + line); }

common::Result<std::filesystem::path> save_picture(const engine::Engine& engine, std::string_view kind, int64_t unix_ms,
                                                   const platform::Picture& picture) {
    TRY(const std::string png, platform::encode_png(picture));
    return write_capture(engine, kind, unix_ms, "png", png);
}

// Only of what is lost: what has arrived shows in the conversation.
void tell_if_lost(engine::Engine& engine, bool has_arrived) {
    if (has_arrived) return;
    const auto told = engine.host.desktop.notify("Tessel", "Your agent did not get this. Try again.");
    if (!told) common::log("hotkeys: notification failed: " + told.error().text);
}

}  // namespace

void Drops::drop_context() {
    engine_.tasks.run("drop-context", [this](std::stop_token stop) { drop_context_capture(std::move(stop)); });
}

void Drops::drop_screenshot() {
    engine_.tasks.run("drop-screenshot", [this](std::stop_token) { take_drop_screenshot(); });
}

void Drops::drop_context_capture(std::stop_token stop) {
    const std::filesystem::path reader = engine::ensure_ax_read_helper(engine_.layout);
    std::error_code ignored;
    if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(reader, ignored)))
        return log_context("ax-read not found or not executable at " + reader.native() + " — skipping");
    const auto answer = engine_.host.children.run({.program = reader}, stop);
    if (!answer) return log_context("ax-read " + answer.error().text);
    if (!answer->exit.success()) return log_context("ax-read exited " + answer->exit.text());
    const std::string text = common::to_utf8(answer->out);
    if (common::trim(text).empty()) {
        log_context("ax-read produced no output — falling back to region capture");
        return capture_region(std::move(stop));
    }
    const std::string selected = common::parse_json(text).value_or({})["selected"].text_or("");
    if (common::trim(selected).empty()) {
        log_context("ax-read captured no selection — falling back to region capture");
        return capture_region(std::move(stop));
    }
    tell_if_lost(engine_, write_agent_task(engine_, "context-drop", selected));
}

void Drops::capture_region(std::stop_token stop) {
    const std::unique_lock turn(framing_, std::try_to_lock);
    if (!turn) return log_context("a frame is being drawn already — ignoring");
    const int64_t begin = engine_.host.clock.unix_ms();
    const common::TimeLimit limit(engine_.host.clock, 60s, std::move(stop));
    const auto picture = platform::let_person_frame(engine_.host.environment, limit.token());
    if (!picture) return log_context("region capture failed: " + picture.error().text);
    if (!*picture) return log_context("region capture cancelled");
    const auto file = save_picture(engine_, "region", begin, **picture);
    if (!file) log_context("region capture failed: " + file.error().text);
    tell_if_lost(engine_, file && write_file_task(engine_, "context-drop", *file));
}

void Drops::take_drop_screenshot() {
    const int64_t begin = engine_.host.clock.unix_ms();
    const auto picture = platform::take_picture_of_monitor(engine_.host.environment);
    if (!picture) return log_screenshot("screencapture failed: " + picture.error().text);
    const auto file = save_picture(engine_, "shot", begin, *picture);
    if (!file) log_screenshot("no file written: " + file.error().text);
    tell_if_lost(engine_, file && write_file_task(engine_, "screenshot", *file));
}

}  // namespace voice
