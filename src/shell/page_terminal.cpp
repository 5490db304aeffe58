#include "shell/page_terminal.hpp"

#include <algorithm>

#include "common/text.hpp"

namespace shell {
namespace {

using namespace std::chrono_literals;

constexpr size_t most_lines = 40;
constexpr size_t most_shown = 64 * 1024;
constexpr size_t largest_piece = 64 * 1024;
constexpr auto longest_echo = 1s;
constexpr auto picture_time = 200ms;

void keep_last(std::string& text, size_t size) { text.erase(0, text.size() - std::min(size, text.size())); }

std::string clean_line(std::string_view line) {
    const std::string text = common::strip_ansi_codes(common::to_utf8(line));
    const std::string_view written = common::trim_end(text);
    return common::strip_control_chars(written.substr(written.rfind('\r') + 1), "\t");
}

}  // namespace

void LastLines::add(std::string_view output) {
    constexpr size_t enough = 256 * 1024;
    output_ += output;
    if (output_.size() > 2 * enough) keep_last(output_, enough);
}

std::vector<std::string> LastLines::get() const {
    std::vector<std::string> result;
    const auto lines = common::lines(output_);
    std::ranges::transform(lines.end() - std::min(lines.size(), most_lines), lines.end(), std::back_inserter(result),
                           clean_line);
    return result;
}

common::Result<std::unique_ptr<PageTerminal>> PageTerminal::start(platform::Host& host, platform::Command command,
                                                                  platform::TerminalSize size, platform::Typing typing,
                                                                  ChannelHandle page) {
    command.environment.emplace_back("TERM", "xterm-256color");
    TRY(auto terminal, platform::PseudoTerminal::start(host, command, size, typing));
    return std::unique_ptr<PageTerminal>(new PageTerminal(host.clock, std::move(terminal), std::move(page)));
}

std::optional<platform::Exit> PageTerminal::run(WithoutPage without_page, std::stop_token stop,
                                                const std::function<void()>& on_output) {
    const std::stop_callback on_stop(stop, [this] { end(); });
    std::vector<char> buffer(largest_piece);
    do {
        const std::string_view output = read(buffer);
        if (output.empty()) break;
        {
            std::scoped_lock lock(mutex_);
            lines_.add(output);
        }
        pass_on(output, stop_.get_token());
        if (on_output) on_output();
    } while (without_page == WithoutPage::go_on || has_page());
    if (const auto exit = terminal_->exit(); exit && !stop_.stop_requested()) return exit;
    end();
    terminal_->end_tree();
    return std::nullopt;
}

// Where the processor draws the page, each piece costs it a picture, and nobody reads more than a few of them a second.
// So only what follows a key comes at once.
std::string_view PageTerminal::read(std::span<char> buffer) {
    size_t size = terminal_->read(buffer, stop_.get_token()).size();
    std::unique_lock lock(mutex_);
    if (size == 0 || has_graphics_card_ || clock_.now() - last_key_ < longest_echo) return {buffer.data(), size};
    next_key_ = std::stop_source();
    const common::TimeLimit limit(clock_, picture_time, next_key_.get_token());
    lock.unlock();
    while (size < buffer.size()) {
        const size_t more = terminal_->read(buffer.subspan(size), limit.token()).size();
        if (more == 0) break;
        size += more;
    }
    return {buffer.data(), size};
}

void PageTerminal::end() { stop_.request_stop(); }

common::Result<> PageTerminal::write(std::string_view text) {
    {
        std::scoped_lock lock(mutex_);
        last_key_ = clock_.now();
        next_key_.request_stop();
    }
    for (; !text.empty(); text.remove_prefix(std::min(text.size(), largest_piece))) {
        // A long text takes its time, but some of it must go on.
        const common::TimeLimit limit(clock_, 5s, stop_.get_token());
        if (!terminal_->write(text.substr(0, largest_piece), limit.token()))
            return common::fail("the terminal takes no input");
    }
    return {};
}

bool PageTerminal::attach(ChannelHandle page) {
    std::scoped_lock order(sending_);
    const std::string before = shown();
    if (!before.empty() && !page->send_bytes(before, stop_.get_token())) return false;
    std::scoped_lock lock(mutex_);
    page_ = std::move(page);
    return true;
}

ChannelHandle PageTerminal::detach() {
    std::scoped_lock lock(mutex_);
    return std::exchange(page_, nullptr);
}

bool PageTerminal::has_page() const {
    const ChannelHandle page = this->page();
    return page && page->open();
}

ChannelHandle PageTerminal::page() const {
    std::scoped_lock lock(mutex_);
    return page_;
}

void PageTerminal::show(std::string_view text) {
    const common::TimeLimit limit(clock_, 5s);
    pass_on(text, limit.token());
}

void PageTerminal::pass_on(std::string_view output, std::stop_token stop) {
    std::scoped_lock order(sending_);
    {
        std::scoped_lock lock(mutex_);
        shown_ += output;
        keep_last(shown_, most_shown);
    }
    const ChannelHandle page = this->page();
    if (page && !page->send_bytes(output, std::move(stop))) detach();
}

std::string PageTerminal::shown() const {
    std::scoped_lock lock(mutex_);
    return shown_;
}

std::vector<std::string> PageTerminal::lines() const {
    std::scoped_lock lock(mutex_);
    return lines_.get();
}

}  // namespace shell
