#include "terminal/station_terminal.hpp"

#include "common/log.hpp"
#include "engine/engine.hpp"

namespace terminal {
namespace {

using common::fail;

// Calls come one after the other, but what is typed may wait for the station.
constexpr const char* terminal_queue = "station terminal";
constexpr const char* typing_queue = "station typing";

void log(const std::string& line) { common::log("cloud-terminal: " + line); }

}  // namespace

StationTerminal::ViewerHandle StationTerminal::current() {
    std::scoped_lock lock(mutex_);
    return viewer_;
}

common::Result<uint64_t> StationTerminal::attach(shell::ChannelHandle on_output, platform::TerminalSize size,
                                                 const cloud::StationTarget& target, std::stop_token stop) {
    if (const ViewerHandle before = current()) {
        if (before->terminal->running() && before->terminal->has_page())
            return fail("another cloud viewer is already attached");
        release(before);
    }
    // Without "-u" tmux prints "_" for all beyond ASCII where no locale is set.
    TRY(auto ssh,
        station_.ssh(target, "",
                     {"-oServerAliveInterval=15", "-oServerAliveCountMax=4", "-oTCPKeepAlive=yes", "-oLogLevel=ERROR",
                      "-oPreferredAuthentications=publickey", "-oEscapeChar=none", "-t", "node@" + target.slug,
                      "tmux -u -S /kestrel/run/tmux.sock attach-session -t kestrel-core"},
                     stop));
    log("attach → ssh node@" + target.slug + " via " + ssh.address);
    auto terminal =
        shell::PageTerminal::start(engine_.host, ssh.command, size, platform::Typing::keys, std::move(on_output));
    if (!terminal) {
        log("spawn FAILED: " + terminal.error().text);
        return std::move(terminal).failure();
    }
    sync_.sync_on_attach(target);
    let_typing_end(std::move(stop));

    std::scoped_lock lock(mutex_);
    const auto viewer = std::make_shared<Viewer>(next_id_, std::move(ssh.token), *std::move(terminal));
    const auto run = [this, viewer](std::stop_token program_ends) {
        viewer->terminal->run(shell::PageTerminal::WithoutPage::end, std::move(program_ends));
        release(viewer);
    };
    if (!engine_.tasks.run("station-terminal", run)) return fail("the program is quitting");
    viewer_ = viewer;
    return next_id_++;
}

// What was typed into the terminal before must not come out in the next one.
void StationTerminal::let_typing_end(std::stop_token stop) {
    const auto end = std::make_shared<common::Signal>();
    if (engine_.tasks.run_in_order(typing_queue, "typed", [end](std::stop_token) { end->notify(); }))
        end->wait(std::move(stop));
}

// Does nothing to one that is released already. So there is one event for each, and it comes before there can be
// another.
void StationTerminal::release(const ViewerHandle& viewer) {
    std::scoped_lock lock(mutex_);
    if (viewer_ != viewer) return;
    viewer->terminal->end();
    viewer_.reset();
    engine_.events.emit("cloud-terminal-exit", {});
}

void StationTerminal::detach(std::optional<uint64_t> id) {
    if (const ViewerHandle viewer = current(); viewer && (!id || id == viewer->id)) release(viewer);
}

common::Result<> StationTerminal::resize(platform::TerminalSize size) {
    const ViewerHandle viewer = current();
    return viewer ? viewer->terminal->resize(size) : fail("not attached");
}

common::Result<> StationTerminal::write(const std::string& data) {
    const ViewerHandle viewer = current();
    return viewer ? viewer->terminal->write(data) : fail("not attached");
}

void StationTerminal::on_page_load(const std::string& window, shell::PageLoad load) {
    if (window != "main" || load != shell::PageLoad::started) return;
    engine_.tasks.run_in_order(terminal_queue, "release-station", [this](std::stop_token) {
        const ViewerHandle viewer = current();
        if (!viewer) return;
        log("page reloaded — releasing the viewer");
        release(viewer);
    });
}

void StationTerminal::add_commands(commands::Table& table) {
    const auto viewer = table.apart(terminal_queue);
    viewer.add("cloud_terminal_attach", {"onOutput", "rows", "cols", "baseUrl", "slug", "token", "hostPublicKey"},
               [this](shell::ChannelHandle on_output, uint16_t rows, uint16_t cols, const std::string& base_url,
                      const std::string& slug, const std::string& token, const std::string& host_public_key,
                      std::stop_token stop) {
                   const cloud::StationTarget target{base_url, slug, common::Secret(token), host_public_key};
                   return attach(std::move(on_output), {rows, cols}, target, std::move(stop));
               });
    table.apart(typing_queue).add("cloud_terminal_write", {"data"}, this, &StationTerminal::write);
    viewer.add("cloud_terminal_resize", {"rows", "cols"}, [this](uint16_t rows, uint16_t cols) {
        return resize({rows, cols});
    });
    viewer.add("cloud_terminal_detach", {"sessionId"}, this, &StationTerminal::detach);
}

}  // namespace terminal
