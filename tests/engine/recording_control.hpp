#pragma once
// Stands in the place of supervision: notes what was to be restarted and why.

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
        return {engine::GatewayRestartOutcome::Kind::restarted};
    }

    std::vector<std::string> restarts;
    common::Result<std::string> outcome = "restarted";
};
