#include "platform/children.hpp"

#include <signal.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <span>
#include <thread>

#include "common/at_exit.hpp"
#include "common/bug.hpp"
#include "common/text.hpp"
#include "common/wait.hpp"
#include "platform/spawn.hpp"
#include "platform/wake.hpp"

namespace platform {
namespace {

// A process and what goes through its pipes. Belongs to one thread at a time.
class Conversation {
public:
    Conversation(Spawned spawned, std::string input, Children::OnOutput on_output)
        : streams_(std::move(spawned)), input_(std::move(input)), on_output_(std::move(on_output)) {}

    Process& process() { return *streams_.process; }
    bool ended() const { return ended_; }  // it is reaped, and all that it wrote was handed on
    bool closed() const { return ended_ && !streams_.output && !streams_.error; }
    void ignore_output() { on_output_ = nullptr; }

    std::array<pollfd, 4> waits() const {
        return {{{ended_ ? -1 : streams_.process->handle().get(), POLLIN, 0},
                 {streams_.output.get(), POLLIN, 0},
                 {streams_.error.get(), POLLIN, 0},
                 {streams_.input.get(), POLLOUT, 0}}};
    }

    void go_on(const pollfd* found) {
        if (found[0].revents) {
            receive_rest(Stream::output, streams_.output);
            receive_rest(Stream::error, streams_.error);
            streams_.input = Descriptor();
            (void)process().reap();
            ended_ = true;
            return;
        }
        if (found[1].revents) receive(Stream::output, streams_.output);
        if (found[2].revents) receive(Stream::error, streams_.error);
        if (found[3].revents) {
            std::string_view rest = std::string_view(input_).substr(written_);
            const bool is_read = write_some(streams_.input, rest);
            written_ = input_.size() - rest.size();
            if (!is_read || rest.empty()) streams_.input = Descriptor();
        }
    }

private:
    size_t receive(Stream stream, Descriptor& pipe) {
        std::array<char, 65536> buffer;
        const ssize_t count = ::read(pipe.get(), buffer.data(), buffer.size());
        if (count > 0) {
            if (on_output_) on_output_(stream, {buffer.data(), static_cast<size_t>(count)});
            return static_cast<size_t>(count);
        }
        if (count == 0 || (errno != EAGAIN && errno != EINTR)) pipe = Descriptor();
        return 0;
    }

    // Whatever else comes is from a daemon that it left, perhaps without end.
    void receive_rest(Stream stream, Descriptor& pipe) {
        int waiting = 0;
        ::ioctl(pipe.get(), FIONREAD, &waiting);
        size_t received = 0, count = 0;
        do received += count = receive(stream, pipe);
        while (count > 0 && received <= static_cast<size_t>(waiting));
    }

    Spawned streams_;
    std::string input_;
    size_t written_ = 0;
    Children::OnOutput on_output_;
    bool ended_ = false;
};

// Waits until there is something to do, and does it. True when the wake-up came.
bool go_on(std::span<Conversation> children, const Wake& wake) {
    std::vector<pollfd> waits{wake.wait()};
    for (const Conversation& child : children) std::ranges::copy(child.waits(), std::back_inserter(waits));
    if (::poll(waits.data(), waits.size(), -1) < 0) return false;
    const pollfd* found = &waits[1];
    for (Conversation& child : children) {
        child.go_on(found);
        found += child.waits().size();
    }
    return waits[0].revents != 0;
}

// Reaps the children that nobody waits for, and keeps their pipes empty: a full one would stop them, a closed one end
// them.
class Caretaker {
public:
    void take(Conversation child) {
        if (child.closed()) return;
        child.ignore_output();
        {
            std::scoped_lock lock(mutex_);
            arrived_.push_back(std::move(child));
        }
        wake_.notify();
    }

private:
    static Wake make_wake() {
        auto wake = Wake::create();
        if (!wake) common::bug("no event descriptor: " + wake.error().text);
        return *std::move(wake);
    }

    void work(std::stop_token stop) {
        common::name_this_thread("children");
        const std::stop_callback on_stop(stop, [this] { wake_.notify(); });
        std::vector<Conversation> children;
        while (!stop.stop_requested()) {
            if (go_on(children, wake_)) {
                wake_.clear();
                std::scoped_lock lock(mutex_);
                std::ranges::move(arrived_, std::back_inserter(children));
                arrived_.clear();
            }
            std::erase_if(children, [](const Conversation& child) { return child.closed(); });
        }
    }

    Wake wake_ = make_wake();
    std::mutex mutex_;
    std::vector<Conversation> arrived_;
    std::jthread thread_{[this](std::stop_token stop) { work(stop); }};
};

class StartedChild : public Child {
public:
    StartedChild(Conversation conversation, Descriptor input, Wake wake, Caretaker& caretaker)
        : conversation_(std::move(conversation)),
          process_(conversation_.process()),
          input_(std::move(input)),
          wake_(std::move(wake)),
          caretaker_(caretaker),
          thread_([this](std::stop_token stop) { work(stop); }) {}

    ~StartedChild() override {
        thread_.request_stop();
        thread_.join();
        caretaker_.take(std::move(conversation_));
    }

    int id() const override { return process_.id(); }

    std::optional<Exit> wait(std::stop_token stop) override {
        std::unique_lock lock(mutex_);
        if (!changed_.wait(lock, stop, [this] { return done_; })) return std::nullopt;
        return process_.exit();
    }

    std::optional<Exit> exit() const override { return process_.exit(); }
    void end_tree() override { process_.end_tree(); }
    void end_child() override { process_.end(); }

    bool write(std::string_view text, std::stop_token stop) override {
        const auto guard = input_mutex_.lock(stop);
        return guard && input_ && write_input(process_, input_, text, stop);
    }

    void close_input() override {
        const auto guard = input_mutex_.lock();
        input_ = Descriptor();
    }

private:
    void work(std::stop_token stop) {
        common::name_this_thread("child " + std::to_string(id()));
        const std::stop_callback on_stop(stop, [this] { wake_.notify(); });
        while (!conversation_.ended())
            if (go_on({&conversation_, 1}, wake_)) return;
        conversation_.ignore_output();
        {
            std::scoped_lock lock(mutex_);
            done_ = true;
        }
        changed_.notify_all();
        while (!conversation_.closed())
            if (go_on({&conversation_, 1}, wake_)) return;
    }

    Conversation conversation_;  // the thread's
    Process& process_;

    common::FairMutex input_mutex_;
    Descriptor input_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    bool done_ = false;

    Wake wake_;
    Caretaker& caretaker_;
    std::jthread thread_;
};

common::Failure in_step(std::string_view step, const common::Error& error) {
    return common::fail(std::string(step) + " failed: " + error.text, error.kind);
}

// Of each stream. A program that writes without end must not take all memory until its time is up.
constexpr size_t most_output = 32 * 1024 * 1024;

}  // namespace

struct Children::State {
    const Environment& environment;
    Caretaker caretaker;

    std::stop_source leaving;
    std::mutex mutex;
    std::condition_variable_any changed;
    int runs = 0;  // guarded by mutex
};

Children::Children(const Environment& environment) : state_(std::make_unique<State>(environment)) {
    ignore_broken_pipes();
}

Children::~Children() = default;

common::Result<Output> Children::run(const Command& command, std::stop_token stop, AtStop at_stop) {
    const common::Failure stopped = common::fail("stopped", common::ErrorKind::stopped);
    const std::stop_token leaving = state_->leaving.get_token();
    if (stop.stop_requested() || leaving.stop_requested()) return stopped;
    const auto count = [this](int change) {
        std::scoped_lock lock(state_->mutex);
        state_->runs += change;
        state_->changed.notify_all();
    };
    count(1);
    const common::AtExit counted([&] { count(-1); });
    auto wake = Wake::create();
    if (!wake) return in_step("spawn", wake.error());
    auto spawned = spawn(command, state_->environment.all(), {.input = !command.input.empty(), .outputs = true});
    if (!spawned) return in_step("spawn", spawned.error());

    Output output;
    Conversation child(*std::move(spawned), command.input, [&](Stream stream, std::string_view text) {
        std::string& kept = stream == Stream::output ? output.out : output.error;
        if (kept.size() < most_output) kept += text;
    });
    {
        const std::stop_callback on_stop(stop, [&] { wake->notify(); });
        const std::stop_callback on_leaving(leaving, [&] { wake->notify(); });
        while (!child.ended() && !go_on({&child, 1}, *wake)) {
        }
    }
    if (!child.ended()) {
        if (at_stop == AtStop::end_tree) child.process().end_tree();
        if (at_stop == AtStop::end_child) child.process().end();
        state_->caretaker.take(std::move(child));
        return stopped;
    }
    const auto exit = child.process().reap();
    state_->caretaker.take(std::move(child));
    if (!exit) return in_step("wait", exit.error());
    output.exit = *exit;
    return output;
}

void Children::end_runs(std::stop_token stop) {
    state_->leaving.request_stop();
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, stop, [this] { return state_->runs == 0; });
}

common::Result<std::unique_ptr<Child>> Children::start(const Command& command, OnOutput on_output, bool keep_input) {
    if (keep_input && !command.input.empty()) common::bug("a child's input is either given or kept open");
    TRY(Wake wake, Wake::create());
    TRY(Spawned spawned, spawn(command, state_->environment.all(),
                               {.input = keep_input || !command.input.empty(), .outputs = bool(on_output)}));
    Descriptor input = keep_input ? std::move(spawned.input) : Descriptor();
    Conversation child(std::move(spawned), command.input, [=](Stream stream, std::string_view text) {
        common::guarded([&] { on_output(stream, text); });
    });
    return std::make_unique<StartedChild>(std::move(child), std::move(input), std::move(wake), state_->caretaker);
}

void Children::reap_later(std::unique_ptr<Process> process) {
    Spawned spawned;
    spawned.process = std::move(process);
    state_->caretaker.take(Conversation(std::move(spawned), {}, {}));
}

common::Result<Output> run_with_timeout(Children& children, common::Clock& clock, const Command& command,
                                        std::chrono::seconds limit, std::stop_token stop, AtStop at_stop) {
    const common::TimeLimit time_limit(clock, limit, std::move(stop));
    auto output = children.run(command, time_limit.token(), at_stop);
    if (!output && output.error().kind == common::ErrorKind::stopped && time_limit.passed())
        return common::fail("timed out after " + std::to_string(limit.count()) + "s", common::ErrorKind::timed_out);
    return output;
}

std::string Exit::text() const {
    return code ? "exit code " + std::to_string(*code) : "signal " + std::to_string(signal);
}

std::optional<std::filesystem::path> find_program_on_path(std::string_view path, std::string_view name) {
    for (const std::string_view folder : common::split(path, ':')) {
        const std::filesystem::path program = std::filesystem::path(folder) / name;
        struct stat status;
        if (!folder.empty() && ::stat(program.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
            ::access(program.c_str(), X_OK) == 0)
            return program;
    }
    return std::nullopt;
}

void ignore_broken_pipes() { ::signal(SIGPIPE, SIG_IGN); }

}  // namespace platform
