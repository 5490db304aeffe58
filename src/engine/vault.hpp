#pragma once
// The engine's vault, in which it keeps secrets by name: "KESTREL_ROOM_TOKEN". A script of the engine is its only door,
// which costs the start of a process each time and takes 15 s at most. A value goes there on the script's standard
// input and comes back on its output, never in arguments. Only some scripts run at once, the others' callers wait.
// Failures are sentences for the user. Any thread may call.

#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "common/result.hpp"
#include "common/secret.hpp"
#include "engine/scripts.hpp"

namespace commands {
class Table;
}

namespace engine {

class Vault {
public:
    explicit Vault(Scripts& scripts) : scripts_(scripts) {}

    static bool is_valid_key(std::string_view key);  // ASCII letters, digits and "_", no digit first

    common::Result<std::vector<std::string>> names(std::stop_token stop);
    common::Result<std::optional<common::Secret>> get(const std::string& key, std::stop_token stop);  // none: not there
    // Never an empty one. Gives what the script says about it, which may be nothing.
    common::Result<std::string> set(const std::string& key, const common::Secret& value, std::stop_token stop);
    common::Result<> remove(const std::string& key, std::stop_token stop);  // also when it is not there

    void add_commands(commands::Table& table);

private:
    common::Result<platform::Output> run(std::vector<std::string> arguments, std::stop_token stop,
                                         std::string input = {});

    Scripts& scripts_;
    std::mutex mutex_;
    std::condition_variable_any ended_;
    size_t running_ = 0;
};

}  // namespace engine
