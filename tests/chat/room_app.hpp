#pragma once
// Runs the room app's server beside this file for a test.

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <stdexcept>
#include <string>

#include "../common/tests_folder.hpp"
#include "common/text.hpp"

class RoomApp {
public:
    RoomApp() {
        // It ends when the pipe does, with the test at the latest.
        int output[2];
        if (::pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
        const std::string command =
            "exec node " + (tests_folder() / "chat/room_app.mjs").string() + " >&" + std::to_string(output[1]);
        ::fcntl(output[1], F_SETFD, 0);
        server_ = ::popen(command.c_str(), "we");
        ::close(output[1]);
        FILE* const reader = ::fdopen(output[0], "r");
        char port[16] = "";
        if (!::fgets(port, sizeof port, reader)) throw std::runtime_error("no room app");
        ::fclose(reader);
        address_ = "http://127.0.0.1:" + std::string(common::trim(port));
    }
    ~RoomApp() { ::pclose(server_); }
    RoomApp(const RoomApp&) = delete;

    const std::string& address() const { return address_; }

private:
    FILE* server_ = nullptr;
    std::string address_;
};
