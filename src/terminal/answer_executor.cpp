#include "terminal/answer_executor.hpp"

#include <algorithm>

#include "engine/engine.hpp"
#include "platform/files.hpp"

namespace terminal {
namespace {

using namespace std::chrono_literals;
using Keys = std::vector<std::string>;

constexpr std::string_view literal = "literal:";  // before a text; other keys are names

struct HitlActionReceipt {
    std::string action_id;
    std::string guard;
    std::string outcome;
    Keys keys;

    static constexpr auto members() {
        using Receipt = HitlActionReceipt;
        return common::members("HitlActionReceipt", common::member("action_id", &Receipt::action_id),
                               common::member("guard", &Receipt::guard), common::member("outcome", &Receipt::outcome),
                               common::member("keys", &Receipt::keys));
    }
};

// None when the answer is not among those that the screen offers.
std::optional<Keys> plan_keys(const ScreenClassification& screen, const std::string& answer) {
    if (screen.kind == ScreenKind::session_limit) {
        if (answer == "wait") return Keys{};
        if (answer == "stop") return Keys{"Escape"};
        if (answer == "credits") return Keys{std::string(literal) + "/usage-credits", "Enter"};
        return {};
    }
    const auto& options = screen.options;
    const bool has_ids = std::ranges::any_of(options, [](const MenuOption& option) { return !option.id.empty(); });
    const auto chosen = std::ranges::find(options, answer, has_ids ? &MenuOption::id : &MenuOption::label);
    if (chosen == options.end()) return {};
    if (answer == submit_id) return Keys{"Tab"};
    if (chosen->has_box()) return Keys{answer};  // "Enter" would tick the marked one
    if (has_ids) return Keys{answer, "Enter"};
    const ptrdiff_t steps = chosen - options.begin() - static_cast<ptrdiff_t>(screen.marked);
    Keys keys(std::abs(steps), steps < 0 ? "Up" : "Down");
    keys.emplace_back("Enter");
    return keys;
}

}  // namespace

struct AnswerExecutor::Action {
    std::string session;
    std::string socket;
    std::string guard;
    std::string action_id;

    static constexpr auto members() {
        return common::members("ActionFile", common::required("session", &Action::session),
                               common::member("socket", &Action::socket), common::required("guard", &Action::guard),
                               common::required("action_id", &Action::action_id));
    }
};

void AnswerExecutor::run_hitl_actions(const std::filesystem::path& workspace, std::stop_token stop) {
    std::error_code error;
    for (std::filesystem::directory_iterator entry(workspace / "state/hitl/actions", error), end;
         !error && entry != end && !stop.stop_requested(); entry.increment(error)) {
        std::filesystem::path path = entry->path();
        if (path.extension() != ".json" || path.native().ends_with(".receipt.json") || kept_.contains(path)) continue;
        std::error_code gone;
        const auto written = entry->last_write_time(gone);
        const auto json = common::parse_json(platform::read_file(path).value_or(""));
        if (gone || !json || !json->as_object()) continue;  // it may be half written
        const auto action = common::decode<Action>(*json);
        if (!action) continue;

        Keys typed;
        const std::string outcome = carry_out(*action, written, typed, stop);
        const HitlActionReceipt receipt{action->action_id, action->guard, outcome, std::move(typed)};
        (void)platform::write_file_atomic(std::filesystem::path(path).replace_extension("receipt.json"),
                                          common::write_json_pretty(common::encode(receipt)));
        if (!std::filesystem::remove(path, gone)) kept_.insert(std::move(path));
    }
}

std::string AnswerExecutor::carry_out(const Action& action, std::filesystem::file_time_type written, Keys& typed,
                                      std::stop_token stop) {
    const Pane pane{action.socket, action.session};
    const auto text = engine_.core.tmux_capture_pane(pane.socket, pane.session);
    if (!text) return "no_screen";
    const ScreenClassification screen = classify_tui_screen(*text);
    if (screen.guard != action.guard || !questions_.can_be_answered(pane, screen, written)) return "stale";
    const auto plan = plan_keys(screen, action.action_id);
    return plan ? type(pane, screen, *plan, typed, std::move(stop)) : "unsupported";
}

std::string AnswerExecutor::type(const Pane& pane, const ScreenClassification& question, const Keys& plan, Keys& typed,
                                 std::stop_token stop) {
    for (const std::string& key : plan) {
        // Often a digit alone is the answer, which a busy CLI shows late; "Enter" would answer what it asks next.
        const int looks = typed.empty() ? 0 : typed.back().size() == 1 ? 7 : 1;
        for (int look = 0; look < looks; ++look) {
            if (look > 0) engine_.host.clock.sleep(300ms, stop);
            const auto text = engine_.core.tmux_capture_pane(pane.socket, pane.session);
            if (!text) return "no_screen";
            if (!classify_tui_screen(*text).asks_the_same(question)) return "stale";
        }
        if (stop.stop_requested()) return "no_screen";
        questions_.note_answer(pane);  // a key may arrive although it failed, or be this program's last deed
        const bool is_text = key.starts_with(literal);
        const auto sent =
            input_.send_keys_to_pane(pane.socket, pane.session, {is_text ? key.substr(literal.size()) : key},
                                     is_text ? CoreInput::Keys::text : CoreInput::Keys::names, "hitl_actions", stop);
        engine_.host.clock.sleep(300ms, stop);
        if (!sent) return "no_screen";
        typed.push_back(key);
    }
    return "sent";
}

}  // namespace terminal
