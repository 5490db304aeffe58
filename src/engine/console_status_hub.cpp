#include "engine/console_status_hub.hpp"

#include "common/bug.hpp"

namespace engine {

using namespace std::chrono_literals;
using common::ErrorKind;

constexpr const char* changed_event = "console-status-changed";

ConsoleStatusHub::ConsoleStatusHub(common::Clock& clock, shell::Events& events, Build build, Finish finish)
    : clock_(clock),
      events_(events),
      build_(std::move(build)),
      finish_(std::move(finish)),
      thread_([this](std::stop_token stop) { sample(std::move(stop)); }) {}

common::Result<ConsoleStatus> ConsoleStatusHub::compose_console_status(std::stop_token stop) {
    const common::Instant now = clock_.now();
    std::optional<Snapshot> snapshot;
    {
        std::scoped_lock lock(mutex_);
        last_request_ = now;
        snapshot = latest_;
    }
    if (!snapshot || now - snapshot->taken_at >= 1500ms) wanted_.notify();
    if (!snapshot || now - snapshot->taken_at >= 12s) {
        TRY(snapshot, wait_for_snapshot(now, std::move(stop)));
    }
    return finish_(std::move(snapshot->status), clock_.now() - snapshot->taken_at);
}

common::Result<ConsoleStatusHub::Snapshot> ConsoleStatusHub::wait_for_snapshot(common::Instant asked_at,
                                                                               std::stop_token stop) {
    const common::TimeLimit limit(clock_, 20s, std::move(stop));
    std::unique_lock lock(mutex_);
    if (changed_.wait(lock, limit.token(), [&] { return latest_ && latest_->taken_at >= asked_at; })) return *latest_;
    if (limit.passed()) return common::fail("console_status probe timed out", ErrorKind::timed_out);
    return common::fail("status sampler stopped", ErrorKind::stopped);
}

void ConsoleStatusHub::reset() {
    {
        std::scoped_lock lock(mutex_);
        latest_.reset();
        ++resets_;
    }
    wanted_.notify();
}

bool ConsoleStatusHub::is_idle() {
    if (events_.is_heard(changed_event)) return false;
    std::scoped_lock lock(mutex_);
    return !last_request_ || clock_.now() - *last_request_ >= 15s;
}

void ConsoleStatusHub::take_snapshot(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const uint64_t resets = resets_;
    lock.unlock();
    ConsoleStatus status = build_(std::move(stop));
    lock.lock();
    if (resets == resets_) latest_ = {std::move(status), clock_.now()};
    changed_.notify_all();
}

void ConsoleStatusHub::tell_change() {
    if (!events_.is_heard(changed_event)) return told_.clear();
    std::unique_lock lock(mutex_);
    if (!latest_) return;
    ConsoleStatus status = latest_->status;
    lock.unlock();
    status = finish_(std::move(status), {});
    status.gateway_sample_age_s.reset();  // which is another every time
    std::string text = common::write_json(common::encode(status));
    if (text == told_) return;
    told_ = std::move(text);
    events_.emit(changed_event, {});
}

void ConsoleStatusHub::sample(std::stop_token stop) {
    common::name_this_thread("core status");
    while (wanted_.wait(stop))
        while (!stop.stop_requested() && !is_idle()) {
            common::guarded([&] {
                take_snapshot(stop);
                tell_change();
            });
            clock_.sleep(1s, stop);
            wanted_.wait(common::TimeLimit(clock_, 3s, stop).token());
        }
}

void ConsoleStatusHub::add_commands(commands::Table& table) {
    table.add("console_status", {}, this, &ConsoleStatusHub::compose_console_status);
}

}  // namespace engine
