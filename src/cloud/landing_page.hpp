#pragma once
// What the browser shows when it comes back from a sign-in. `text` may hold HTML. The browser keeps no copy, for the
// page's address holds a code.

#include <string>
#include <string_view>

#include "net/loopback_server.hpp"

namespace cloud {

net::Response page(std::string_view heading, std::string_view text, std::string status);

}  // namespace cloud
