#pragma once
// Everything that comes from outside the program. A service gets it by reference; a test builds one of its own, with a
// temporary home, an environment of its own and a clock that it moves by hand.

#include "common/clock.hpp"
#include "platform/children.hpp"
#include "platform/desktop.hpp"
#include "platform/environment.hpp"
#include "platform/folders.hpp"
#include "platform/secrets.hpp"

namespace platform {

struct Host {
    Host(Variables variables, Desktop& desktop) : environment(std::move(variables)), desktop(desktop) {}

    common::Clock clock;
    Environment environment;
    Folders folders{environment};
    Children children{environment};
    Secrets secrets{environment, folders};
    Desktop& desktop;
};

}  // namespace platform
