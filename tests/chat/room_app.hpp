#pragma once
// Runs the room app's server beside this file for a test. With "https" it has a certificate that nobody trusts.

#include <signal.h>

#include <cstdio>
#include <stdexcept>
#include <string>

#include "../common/temporary_folder.hpp"
#include "../common/tests_folder.hpp"

class RoomApp {
public:
    explicit RoomApp(const std::string& scheme = "http") {
        std::string command = "exec node \"" + (tests_folder() / "chat/room_app.mjs").string() + "\"";
        if (scheme == "https")
            command =
                "cd " + folder_.path().string() +
                " && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=localhost "
                "-keyout key.pem -out certificate.pem 2>/dev/null; " +
                command + " " + folder_.path().string();
        output_ = ::popen(command.c_str(), "re");
        int port = 0;
        if (!output_ || ::fscanf(output_, "%d %d", &process_, &port) != 2) throw std::runtime_error("no room app");
        address_ = scheme + "://localhost:" + std::to_string(port);
    }
    ~RoomApp() {
        ::kill(process_, SIGTERM);
        ::pclose(output_);
    }
    RoomApp(const RoomApp&) = delete;

    const std::string& address() const { return address_; }
    std::filesystem::path certificate() const { return folder_ / "certificate.pem"; }

private:
    const TemporaryFolder folder_;
    FILE* output_ = nullptr;
    pid_t process_ = 0;
    std::string address_;
};
