#pragma once
// The page's terminal: shows a tmux session, the core's, a worker's or that of an agent on this computer, and types
// into it. A viewer is a tmux client in a terminal of its own; its output goes to a channel of the page as it comes, no
// faster than the page works it off.
//
// Each session has one viewer at most. Its number tells it from a later one, so that a page which has not noticed its
// end cannot end that. When it ends, for whatever reason, pages get the event "core-terminal-exit" with the session's
// name.
//
// Any thread may call. Calls wait for tmux, and one that attaches holds up the others.

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "commands/table.hpp"
#include "shell/page_terminal.hpp"
#include "shell/shell.hpp"
#include "state/coding_cli.hpp"
#include "terminal/core_input.hpp"

namespace terminal {

class CoreViewer {
public:
    CoreViewer(engine::Engine& engine, CoreInput& input) : engine_(engine), input_(input) {}

    using Session = std::optional<std::string>;  // the core's without a name
    enum class Core { own, external };           // the external one is that which the user has started himself

    common::Result<uint64_t> attach_core_terminal(shell::ChannelHandle on_output, platform::TerminalSize size,
                                                  Core core, const Session& session);
    // Without a number, whatever viewer the session has.
    common::Result<> detach_core_terminal(std::optional<uint64_t> id, const Session& session);
    common::Result<> resize_core_terminal(platform::TerminalSize size, const Session& session);
    common::Result<> write_core_terminal(const std::string& data, const Session& session);

    // A main page that loads again knows nothing of the viewers before. Returns at once.
    void on_page_load(const std::string& window, shell::PageLoad load);

    void add_commands(commands::Table& table);

private:
    struct Viewer {
        uint64_t id;
        std::string session;
        std::string socket;  // none for an agent on this computer, which has its own
        std::unique_ptr<shell::PageTerminal> terminal;
    };
    using ViewerHandle = std::shared_ptr<Viewer>;

    ViewerHandle find(const std::string& session);
    std::string find_core();  // its tmux socket
    common::Result<std::unique_ptr<shell::PageTerminal>> start_client(const std::string& socket,
                                                                      const std::string& session,
                                                                      platform::TerminalSize size,
                                                                      shell::ChannelHandle on_output);
    common::Result<std::unique_ptr<shell::PageTerminal>> show_agent(const state::Seat& agent,
                                                                    platform::TerminalSize size,
                                                                    shell::ChannelHandle on_output);
    void run(const Viewer& viewer, std::stop_token program_ends);
    bool release(const Viewer& viewer);
    void release_all();

    engine::Engine& engine_;
    CoreInput& input_;

    std::mutex mutex_;
    std::map<std::string, ViewerHandle> viewers_;  // by session
    uint64_t next_id_ = 1;
};

}  // namespace terminal
