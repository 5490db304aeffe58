#pragma once
// What a coding CLI asks on its screen: the text there is the only sign of it. A pure function; any thread may call.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/record.hpp"

namespace terminal {

enum class ScreenKind {
    trust_folder,
    update_available,
    permission,
    plan_approval,
    selection,
    numbered_menu,
    auth_expired,
    session_limit,
    idle,  // it works or waits for its user, and asks nothing
    unknown,
};

inline constexpr std::string_view submit_id = "submit";

struct MenuOption {
    // The digit that chooses it; empty where none stands on the screen. "submit" ends a question that takes several
    // answers.
    std::string id;
    std::string label;
    bool operator==(const MenuOption&) const = default;

    bool has_box() const { return label.starts_with("[ ]") || label.starts_with("[✔]"); }  // the digit ticks it

    static constexpr auto members() {
        return common::members("MenuOption", common::member("id", &MenuOption::id),
                               common::member("label", &MenuOption::label));
    }
};

struct ScreenClassification {
    ScreenKind kind = ScreenKind::unknown;
    std::optional<std::string> prompt = {};
    std::vector<MenuOption> options = {};
    std::string guard = {};    // a fingerprint of the question and what stands below it; empty for an idle screen
    std::string subject = {};  // what is asked about, such as the command to be run: all that stands above the answers
    size_t marked = 0;         // the place of the option that "Enter" chooses, where options have no id

    // Whether it is the same question still, whichever option is marked.
    bool asks_the_same(const ScreenClassification& other) const {
        return kind == other.kind && prompt == other.prompt && options == other.options && subject == other.subject;
    }
};

// Takes the screen as tmux prints it with wrapped lines joined.
ScreenClassification classify_tui_screen(std::string_view screen);

}  // namespace terminal
