#pragma once
// Runs the room app's server beside this file for a test.

#include <signal.h>

#include <cstdio>
#include <stdexcept>
#include <string>

#include "../common/tests_folder.hpp"

class RoomApp {
public:
    RoomApp() : output_(::popen(("exec node " + (tests_folder() / "chat/room_app.mjs").string()).c_str(), "re")) {
        int port = 0;
        if (!output_ || ::fscanf(output_, "%d %d", &process_, &port) != 2) throw std::runtime_error("no room app");
        address_ = "http://127.0.0.1:" + std::to_string(port);
    }
    ~RoomApp() {
        ::kill(process_, SIGTERM);
        ::pclose(output_);
    }
    RoomApp(const RoomApp&) = delete;

    const std::string& address() const { return address_; }

private:
    FILE* const output_;
    pid_t process_ = 0;
    std::string address_;
};
