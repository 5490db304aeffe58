#pragma once
// Who carries his computer home leaves the office's proxies behind, but what runs keeps the variables of its start. So
// this looks each minute which proxies there are now, and restarts a gateway that has others. The core is never
// restarted for that: as long as it has others, the pages hear "network-changed" with true. Any thread may call.

#include "common/watch.hpp"
#include "platform/environment.hpp"
#include "supervision/gateway_restart.hpp"
#include "supervision/sidecar.hpp"

namespace supervision {

class WayOut {
public:
    WayOut(engine::Engine& engine, Sidecar& sidecar, GatewayRestart& gateway);

    void start();  // to be called once

private:
    void look_at_gateway(std::stop_token stop);
    void look_at_core();
    bool has_other_proxies(int process);

    engine::Engine& engine_;
    Sidecar& sidecar_;
    GatewayRestart& gateway_;
    platform::Variables proxies_;  // for which the gateway was restarted last
    int restarts_ = 0;             // for these
    bool is_core_behind_ = false;
    common::Watch gateway_watch_;
    common::Watch core_watch_;
};

}  // namespace supervision
