#include "platform/pseudo_terminal.hpp"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <termios.h>

#include <algorithm>
#include <array>

namespace platform {
namespace {

constexpr size_t longest_edited_line = 4095;
// Programs keep and draw every cell: tmux would take gigabytes for the largest size that the system knows.
constexpr uint16_t most_rows_or_columns = 1000;

common::Failure failure(int number) { return common::fail(system_error_text(number), system_error_kind(number)); }

bool has_long_line(std::string_view text) {
    size_t start = 0;
    while (text.size() - start >= longest_edited_line) {
        const size_t end = text.find_first_of("\r\n", start);
        if (end == std::string_view::npos || end - start >= longest_edited_line) return true;
        start = end + 1;
    }
    return false;
}

// These settings of the master are the child's.
void change_settings(const Descriptor& master, void (*change)(termios&)) {
    termios settings;
    if (::tcgetattr(master.get(), &settings) != 0) return;
    change(settings);
    ::tcsetattr(master.get(), TCSANOW, &settings);
}

void stop_editing_lines(termios& settings) {
    settings.c_lflag &= ~static_cast<tcflag_t>(ICANON);
    settings.c_cc[VMIN] = 1;
    settings.c_cc[VTIME] = 0;
}

}  // namespace

common::Result<std::unique_ptr<PseudoTerminal>> PseudoTerminal::start(Host& host, const Command& command,
                                                                      TerminalSize size, Typing typing) {
    Descriptor master(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
    std::array<char, 64> device;
    if (!master || ::grantpt(master.get()) != 0 || ::unlockpt(master.get()) != 0 ||
        ::ptsname_r(master.get(), device.data(), device.size()) != 0)
        return failure(errno);
    TRY(Wake wake, Wake::create());
    std::unique_ptr<PseudoTerminal> terminal(new PseudoTerminal(host.children, std::move(master), std::move(wake)));

    CHECK(terminal->resize(size));
    change_settings(terminal->master_, [](termios& settings) { settings.c_iflag |= IUTF8; });
    if (typing == Typing::keys)
        change_settings(terminal->master_, [](termios& settings) {
            const tcflag_t output = settings.c_oflag;
            ::cfmakeraw(&settings);
            settings.c_oflag = output;  // for what the child says before it takes over
        });

    TRY(Spawned spawned, spawn(command, host.environment.all(), {}, device.data()));
    terminal->process_ = std::move(spawned.process);
    return terminal;
}

PseudoTerminal::~PseudoTerminal() {
    if (process_) children_.reap_later(std::move(process_));
}

std::string_view PseudoTerminal::read(std::span<char> buffer, std::stop_token stop) {
    wake_.clear();
    const std::stop_callback on_stop(stop, [this] { wake_.notify(); });
    int master = master_.get();
    while (true) {
        pollfd waits[] = {wake_.wait(), {process_->handle().get(), POLLIN, 0}, {master, POLLIN, 0}};
        if (::poll(waits, std::size(waits), -1) < 0) continue;
        if (waits[0].revents) return {};
        const bool ended = waits[1].revents != 0;
        if (ended) buffer = buffer.first(std::min(buffer.size(), rest_));

        // The system hands out small pieces.
        size_t size = 0;
        ssize_t count = 0;
        while (size < buffer.size() && (count = ::read(master_.get(), &buffer[size], buffer.size() - size)) > 0)
            size += static_cast<size_t>(count);
        if (ended) rest_ -= size;
        if (size > 0) return {buffer.data(), size};
        if (ended) return {};
        // EIO: nobody has the terminal open any more, and the child is about to end.
        if (errno != EAGAIN && errno != EINTR) master = -1;
    }
}

std::string_view PseudoTerminal::read_rest(std::span<char> buffer, std::stop_token stop) {
    wake_.clear();
    const std::stop_callback on_stop(stop, [this] { wake_.notify(); });
    while (true) {
        pollfd waits[] = {wake_.wait(), {master_.get(), POLLIN, 0}};
        if (::poll(waits, std::size(waits), -1) < 0) continue;
        if (waits[0].revents) return {};
        const ssize_t count = ::read(master_.get(), buffer.data(), buffer.size());
        if (count > 0) return {buffer.data(), static_cast<size_t>(count)};
        if (count == 0 || errno != EAGAIN) return {};
    }
}

bool PseudoTerminal::write(std::string_view text, std::stop_token stop) {
    if (has_long_line(text)) change_settings(master_, stop_editing_lines);
    return write_input(*process_, master_, text, std::move(stop));
}

common::Result<> PseudoTerminal::resize(TerminalSize size) {
    const winsize system_size{std::min(size.rows, most_rows_or_columns), std::min(size.columns, most_rows_or_columns),
                              0, 0};
    if (::ioctl(master_.get(), TIOCSWINSZ, &system_size) != 0) return failure(errno);
    return {};
}

std::optional<Exit> PseudoTerminal::exit() {
    pollfd wait{process_->handle().get(), POLLIN, 0};
    if (::poll(&wait, 1, 0) > 0) (void)process_->reap();
    return process_->exit();
}

void PseudoTerminal::hang_up() { process_->hang_up(); }
void PseudoTerminal::end_tree() { process_->end_tree(); }

}  // namespace platform
