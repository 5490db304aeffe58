#pragma once
// Types the answers that the engine puts into WORKSPACE/state/hitl/actions, each a file that names a pane, the guard of
// the question there and the option. An answer reaches the question that it was given to, or none; a receipt beside it
// tells. One thread calls, the one that looks for the questions.

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "terminal/core_input.hpp"
#include "terminal/question_events.hpp"

namespace terminal {

class AnswerExecutor {
public:
    AnswerExecutor(engine::Engine& engine, CoreInput& input, QuestionEvents& questions)
        : engine_(engine), input_(input), questions_(questions) {}

    void run_hitl_actions(const std::filesystem::path& workspace, std::stop_token stop);

private:
    struct Action;

    // Both return the outcome that the receipt names, and add the keys that were typed.
    std::string carry_out(const Action& action, std::filesystem::file_time_type written,
                          std::vector<std::string>& typed, std::stop_token stop);
    std::string type(const Pane& pane, const ScreenClassification& question, const std::vector<std::string>& plan,
                     std::vector<std::string>& typed, std::stop_token stop);

    engine::Engine& engine_;
    CoreInput& input_;
    QuestionEvents& questions_;
    std::set<std::filesystem::path> kept_;  // handled, but could not be removed
};

}  // namespace terminal
