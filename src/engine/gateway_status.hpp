#pragma once
// How the engine's gateway is connected: WORKSPACE/state/gateway-status.json, and gateway-status.<lane>.json for each
// further lane. Only the engine writes them; a missing or damaged file says nothing. Any thread may call.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "common/clock.hpp"
#include "common/record.hpp"

namespace engine {

struct Engine;

// The file of a lane. Without one, or for "all": the newest, but a fresh one that says "connected" before all others.
// It need not exist.
std::filesystem::path gateway_status_path(const std::filesystem::path& workspace,
                                          const std::optional<std::string>& lane, const common::Clock& clock);
// That of the lane which the user has chosen.
std::filesystem::path active_gateway_status_path(const Engine& engine, const std::filesystem::path& workspace);

struct GatewayState {
    std::string state;  // "connected", "auth_rejected", "reconnecting" or "stale"
    uint64_t age_s = 0;
};
std::optional<GatewayState> read_gateway_state(const std::filesystem::path& file, const common::Clock& clock);

// What became of this device's token after the relay had refused it. At least one member is there.
struct GatewayReenrolment {
    std::optional<bool> pending;
    std::optional<bool> recovered;
    std::optional<bool> refused;
    std::optional<uint64_t> refused_status;
    std::optional<std::string> refused_error;
    bool operator==(const GatewayReenrolment&) const = default;

    static constexpr auto members() {
        return common::members("GatewayReenrolment", common::omitted("pending", &GatewayReenrolment::pending),
                               common::omitted("recovered", &GatewayReenrolment::recovered),
                               common::omitted("refused", &GatewayReenrolment::refused),
                               common::omitted("refused_status", &GatewayReenrolment::refused_status),
                               common::omitted("refused_error", &GatewayReenrolment::refused_error));
    }
};
std::optional<GatewayReenrolment> read_gateway_reenrolment(const std::filesystem::path& file);

}  // namespace engine
