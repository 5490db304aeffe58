#pragma once
// Child processes. Arguments are a list, never shell text. A child has a process group of its own, its own three streams
// and the environment that the program keeps; everything else is close-on-exec. It is done when the process ends, also
// when a daemon that it left still holds its output.

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "common/result.hpp"
#include "platform/environment.hpp"

namespace platform {

struct Command {
    std::string program;  // looked up on the PATH that the child gets, unless it holds a "/"
    std::vector<std::string> arguments;
    std::vector<std::pair<std::string, std::string>> environment;  // set on top of the program's; later ones win
    std::vector<std::string> removed_environment;
    std::filesystem::path folder;  // the program's own when empty
    std::string input;             // written to its standard input, which then closes
};

struct Exit {
    std::optional<int> code;  // none when a signal ended it
    int signal = 0;
    bool success() const { return code == 0; }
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

// A running child. Letting go of it leaves it running; it is still reaped and its output drained.
class Child {
public:
    virtual ~Child() = default;
    virtual int id() const = 0;
    virtual std::optional<Exit> wait(std::stop_token stop) = 0;  // none when the stop request came first
    virtual std::optional<Exit> exit() const = 0;                // without waiting
    virtual void end_tree() = 0;                                 // returns when it is reaped
    virtual void end_child() = 0;
    // False when the child does not take the text before the stop request, or has closed its input.
    virtual bool write(std::string_view text, std::stop_token stop) = 0;
    virtual void close_input() = 0;
};

class Children {
public:
    explicit Children(const Environment& environment);
    ~Children();

    // Runs to its end. A stop request gives a failure of kind stopped.
    common::Result<Output> run(const Command& command, std::stop_token stop, AtStop at_stop = AtStop::end_tree);

    // `on_output` gets each piece as it comes, on a thread of the child's. Its input stays open when `keep_input`.
    using OnOutput = std::function<void(Stream, std::string_view)>;
    common::Result<std::unique_ptr<Child>> start(const Command& command, OnOutput on_output, bool keep_input = false);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace platform
