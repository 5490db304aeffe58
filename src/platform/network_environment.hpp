#pragma once
// How the program's children reach the network: through the proxy that the user's desktop uses, unless the program's
// own environment names one already. Proxies are logged as host and port only. Any thread may call it.

#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "common/json.hpp"
#include "common/wait.hpp"
#include "platform/host.hpp"

namespace platform {

using ChildEnvPairs = std::vector<std::pair<std::string, std::string>>;

class NetworkEnvironment {
public:
    explicit NetworkEnvironment(Host& host) : host_(host), cache_(host.clock, std::chrono::seconds(5)) {}

    // The proxy variables to set for a child, on top of those that it inherits. Computed anew after 5 s; that may take
    // 2 s.
    ChildEnvPairs resolve_proxy_env(std::stop_token stop = {});

    // Computes them in the background, so that the first child need not wait. To be called once.
    void warm_up();

    // Which proxy variables the program has: {"proxy": {"https": true, …}}.
    common::Json diagnostics_section() const;

private:
    Host& host_;
    common::Cached<ChildEnvPairs> cache_;
    std::string logged_;  // the last summary; of whoever computes for the cache
    std::jthread warm_up_;
};

// A proxy variable counts in capitals or, when that has no value, in small letters.
std::optional<std::string> proxy_variable(const Environment& environment, std::string_view name);
bool env_var_present(const Environment& environment, std::string_view name);

// The data of a value in what `reg query` prints; empty when the line has none.
std::optional<std::string> read_registry_value(std::string_view output, std::string_view name);

// Host and port of a proxy's address, without user and password.
std::string_view proxy_host(std::string_view url);

}  // namespace platform
