#pragma once
// One running program a user. A second start hands its arguments to the first and ends, before it has written anything.

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "platform/file_lock.hpp"

namespace app {

struct Start {
    std::vector<std::string> arguments;  // without the program's own name
    std::string folder;
    std::string activation = {};  // by which the desktop lets a window come to the front
};

class SingleInstance {
public:
    // Null when another instance runs and has taken over this start.
    static common::Result<std::unique_ptr<SingleInstance>> claim(const std::filesystem::path& folder,
                                                                 const Start& start, common::Clock& clock);
    ~SingleInstance();

    // Called for every later start, on a thread of its own. Those that came before are delivered now. False refuses it:
    // then it waits until this instance has ended.
    void listen(std::function<bool(const Start&)> on_start);

private:
    SingleInstance(platform::FileLock lock, int socket) : lock_(std::move(lock)), socket_(socket) {}

    const platform::FileLock lock_;  // the system lets go of it whatever happens
    const int socket_;
    std::jthread thread_;
};

}  // namespace app
