#pragma once
// A child process in a terminal of its own: a viewer of tmux, a sign-in, an installer. Its session has this terminal
// for its own, and it inherits nothing else. Any thread may call; one may read while another writes.

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string_view>

#include "platform/children.hpp"
#include "platform/descriptor.hpp"
#include "platform/host.hpp"
#include "platform/spawn.hpp"
#include "platform/wake.hpp"

namespace platform {

struct TerminalSize {  // a terminal gets 1000 of each at most
    uint16_t rows = 24;
    uint16_t columns = 80;
};

// What becomes of typed text until the child wants it otherwise.
enum class Typing {
    lines,  // edited and echoed; the child gets whole lines
    keys    // the child gets every byte as it comes
};

class PseudoTerminal {
public:
    // The command's input and output file don't count. The failure's text is the system's.
    static common::Result<std::unique_ptr<PseudoTerminal>> start(Host& host, const Command& command, TerminalSize size,
                                                                 Typing typing);
    ~PseudoTerminal();  // hangs up, which ends most children; each is reaped when it ends
    PseudoTerminal(const PseudoTerminal&) = delete;

    // Waits for output and takes what there is, as far as the buffer holds it. Nothing when the child has ended, though
    // a daemon that it left may write on, or when the stop request came first.
    std::string_view read(std::span<char> buffer, std::stop_token stop);
    // The same after that, until nobody has the terminal open any more.
    std::string_view read_rest(std::span<char> buffer, std::stop_token stop);

    // False when the child does not take all of it before the stop request or its end. The system would cut a long line
    // off while it edits lines, so from such a one on the child gets every byte as it comes.
    bool write(std::string_view text, std::stop_token stop);

    common::Result<> resize(TerminalSize size);
    int process_id() const { return process_->id(); }
    std::optional<Exit> exit();  // without waiting
    void hang_up();              // asks the child to clear up and end
    void end_tree();             // the child and all that it has started; returns when it is reaped

private:
    PseudoTerminal(Children& children, Descriptor master, Wake wake)
        : children_(children), master_(std::move(master)), wake_(std::move(wake)) {}

    Children& children_;
    const Descriptor master_;
    std::unique_ptr<Process> process_;
    Wake wake_;                 // the reader's
    size_t rest_ = 128 * 1024;  // read after the child's end; the system keeps less, so more would be a daemon's
};

}  // namespace platform
