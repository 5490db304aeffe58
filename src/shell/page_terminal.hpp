#pragma once
// A program in a terminal of its own that a page shows: the core's viewer, a sign-in, an installer, a shell elsewhere.
// What it writes goes to the page as it comes, no faster than the page works it off. A page that comes later, or comes
// back, gets what was there before. Any thread may call.

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/computer.hpp"
#include "platform/pseudo_terminal.hpp"
#include "shell/call.hpp"

namespace shell {

// The last 40 lines that a program has written, as a person would read them in a log: without colours and the like, and
// of a line that was written over and over only how it ended.
class LastLines {
public:
    void add(std::string_view output);
    std::vector<std::string> get() const;

private:
    std::string output_;
};

class PageTerminal {
public:
    // The page may be null. The failure's text is the system's.
    static common::Result<std::unique_ptr<PageTerminal>> start(platform::Host& host, platform::Command command,
                                                               platform::TerminalSize size, platform::Typing typing,
                                                               ChannelHandle page);

    enum class WithoutPage { end, go_on };
    // Carries the output until the program has ended, and tells how it did. Else end(), the stop request or a page that
    // has gone ends it with all that it has started, and there is nothing to tell. `on_output` is called whenever there
    // is more to see. To be called once, on a thread that may be held so long.
    std::optional<platform::Exit> run(WithoutPage without_page, std::stop_token stop,
                                      const std::function<void()>& on_output = {});
    void end();                               // returns at once
    void hang_up() { terminal_->hang_up(); }  // asks the program to clear up and end, which run() then tells
    bool running() { return !terminal_->exit(); }
    int process_id() const { return terminal_->process_id(); }

    common::Result<> write(std::string_view text);  // as the page's user has typed it
    common::Result<> resize(platform::TerminalSize size) { return terminal_->resize(size); }

    // Shows the page the last 64 KB, and from then on what comes. When it doesn't take them, the page before stays.
    bool attach(ChannelHandle page);
    ChannelHandle detach();  // what comes is kept for the next page
    bool has_page() const;

    void show(std::string_view text);        // a word of our own, between those of the program or after them
    std::string shown() const;               // the last 64 KB
    std::vector<std::string> lines() const;  // the program's last

private:
    PageTerminal(common::Clock& clock, std::unique_ptr<platform::PseudoTerminal> terminal, ChannelHandle page)
        : clock_(clock), terminal_(std::move(terminal)), page_(std::move(page)) {}
    std::string_view read(std::span<char> buffer);
    ChannelHandle page() const;
    void pass_on(std::string_view output, std::stop_token stop);

    common::Clock& clock_;
    const std::unique_ptr<platform::PseudoTerminal> terminal_;
    std::stop_source stop_;
    const bool has_graphics_card_ = platform::has_graphics_card();

    std::mutex sending_;  // held while a page gets something, so that it gets everything once and in order
    mutable std::mutex mutex_;
    ChannelHandle page_;
    std::string shown_;
    LastLines lines_;
    common::Instant last_key_ = clock_.now();
    std::stop_source next_key_;
};

}  // namespace shell
