#include "supervision/script_runner.hpp"

#include <array>

#include "common/print.hpp"
#include "common/text.hpp"

namespace supervision {
namespace {

// Cuts both outputs of a script into lines.
class Lines {
public:
    explicit Lines(ScriptRunner::OnLine on_line) : on_line_(std::move(on_line)) {}

    void receive(platform::Stream stream, std::string_view text) {
        std::scoped_lock lock(mutex_);
        if (!on_line_) return;
        std::string& rest = rests_[static_cast<size_t>(stream)];
        rest += text;
        size_t start = 0;
        for (size_t end; (end = rest.find('\n', start)) != std::string::npos; start = end + 1)
            hand_on(stream, std::string_view(rest).substr(start, end - start));
        rest.erase(0, start);
    }

    // The last line may lack its end.
    void finish() {
        std::scoped_lock lock(mutex_);
        for (const platform::Stream stream : {platform::Stream::output, platform::Stream::error})
            if (const std::string& rest = rests_[static_cast<size_t>(stream)]; !rest.empty()) hand_on(stream, rest);
        on_line_ = nullptr;
    }

private:
    void hand_on(platform::Stream stream, std::string_view bytes) const {
        const std::string line = common::to_utf8(bytes);
        on_line_(stream, common::trim_end(line));
    }

    std::mutex mutex_;
    ScriptRunner::OnLine on_line_;
    std::array<std::string, 2> rests_;
};

}  // namespace

ScriptRun ScriptRunner::run(const platform::Command& command, common::Duration limit, OnLine on_line,
                            std::stop_token stop, LaunchLock::Guard* guard, const std::string& label) {
    const auto lines = std::make_shared<Lines>(std::move(on_line));
    const common::TimeLimit time_limit(host_.clock, limit, std::move(stop));
    auto started = host_.children.start(
        command, [lines](platform::Stream stream, std::string_view text) { lines->receive(stream, text); });
    if (!started) return {.end = ScriptRun::End::not_started, .error = started.error().text};

    const std::shared_ptr<platform::Child> child = *std::move(started);
    const auto exit = child->wait(time_limit.token());
    lines->finish();
    if (exit) return {.exit_code = exit->code};

    if (guard) {
        const auto file = std::make_shared<platform::Descriptor>(std::move(guard->file));
        tasks_.run("late-script", [child, file, label](std::stop_token program_ends) {
            if (!child->wait(program_ends)) return;
            *file = platform::Descriptor();
            common::print_error(label + ": the timed-out run has exited; launch lock released");
        });
    }
    return {.end = time_limit.passed() ? ScriptRun::End::out_of_time : ScriptRun::End::stopped};
}

std::string exit_code_text(std::optional<int> exit_code) {
    return exit_code ? "Some(" + std::to_string(*exit_code) + ")" : "None";
}

}  // namespace supervision
