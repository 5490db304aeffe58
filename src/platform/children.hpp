#pragma once
// Child processes. Arguments are a list, never shell text. A child has a session of its own, its own three streams and
// the environment that the program keeps; it inherits nothing else. It is done when the process ends, also when a
// daemon that it left still holds its output. What such a daemon, or a child that is let go of, writes later is read
// and thrown away as long as the program runs; one that is to outlive the program is started without `on_output`.

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "platform/environment.hpp"

namespace platform {

struct Command {
    std::string program;  // looked up on the PATH that the child gets, unless it holds a "/"
    std::vector<std::string> arguments = {};
    std::vector<std::pair<std::string, std::string>> environment = {};  // set on top of the program's; later ones win
    std::vector<std::string> removed_environment = {};                  // of the program's
    std::filesystem::path folder = {};                                  // the program's own when empty
    std::string input = {};  // written to its standard input, which then closes
    // Gets what a child without `on_output` writes, at its end. It is made when it is missing.
    std::filesystem::path output_file = {};
};

struct Exit {
    std::optional<int> code;  // none when a signal ended it
    int signal = 0;
    bool success() const { return code == 0; }
    std::string text() const;  // "exit code 1", "signal 9"
};

struct Output {
    Exit exit;
    std::string out;
    std::string error;
};

// What happens to a child that is still there when the stop request comes.
enum class AtStop {
    end_tree,      // the child, its group and all descendants
    end_child,     // only the child
    leave_running  // it lives on, and its output goes on being drained
};

enum class Stream { output, error };

// A running child. Letting go of it leaves it running; it is still reaped and its output drained. Any thread may call
// it, but `on_output` must neither wait for the child nor let go of it.
class Child {
public:
    virtual ~Child() = default;  // `on_output` is not called any more when this returns
    virtual int id() const = 0;
    // None when the stop request came first. `on_output` has had all that the child wrote.
    virtual std::optional<Exit> wait(std::stop_token stop) = 0;
    virtual std::optional<Exit> exit() const = 0;  // without waiting
    virtual void end_tree() = 0;                   // returns when it is reaped
    virtual void end_child() = 0;
    // False when the child does not take the text before the stop request, or has closed its input.
    virtual bool write(std::string_view text, std::stop_token stop) = 0;
    virtual void close_input() = 0;
};

class Process;

class Children {
public:
    explicit Children(const Environment& environment);
    ~Children();  // what still runs is left alone; no Child may outlive this

    // Runs to its end. A stop request gives a failure of kind stopped; others are "spawn failed: ..." and
    // "wait failed: ...".
    common::Result<Output> run(const Command& command, std::stop_token stop, AtStop at_stop = AtStop::end_tree);

    // For the program's end: stops what run() waits for, as each caller chose, and every later run. Returns when that
    // is done, or with the stop request.
    void end_runs(std::stop_token stop);

    // `on_output` gets each piece as it comes, on a thread of the child's; without it the output goes nowhere. The
    // child's input stays open for write() when `keep_input`, and the command's own must be empty then. The failure's
    // text is the system's.
    using OnOutput = std::function<void(Stream, std::string_view)>;
    common::Result<std::unique_ptr<Child>> start(const Command& command, OnOutput on_output, bool keep_input = false);

    // For a child that was started another way, and that nobody waits for any more.
    void reap_later(std::unique_ptr<Process> process);

private:
    struct State;
    std::unique_ptr<State> state_;
};

// run() for at most `limit`, then a failure of kind timed_out: "timed out after 5s".
common::Result<Output> run_with_timeout(Children& children, common::Clock& clock, const Command& command,
                                        std::chrono::seconds limit, std::stop_token stop = {},
                                        AtStop at_stop = AtStop::end_tree);

// The first executable file of that name in the folders of a PATH value.
std::optional<std::filesystem::path> find_program_on_path(std::string_view path, std::string_view name);

// Writing to a pipe or socket that nobody reads any more fails, instead of ending the program. Children do it too.
void ignore_broken_pipes();

}  // namespace platform
