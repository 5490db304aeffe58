#include "terminal/console_window.hpp"

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

namespace terminal {
namespace {

using namespace std::chrono_literals;

struct TerminalProgram {
    std::string name;
    std::string option = "-e";  // before the command
};

// The user's choice, the system's, then what is common.
std::vector<TerminalProgram> terminal_programs(const platform::Environment& environment) {
    std::vector<TerminalProgram> programs{
        {"xdg-terminal-exec", ""},
        {"x-terminal-emulator"},
        {"gnome-terminal", "--"},
        {"konsole"},
        {"xfce4-terminal", "-x"},
        {"mate-terminal", "-x"},
        {"kitty", ""},
        {"alacritty"},
        {"foot", ""},
        {"xterm"},
    };
    const std::string chosen = environment.get_or("TERMINAL", "");
    if (chosen.empty()) return programs;
    const std::string name = std::filesystem::path(chosen).filename();
    const auto known = std::ranges::find(programs, name, &TerminalProgram::name);
    programs.insert(programs.begin(), {chosen, known == programs.end() ? "-e" : known->option});
    return programs;
}

}  // namespace

common::Result<> open_console_window(platform::Host& host, const platform::Command& command, std::stop_token stop) {
    const std::string path = host.environment.get_or("PATH", "/usr/bin:/bin");
    for (const TerminalProgram& program : terminal_programs(host.environment)) {
        const auto found = platform::find_program_on_path(path, program.name);
        if (!found) continue;
        platform::Command window{.program = *found, .environment = command.environment};
        if (!program.option.empty()) window.arguments.push_back(program.option);
        window.arguments.push_back(command.program);
        window.arguments.insert(window.arguments.end(), command.arguments.begin(), command.arguments.end());
        TRY(const auto child, host.children.start(window, {}));
        const auto exit = child->wait(common::TimeLimit(host.clock, 500ms, stop).token());
        if (exit && !exit->success()) return common::fail(program.name + " could not open a window");
        return {};
    }
    return common::fail("no terminal program is installed on this computer");
}

}  // namespace terminal
