#pragma once
// Starting, ending and reaping one process. Everybody else uses children.hpp, which also serves its streams.

#include <memory>
#include <mutex>

#include "common/result.hpp"
#include "platform/children.hpp"
#include "platform/descriptor.hpp"

namespace platform {

// A process that we started. Its number is free for others as soon as it is reaped, so it is ended and reaped only
// here. Any thread may call it.
class Process {
public:
    Process(int id, Descriptor handle) : id_(id), handle_(std::move(handle)) {}

    int id() const { return id_; }
    const Descriptor& handle() const { return handle_; }  // readable once it has ended

    common::Result<Exit> reap();       // waits for its end, and may be called again
    std::optional<Exit> exit() const;  // none until it is reaped

    // Both return when what they ended is gone and the process is reaped. They do nothing to one that is reaped
    // already, or that has taken on another user's rights.
    void end();
    void end_tree();
    // Tells its group that their terminal is gone, which gives them time to clear up.
    void hang_up();

private:
    common::Result<Exit> reap_locked();

    const int id_;
    const Descriptor handle_;
    mutable std::mutex mutex_;
    std::optional<common::Result<Exit>> exit_;
};

struct Spawned {
    std::unique_ptr<Process> process;
    // Our ends of its streams, which never block; none where it has the null device.
    Descriptor input;
    Descriptor output;
    Descriptor error;
};

struct Piped {
    bool input = false;
    bool outputs = false;
};

// `variables` are those that `command` changes. With the device of a terminal, that is what all streams are, and what
// controls the session. The failure's text is the system's.
common::Result<Spawned> spawn(const Command& command, Variables variables, Piped piped,
                              const std::filesystem::path& terminal = {});

// Writes what an input that never blocks takes, and shortens the text by it. False when nobody reads it any more.
bool write_some(const Descriptor& input, std::string_view& text);
// Writes all of it. False when the process ends or closes its input, or when the stop request comes first.
bool write_input(const Process& process, const Descriptor& input, std::string_view text, std::stop_token stop);

}  // namespace platform
