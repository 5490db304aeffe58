#pragma once
// Tells the cloud on which computer an account is used, after each sign-in and now and then. Nobody waits for it, and
// only the log says how it went. Any thread may call.

#include <atomic>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "cloud/cloud_calls.hpp"
#include "common/clock.hpp"

namespace cloud {

class DeviceHeartbeat {
public:
    DeviceHeartbeat(engine::Engine& engine, Session& session, CloudCalls& calls, std::string version)
        : engine_(engine), session_(session), calls_(calls), version_(std::move(version)) {}

    void start_device_heartbeat_now();
    void nudge_device_heartbeat();  // starts one unless there was one in the last ten minutes

    void run_device_heartbeat(std::stop_token stop);  // what both start, on the caller's own thread

private:
    engine::Engine& engine_;
    Session& session_;
    CloudCalls& calls_;
    const std::string version_;  // of the program
    std::mutex mutex_;
    std::optional<common::Instant> last_start_;
    std::atomic<bool> success_logged_ = false;            // since the last failure
    std::atomic<bool> missing_workspace_logged_ = false;  // ever
};

}  // namespace cloud
