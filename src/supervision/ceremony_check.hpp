#pragma once
// A core that runs Claude Code begins each session with the engine's ceremony, its command /startup, which also starts
// the watcher of its tasks. Where that has not happened, or the watcher has died, the check types what helps into the
// core's terminal, twice at most, and then tells the user. An engine without a ceremony is left alone. One thread at a
// time may call.

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "common/watch.hpp"
#include "shell/shell.hpp"
#include "terminal/core_input.hpp"

namespace supervision {

class CeremonyCheck {
public:
    // `show` must not wait for the user.
    CeremonyCheck(engine::Engine& engine, terminal::CoreInput& input, std::function<void(const shell::Dialog&)> show);

    void start() { watch_.start(); }   // from now on it looks every 15 seconds
    void check(std::stop_token stop);  // one such look

private:
    using Time = std::optional<common::Instant>;
    // False when the line could not be typed. The log gives the reason.
    using Type = std::function<bool(std::string_view line, const std::string& reason)>;

    struct Ceremony {
        std::optional<double> session_start;   // seconds since 1970, as the next
        std::optional<double> stamp;           // when it was last done
        std::optional<bool> is_watcher_alive;  // none where nobody knows its process

        bool is_watcher_dead() const { return is_watcher_alive == false; }
        bool is_missing() const { return session_start && stamp && *session_start > *stamp + 2; }
    };
    struct Course {
        std::optional<double> session_start = {};
        std::optional<double> stamp = {};
        int startups = 0;
        Time startup_at = {};
        Time paused_since = {};
        struct Watcher {
            Time dead_since = {};
            int nudges = 0;
            Time nudged_at = {};
            bool user_knows = false;
        } watcher = {};
    };

    Ceremony read_ceremony(const std::filesystem::path& workspace);
    bool is_young(const Ceremony& ceremony, const std::string& socket, const std::string& pane);
    bool type_line(const std::string& socket, const std::string& pane, const std::string& text, std::stop_token stop);
    void help_ceremony(const std::filesystem::path& workspace, const Ceremony& ceremony,
                       const std::optional<std::string>& refusal, const Type& type);
    void tell_of_refusal(const std::filesystem::path& workspace, const std::string& refusal);
    void help_watcher(const std::filesystem::path& workspace, const Type& type);
    void write_notice(const std::filesystem::path& workspace, const std::string& kind, const std::string& notice);

    engine::Engine& engine_;
    terminal::CoreInput& input_;
    const std::function<void(const shell::Dialog&)> show_;
    Course course_;
    common::Watch watch_;
};

// Why the core has refused /startup, in its own words; none when it did not, or has gone on since.
std::optional<std::string> startup_refusal(std::string_view screen);

}  // namespace supervision
