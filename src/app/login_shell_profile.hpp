#pragma once
// The profiles of the user's login shells, which may carry a block that puts our runtimes on the PATH. Only read here.

#include <string>
#include <vector>

#include "platform/environment.hpp"

namespace app {

// The paths of the profiles that carry the block.
std::vector<std::string> query_login_path_profiles(const platform::Environment& environment);

}  // namespace app
