#pragma once
// Tells the engine what its coding CLIs ask on their screens: a file in WORKSPACE/state/hitl/events for each question,
// which says "cleared" once the question has gone. What was told last is kept for the next program, so that an answer
// counts that comes while the program restarts. One thread calls.

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "terminal/screen_classifier.hpp"

namespace engine {
struct Engine;
}

namespace terminal {

struct Pane {
    std::string socket;   // empty for tmux's default server
    std::string session;  // its active pane counts
    auto operator<=>(const Pane&) const = default;
};

class QuestionEvents {
public:
    explicit QuestionEvents(engine::Engine& engine) : engine_(engine) {}

    // Looks at all screens once.
    void scan_hitl_prompts(const std::filesystem::path& workspace);

    // Whether the screen still shows what was told last of this pane, and an answer of that time can be meant for it.
    // The guard alone doesn't tell: it is the same for every command that needs a permission.
    bool can_be_answered(const Pane& pane, const ScreenClassification& screen,
                         std::filesystem::file_time_type written) const;
    // To be called before a key is sent: whatever the pane shows from now on is told anew, and wants an answer of its
    // own.
    void note_answer(const Pane& pane);

private:
    struct Published {
        std::string guard;
        std::optional<std::string> subject;  // its digest; none once it was answered
        std::filesystem::file_time_type since;
    };

    static common::Result<> clear(const Pane& pane, const std::string& guard, const std::filesystem::path& events);
    common::Result<> publish(const Pane& pane, std::string_view runtime, const ScreenClassification& screen,
                             const std::filesystem::path& events);

    void load(const std::filesystem::path& events);
    void save();

    engine::Engine& engine_;
    std::optional<common::Instant> first_scan_;
    std::map<Pane, Published> published_;
    std::string saved_;
};

}  // namespace terminal
