#pragma once
// A screen of a test's own, 400 pixels wide and 300 high, without a window manager.

#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <string>

class OwnDisplay {
public:
    OwnDisplay() {
        if (std::fscanf(server_, "%d %d", &process_, &number_) != 2) ADD_FAILURE() << "Xvfb doesn't start";
    }
    ~OwnDisplay() {
        if (process_ > 0) ::kill(process_, SIGTERM);
        ::pclose(server_);
    }
    OwnDisplay(const OwnDisplay&) = delete;

    std::string name() const { return ":" + std::to_string(number_); }

private:
    FILE* const server_ =
        ::popen("echo $$; exec Xvfb -displayfd 1 -screen 0 400x300x24 -nolisten tcp -noreset 2>/dev/null", "r");
    int process_ = 0;
    int number_ = 0;
};
