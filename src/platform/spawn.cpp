/*
 * Starts a program with posix_spawn() and later ends and reaps it by its pidfd. spawn() first
 * settles the variables, the program's path and the texts, then writes down in a Preparation how
 * the child gets its streams, and wraps the started child in a Process. What ends or signals a
 * Process takes its mutex and looks at exit_ first, because once that is set the number may belong
 * to somebody else. write_some() and write_input() feed the input pipe without blocking in a
 * write.
 */
#include "platform/spawn.hpp"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
extern "C" {  // which the header of this system forgets
#include <sys/pidfd.h>
}

#include <algorithm>
#include <cerrno>

#include "platform/files.hpp"
#include "platform/processes.hpp"
#include "platform/wake.hpp"

namespace platform {
namespace {

common::Failure failure(int number) { return common::fail(system_error_text(number), system_error_kind(number)); }

// What the child does between its start and the program: a list that the system works through without our code.
class Preparation {
public:
    // The child begins with no signal blocked and each at its default, whatever the starting
    // thread has blocked or the program ignores. SETSID makes it the leader of a new session and
    // group, so the group has the child's own number: kill(-id_) in hang_up() and end_tree()
    // relies on that.
    Preparation() {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~Preparation() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    Preparation(const Preparation&) = delete;

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

struct Pipe {
    Descriptor ours;
    Descriptor childs;
};

// A pipe is read at ends[0] and written at ends[1], so for the input the child gets 0 and we keep
// 1, and for outputs the other way round. Only our end becomes non-blocking; the child's has flags
// of its own and stays an ordinary blocking stream.
common::Result<Pipe> make_pipe(int stream) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return failure(errno);
    const bool is_input = stream == STDIN_FILENO;
    Pipe pipe{Descriptor(ends[is_input ? 1 : 0]), Descriptor(ends[is_input ? 0 : 1])};
    ::fcntl(pipe.ours.get(), F_SETFL, O_NONBLOCK);
    return pipe;
}

// The pointers lead into the strings, so these must outlive the result and stay unchanged. The
// null pointer marks the end of the list for posix_spawn().
std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> result;
    for (std::string& text : texts) result.push_back(text.data());
    result.push_back(nullptr);
    return result;
}

// A pidfd is readable once its process has ended. This doesn't reap, so it also serves processes
// that are not our children.
void wait_for_end(const Descriptor& process) {
    pollfd wait{process.get(), POLLIN, 0};
    while (::poll(&wait, 1, -1) < 0 && errno == EINTR) {
    }
}

bool send_kill(const Descriptor& process) { return ::pidfd_send_signal(process.get(), SIGKILL, nullptr, 0) == 0; }

}  // namespace

common::Result<Spawned> spawn(const Command& command, Variables variables, Piped piped,
                              const std::filesystem::path& terminal) {
    // Removal comes first, so a name that the command both removes and sets ends up set.
    for (const std::string& name : command.removed_environment) variables.erase(name);
    for (const auto& [name, value] : command.environment) variables.insert_or_assign(name, value);

    std::string program = command.program;
    // The search uses the PATH that the child will have, after the command's changes, and not our
    // own. A name with a slash is taken as it is.
    if (program.find('/') == std::string::npos) {
        const auto path = variables.find("PATH");
        const auto found = find_program_on_path(path == variables.end() ? "/usr/bin:/bin" : path->second, program);
        if (!found) return failure(ENOENT);
        program = found->native();
    }

    // The program sees its name as the command has it, not the path that was found.
    std::vector<std::string> arguments{command.program};
    arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
    std::vector<std::string> environment;
    for (const auto& [name, value] : variables) environment.push_back(name + "=" + value);
    // The child would see the text cut off there.
    const auto holds_zero = [](const std::string& text) { return text.find('\0') != std::string::npos; };
    if (std::ranges::any_of(arguments, holds_zero) || std::ranges::any_of(environment, holds_zero))
        return failure(EINVAL);

    Spawned spawned;
    Preparation preparation;
    // The dup2 actions know these ends by number only, so they have to stay open until
    // posix_spawn() has run.
    std::vector<Descriptor> childs_ends;
    const auto connect = [&](int stream, bool is_piped, Descriptor& ours) -> common::Result<> {
        if (!terminal.empty()) {
            // The first one that a new session opens becomes its own.
            posix_spawn_file_actions_addopen(&preparation.actions, stream, terminal.c_str(), O_RDWR, 0);
            return {};
        }
        if (!is_piped) {
            // Output and error each open the file on their own; O_APPEND puts every write at its
            // end, so that neither overwrites the other.
            const bool has_file = stream != STDIN_FILENO && !command.output_file.empty();
            posix_spawn_file_actions_addopen(&preparation.actions, stream,
                                             has_file ? command.output_file.c_str() : "/dev/null",
                                             has_file ? O_WRONLY | O_CREAT | O_APPEND : O_RDWR, 0600);
            return {};
        }
        TRY(Pipe pipe, make_pipe(stream));
        // The copy doesn't inherit O_CLOEXEC, so the stream survives the start of the program
        // while the original end closes.
        posix_spawn_file_actions_adddup2(&preparation.actions, pipe.childs.get(), stream);
        childs_ends.push_back(std::move(pipe.childs));
        ours = std::move(pipe.ours);
        return {};
    };
    CHECK(connect(STDIN_FILENO, piped.input, spawned.input));
    CHECK(connect(STDOUT_FILENO, piped.outputs, spawned.output));
    CHECK(connect(STDERR_FILENO, piped.outputs, spawned.error));
    // Actions run in the order in which they were added. This one closes everything from 3 on, the
    // pipes' original ends among it, so it must follow the dup2 actions.
    posix_spawn_file_actions_addclosefrom_np(&preparation.actions, STDERR_FILENO + 1);
    // This comes after the streams are opened, so a relative output file is looked up from our
    // folder and not from the child's.
    if (!command.folder.empty()) posix_spawn_file_actions_addchdir_np(&preparation.actions, command.folder.c_str());

    // A program that was written just now is busy for a moment when another thread is starting a child, which holds the
    // open file until its own program runs. Only the system's time counts here, not the program's clock.
    constexpr int most_tries = 50, pause_ms = 5;
    int id = 0, error = 0;
    // The pauses add up to at most 50 * 5 = 250 ms, after which ETXTBSY is returned like any other
    // failure. posix_spawn() returns the error's number and doesn't report it in errno.
    for (int tries = 0; tries < most_tries; ++tries) {
        error = ::posix_spawn(&id, program.c_str(), &preparation.actions, &preparation.attributes,
                              pointers(arguments).data(), pointers(environment).data());
        if (error != ETXTBSY) break;
        ::poll(nullptr, 0, pause_ms);
    }
    if (error != 0) return failure(error);

    // While we hold the child's ends, our reading ends would not see the end of its output, and
    // writing to its input would not fail after it has gone.
    childs_ends.clear();
    Descriptor handle(::pidfd_open(id, 0));
    if (!handle) {
        // Without a handle there can be no Process, so the child is killed and reaped here. Its
        // error is kept first, because both calls may change errno.
        error = errno;
        ::kill(id, SIGKILL);
        ::waitpid(id, nullptr, 0);
        return failure(error);
    }
    spawned.process = std::make_unique<Process>(id, std::move(handle));
    return spawned;
}

// A full pipe or a signal also gives true, with the text unchanged, so callers wait for POLLOUT
// before the next try. If the pipe takes 65536 of 100000 bytes, 34464 remain in `text`.
bool write_some(const Descriptor& input, std::string_view& text) {
    const ssize_t count = ::write(input.get(), text.data(), text.size());
    if (count < 0) return errno == EAGAIN || errno == EINTR;
    text.remove_prefix(static_cast<size_t>(count));
    return true;
}

bool write_input(const Process& process, const Descriptor& input, std::string_view text, std::stop_token stop) {
    auto wake = Wake::create();
    if (!wake) return false;
    // A stop that was requested earlier calls this at once, and the notice stays until the first
    // poll. Declared after `wake`, the callback is destroyed first, so it can't reach a Wake that
    // is gone.
    const std::stop_callback on_stop(stop, [&] { wake->notify(); });
    while (!text.empty()) {
        pollfd waits[] = {wake->wait(), {process.handle().get(), POLLIN, 0}, {input.get(), POLLOUT, 0}};
        if (::poll(waits, std::size(waits), -1) < 0) continue;
        // The stop and the process's end count before the room in the pipe, so neither waits for
        // the rest of the text.
        if (waits[0].revents || waits[1].revents || !write_some(input, text)) return false;
    }
    return true;
}

common::Result<Exit> Process::reap() {
    std::scoped_lock lock(mutex_);
    return reap_locked();
}

// The caller holds mutex_. The first outcome is kept, even a failure, because the system tells it
// only once.
common::Result<Exit> Process::reap_locked() {
    if (exit_) return *exit_;
    siginfo_t info{};
    int outcome;
    do outcome = ::waitid(P_PIDFD, static_cast<id_t>(handle_.get()), &info, WEXITED);
    while (outcome != 0 && errno == EINTR);
    // A program that exits with 3 gives {3, 0}; one that SIGKILL ends gives {nullopt, 9}.
    if (outcome != 0)
        exit_ = failure(errno);
    else if (info.si_code == CLD_EXITED)
        exit_ = Exit{info.si_status, 0};
    else
        exit_ = Exit{std::nullopt, info.si_status};
    return *exit_;
}

// None means not reaped yet. If reaping failed, the result is a default Exit, so that callers
// still see that it is over.
std::optional<Exit> Process::exit() const {
    std::scoped_lock lock(mutex_);
    if (!exit_) return std::nullopt;
    return common::Result<Exit>(*exit_).value_or({});
}

// It waits only if the signal could be sent; otherwise reaping could block for as long as the
// process likes to run.
void Process::end() {
    std::scoped_lock lock(mutex_);
    if (!exit_ && send_kill(handle_)) (void)reap_locked();
}

void Process::hang_up() {
    std::scoped_lock lock(mutex_);
    if (!exit_) ::kill(-id_, SIGHUP);
}

void Process::end_tree() {
    std::scoped_lock lock(mutex_);
    if (exit_) return;
    // Stopped processes start no others, so the tree is complete when a look at the table finds nothing new.
    std::vector<int> tree;
    size_t known;
    do {
        known = tree.size();
        ::kill(-id_, SIGSTOP);
        // Only processes that could be stopped join the tree, so one that refuses doesn't keep the
        // loop going. If the first round stops two, the size goes from 0 to 2; a second that finds
        // no more leaves it at 2 and ends the loop.
        for (const int id : process_tree(id_, list_processes()))
            if (std::ranges::find(tree, id) == tree.end() && ::kill(id, SIGSTOP) == 0) tree.push_back(id);
    } while (tree.size() > known);
    // Children first: when a parent goes, the system may wake those that it leaves behind.
    for (auto id = tree.rbegin(); id != tree.rend(); ++id) {
        // The handle is opened before the kill, because afterwards the parent may reap the process
        // and its number would lead nowhere. Waiting here keeps the order: the next one is killed
        // only when this one has ended.
        const Descriptor handle(::pidfd_open(*id, 0));
        if (::kill(*id, SIGKILL) == 0 && handle) wait_for_end(handle);
    }
    ::kill(-id_, SIGKILL);
    if (send_kill(handle_)) (void)reap_locked();
}

}  // namespace platform
