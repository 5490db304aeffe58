#include "terminal/core_viewer.hpp"

#include <vector>

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "runtimes/local_agents.hpp"
#include "terminal/console_window.hpp"

namespace terminal {
namespace {

using common::fail;

// Calls for terminals come one after the other, or keys would swap places.
constexpr const char* terminal_queue = "terminals";

// What the page's terminal can show beyond that which its type tells tmux.
constexpr const char* terminal_features = "256,RGB,overline,strikethrough,usstyle";

void log(const std::string& line) { common::log("core-terminal: " + line); }

common::Result<> open_core_terminal_window(engine::Engine& engine, const std::optional<std::string>& session,
                                           std::stop_token stop) {
    TRY(const std::string name, engine::core_session_name(session));
    const std::string socket = engine.core.core_socket_info().socket, target = engine::session_pane_target(name);
    auto command = engine.core.tmux_command(socket, {"attach-session", "-t", engine::pane_argument(target)});
    if (!command && command.error().kind == common::ErrorKind::not_found) return fail("core is not running");
    if (!command) return std::move(command).failure();
    common::log("core-terminal: open window → console :: " + command->program + " -S " + socket +
                " attach-session -t " + target);
    if (const auto opened = open_console_window(engine.host, *command, std::move(stop)); !opened)
        return fail("open the core in a console window: " + opened.error().text);
    return {};
}

common::Result<std::unique_ptr<shell::PageTerminal>> start_terminal(engine::Engine& engine, platform::Command command,
                                                                    platform::TerminalSize size,
                                                                    shell::ChannelHandle on_output) {
    auto terminal =
        shell::PageTerminal::start(engine.host, std::move(command), size, platform::Typing::keys, std::move(on_output));
    if (!terminal) log("attach spawn FAILED: " + terminal.error().text);
    return terminal;
}

// That of the core, of a worker, or an agent on this computer.
common::Result<std::string> viewed_session(const CoreViewer::Session& session) {
    if (session && runtimes::local_agent_target(*session)) return *session;
    return engine::core_session_name(session);
}

}  // namespace

CoreViewer::ViewerHandle CoreViewer::find(const std::string& session) {
    std::scoped_lock lock(mutex_);
    const auto found = viewers_.find(session);
    return found == viewers_.end() ? nullptr : found->second;
}

common::Result<uint64_t> CoreViewer::attach_core_terminal(shell::ChannelHandle on_output, platform::TerminalSize size,
                                                          Core core, const Session& session) {
    TRY(const std::string name, viewed_session(session));
    std::scoped_lock lock(mutex_);
    if (const auto found = viewers_.find(name); found != viewers_.end()) {
        const ViewerHandle viewer = found->second;
        if (viewer->terminal->running() && viewer->terminal->has_page())
            return fail("another viewer is already attached");
        log("prior viewer exited — reaping stale guard, re-attaching");
        release(*viewer);
    }

    const auto agent = runtimes::local_agent_target(name);
    const std::string socket = agent ? "" : core == Core::external ? engine_.core.shared_socket() : find_core();
    TRY(auto terminal, agent ? show_agent(*agent, size, std::move(on_output))
                             : start_client(socket, name, size, std::move(on_output)));
    const auto viewer = std::make_shared<Viewer>(next_id_, name, socket, std::move(terminal));
    if (!engine_.tasks.run("core-terminal", [this, viewer](std::stop_token stop) { run(*viewer, stop); }))
        return fail("the program is quitting");
    viewers_[name] = viewer;
    return next_id_++;
}

// The agent's status tells also of a core that runs elsewhere, and the page shows the one of which it tells.
std::string CoreViewer::find_core() {
    const engine::CoreSocketInfo core = engine_.core.core_socket_info();
    if (core.agent_live || engine_.core.core_session_alive(core.socket)) return core.socket;
    return engine_.core.discover_core_socket().live.value_or(core.socket);
}

common::Result<std::unique_ptr<shell::PageTerminal>> CoreViewer::start_client(const std::string& socket,
                                                                              const std::string& session,
                                                                              platform::TerminalSize size,
                                                                              shell::ChannelHandle on_output) {
    const std::string target = engine::session_pane_target(session);
    const std::string whole_session = engine::pane_argument(target);
    auto command = engine_.core.tmux_command(socket, {"-T", terminal_features, "attach-session", "-t", whole_session});
    if (!command && command.error().kind == common::ErrorKind::not_found) return fail("core is not running");
    if (!command) return std::move(command).failure();
    log("attach → " + command->program + " -S " + socket + " attach-session -t " + target);

    // The pane that the user wants to see, in the size of the terminal in which he looks.
    const auto agent = session == engine::core_session ? engine_.core.core_agent_pane_target(socket) : std::nullopt;
    const std::string window = agent ? agent->substr(0, agent->rfind('.')) : target + ":^";
    std::vector<std::string> preparation{"set-option",    "-t",     whole_session,
                                         "window-size",   "latest", ";",  //
                                         "set-option",    "-t",     whole_session,
                                         "mouse",         "on",     ";",  //
                                         "select-window", "-t",     engine::pane_argument(window)};
    if (agent) preparation.insert(preparation.end(), {";", "select-pane", "-t", engine::pane_argument(*agent)});
    engine_.core.ask_tmux(socket, std::move(preparation));

    return start_terminal(engine_, *std::move(command), size, std::move(on_output));
}

common::Result<std::unique_ptr<shell::PageTerminal>> CoreViewer::show_agent(const state::Seat& agent,
                                                                            platform::TerminalSize size,
                                                                            shell::ChannelHandle on_output) {
    TRY(platform::Command command, runtimes::local_agent_terminal_command(engine_, agent, engine_.tasks.token()));
    log("attach → a local agent's view (the connector's own command)");
    return start_terminal(engine_, std::move(command), size, std::move(on_output));
}

void CoreViewer::run(const Viewer& viewer, std::stop_token program_ends) {
    if (const auto exit = viewer.terminal->run(shell::PageTerminal::WithoutPage::end, std::move(program_ends)))
        log("viewer client exited (" + exit->text() + ") — closing its terminal");
    std::unique_lock lock(mutex_);
    const bool was_wanted = release(viewer);
    lock.unlock();
    if (viewer.socket.empty()) return;            // what follows is about the engine's sessions
    if (was_wanted) engine_.core_changed.tell();  // its session has ended, and perhaps the core with it
    input_.cancel_copy_mode(viewer.socket, viewer.session);
}

// False, and nothing happens, for one that is released already. So there is one event for each viewer, and it comes
// before there can be another of that session. With the mutex held.
bool CoreViewer::release(const Viewer& viewer) {
    const auto found = viewers_.find(viewer.session);
    if (found == viewers_.end() || found->second.get() != &viewer) return false;
    viewer.terminal->end();
    viewers_.erase(found);
    engine_.events.emit("core-terminal-exit", viewer.session);
    return true;
}

common::Result<> CoreViewer::detach_core_terminal(std::optional<uint64_t> id, const Session& session) {
    TRY(const std::string name, viewed_session(session));
    std::scoped_lock lock(mutex_);
    const auto found = viewers_.find(name);
    if (found == viewers_.end() || (id && id != found->second->id)) return {};
    const ViewerHandle viewer = found->second;
    log("detach viewer " + std::to_string(viewer->id) + " from " + name);
    release(*viewer);
    return {};
}

common::Result<> CoreViewer::resize_core_terminal(platform::TerminalSize size, const Session& session) {
    TRY(const std::string name, viewed_session(session));
    const ViewerHandle viewer = find(name);
    if (!viewer) return fail("not attached");
    return viewer->terminal->resize(size);
}

common::Result<> CoreViewer::write_core_terminal(const std::string& data, const Session& session) {
    TRY(const std::string name, viewed_session(session));
    const ViewerHandle viewer = find(name);
    const auto agent = runtimes::local_agent_target(name);
    if (agent && agent->cli != state::CodingCli::claude) return {};  // these are only looked at
    if (!agent &&
        input_.terminal_input_suppressed(viewer ? viewer->socket : engine_.core.core_socket_info().socket, name))
        return {};
    if (!viewer) return fail("not attached");
    return viewer->terminal->write(data);
}

void CoreViewer::on_page_load(const std::string& window, shell::PageLoad load) {
    if (window != "main" || load != shell::PageLoad::started) return;
    // Before whatever the new page asks for.
    engine_.tasks.run_in_order(terminal_queue, "release-terminals", [this](std::stop_token) { release_all(); });
}

void CoreViewer::release_all() {
    std::scoped_lock lock(mutex_);
    if (viewers_.empty()) return;
    log("page reloaded — releasing " + std::to_string(viewers_.size()) + " viewer(s)");
    while (!viewers_.empty()) release(*ViewerHandle(viewers_.begin()->second));
}

void CoreViewer::add_commands(commands::Table& table) {
    const auto terminals = table.apart(terminal_queue);
    terminals.add("core_terminal_attach", {"onOutput", "rows", "cols", "preferExternal", "session"},
                  [this](shell::ChannelHandle on_output, uint16_t rows, uint16_t cols,
                         std::optional<bool> prefer_external, const Session& session) {
                      const auto core = prefer_external.value_or(false) ? Core::external : Core::own;
                      return attach_core_terminal(std::move(on_output), {rows, cols}, core, session);
                  });
    terminals.add("core_terminal_write", {"data", "sessionName"}, this, &CoreViewer::write_core_terminal);
    terminals.add("core_terminal_resize", {"rows", "cols", "sessionName"},
                  [this](uint16_t rows, uint16_t cols, const Session& session) {
                      return resize_core_terminal({rows, cols}, session);
                  });
    terminals.add("core_terminal_detach", {"sessionId", "sessionName"}, this, &CoreViewer::detach_core_terminal);

    table.add("open_core_terminal_window", {"session"}, [this](const Session& session, std::stop_token stop) {
        return open_core_terminal_window(engine_, session, std::move(stop));
    });
}

}  // namespace terminal
