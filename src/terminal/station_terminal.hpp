#pragma once
// The terminal of the agent on a cloud station, in the page. There is one at a time; its number tells it from a later
// one, so that a page which has not noticed its end cannot end that. When it ends, for whatever reason, pages get the
// event "cloud-terminal-exit".
//
// The line may stand still for minutes: what is typed then waits, and nothing else does. Any thread may call.

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "cloud/station_sync.hpp"
#include "commands/table.hpp"
#include "shell/page_terminal.hpp"
#include "shell/shell.hpp"

namespace terminal {

class StationTerminal {
public:
    StationTerminal(engine::Engine& engine, cloud::StationConnection& station, cloud::StationSync& sync)
        : engine_(engine), station_(station), sync_(sync) {}

    // Also brings the agent there the cloud's tools, in the background.
    common::Result<uint64_t> attach(shell::ChannelHandle on_output, platform::TerminalSize size,
                                    const cloud::StationTarget& target, std::stop_token stop);
    void detach(std::optional<uint64_t> id);  // without a number, whatever there is
    common::Result<> resize(platform::TerminalSize size);
    common::Result<> write(const std::string& data);

    // A main page that loads again knows nothing of the terminal before. Returns at once.
    void on_page_load(const std::string& window, shell::PageLoad load);

    void add_commands(commands::Table& table);

private:
    struct Viewer {
        uint64_t id;
        std::shared_ptr<const void> token;
        std::unique_ptr<shell::PageTerminal> terminal;
    };
    using ViewerHandle = std::shared_ptr<Viewer>;

    ViewerHandle current();
    void release(const ViewerHandle& viewer);
    void let_typing_end(std::stop_token stop);

    engine::Engine& engine_;
    cloud::StationConnection& station_;
    cloud::StationSync& sync_;

    std::mutex mutex_;
    ViewerHandle viewer_;
    uint64_t next_id_ = 1;
};

}  // namespace terminal
