#include "terminal/terminal_commands.hpp"

#include "common/print.hpp"
#include "engine/engine.hpp"
#include "terminal/console_window.hpp"

namespace terminal {
namespace {

common::Result<> open_core_terminal_window(engine::Engine& engine, const std::optional<std::string>& session,
                                           std::stop_token stop) {
    TRY(const std::string name, engine::core_session_name(session));
    const std::string socket = engine.core.core_socket_info().socket, target = engine::session_pane_target(name);
    auto command = engine.core.tmux_command(socket, {"attach-session", "-t", engine::pane_argument(target)});
    if (!command && command.error().kind == common::ErrorKind::not_found) return common::fail("core is not running");
    if (!command) return std::move(command).failure();
    common::print_error("core-terminal: open window → console :: " + command->program + " -S " + socket +
                        " attach-session -t " + target);
    if (const auto opened = open_console_window(engine.host, *command, std::move(stop)); !opened)
        return common::fail("open the core in a console window: " + opened.error().text);
    return {};
}

}  // namespace

void add_terminal_commands(commands::Table& table, engine::Engine& engine, CoreInput& input, CoreViewer& viewer,
                           Reconnect& reconnect) {
    using Session = CoreViewer::Session;
    table.add(
        "core_terminal_attach", {"onOutput", "rows", "cols", "preferExternal", "session"},
        [&](shell::ChannelHandle on_output, uint16_t rows, uint16_t cols, std::optional<bool> prefer_external,
            const Session& session) {
            const auto core = prefer_external.value_or(false) ? CoreViewer::Core::external : CoreViewer::Core::own;
            return viewer.attach_core_terminal(std::move(on_output), {rows, cols}, core, session);
        },
        terminal_queue);
    table.add(
        "core_terminal_write", {"data", "sessionName"},
        [&](const std::string& data, const Session& session) { return viewer.write_core_terminal(data, session); },
        terminal_queue);
    table.add(
        "core_terminal_resize", {"rows", "cols", "sessionName"},
        [&](uint16_t rows, uint16_t cols, const Session& session) {
            return viewer.resize_core_terminal({rows, cols}, session);
        },
        terminal_queue);
    table.add(
        "core_terminal_detach", {"sessionId", "sessionName"},
        [&](std::optional<uint64_t> id, const Session& session) { return viewer.detach_core_terminal(id, session); },
        terminal_queue);

    table.add("open_core_terminal_window", {"session"}, [&](const Session& session, std::stop_token stop) {
        return open_core_terminal_window(engine, session, std::move(stop));
    });
    table.add("core_send_login", {}, [&](std::stop_token stop) { return input.core_send_login(std::move(stop)); });
    table.add("restart_core", {}, [&](std::stop_token stop) { return reconnect.restart_core(std::move(stop)); });
    table.add("external_core_status", {}, [&] { return reconnect.external_core_status(); });
}

}  // namespace terminal
