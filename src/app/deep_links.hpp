#pragma once
// Links to this program, such as wayfarer://room, which reach it as arguments. Pages get each; a login link carries a
// token, of which the log tells only the length. Any thread may call.

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "shell/events.hpp"
#include "state/addresses.hpp"

namespace app {

bool is_deep_link(std::string_view argument, const state::Addresses& addresses);

class DeepLinks {
public:
    DeepLinks(const state::Addresses& addresses, shell::Events& events, std::function<void()> show_main_window)
        : addresses_(addresses), events_(events), show_main_window_(std::move(show_main_window)) {}

    void open(const std::vector<std::string>& arguments);  // those among them that are links
    // The last ones, for a page that was not there yet.
    std::optional<std::vector<std::string>> current() const;

private:
    void log(const std::string& link) const;

    const state::Addresses& addresses_;
    shell::Events& events_;
    const std::function<void()> show_main_window_;
    mutable std::mutex mutex_;
    std::optional<std::vector<std::string>> current_;
};

}  // namespace app
