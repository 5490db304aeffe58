#pragma once

#include <string>

namespace engine {
struct Engine;
}

namespace health {

// That of the chat server which the user is signed in to, or the maker's own. Any thread may call.
std::string chat_domain(const engine::Engine& engine);

}  // namespace health
