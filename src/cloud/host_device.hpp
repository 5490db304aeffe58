#pragma once
// The identifier by which others know this computer: a random one, made when it is first asked for, and kept in the
// program's data folder. Other programs of ours may make it at the same moment; all get the same one. Any thread may
// call.

#include <optional>
#include <stop_token>
#include <string>

#include "platform/host.hpp"

namespace cloud {

common::Result<std::string> mint_host_device_id(platform::Host& host, std::stop_token stop);
// The same for whoever can do without; the log says why there is none.
std::optional<std::string> load_host_device_id(platform::Host& host, std::stop_token stop);
// "match", "different", or "unknown" where one of them is missing or no such identifier. Makes none.
std::string compare_host_device_id(platform::Host& host, const std::string& candidate);

}  // namespace cloud
