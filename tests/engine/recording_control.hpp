#pragma once
// Stands in the place of supervision: notes what was to be restarted and why, and who was said to be signed in.

#include <mutex>
#include <string>
#include <vector>

#include "engine/agent_control.hpp"

class RecordingControl : public engine::AgentControl {
public:
    common::Result<std::string> restart_core(const engine::CoreRestartWish& wish, std::stop_token) override {
        restarts.push_back("core: " + wish.reason);
        return outcome;
    }
    engine::GatewayRestartOutcome restart_gateway(std::stop_token) override {
        restarts.push_back("gateway");
        return gateway;
    }
    std::string retry_engine_start(const std::optional<std::string>& reason) override {
        restarts.push_back("engine: " + reason.value_or(""));
        return "";
    }
    std::shared_ptr<void> stop_engine() override {
        restarts.push_back("stop");
        return {this, [](RecordingControl* control) { control->restarts.push_back("may start"); }};
    }
    void push_cloud_session(const std::string& label, const std::optional<engine::CloudSessionInfo>& session,
                            std::optional<uint64_t> expected_generation) override {
        std::scoped_lock lock(mutex_);
        if (expected_generation && *expected_generation != told_.size()) return;
        told_.push_back(label + ": " + (session ? session->user_id + " " + session->token.reveal() : "nobody"));
    }
    uint64_t sidecar_relay_generation() const override {
        std::scoped_lock lock(mutex_);
        return told_.size();
    }
    void on_sidecar_start(std::function<void()> tell) override { sidecar_starts = std::move(tell); }

    std::vector<std::string> told() const {
        std::scoped_lock lock(mutex_);
        return told_;
    }

    std::function<void()> sidecar_starts;
    std::vector<std::string> restarts;
    common::Result<std::string> outcome = "restarted";
    engine::GatewayRestartOutcome gateway{engine::GatewayRestartOutcome::Kind::restarted};

private:
    mutable std::mutex mutex_;
    std::vector<std::string> told_;
};
