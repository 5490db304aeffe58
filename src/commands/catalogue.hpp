#pragma once
// Every name that a page can call and the windows whose pages may. The whole answer is here: nothing is granted at run
// time.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "shell/call.hpp"

namespace commands {

enum class Windows : uint8_t {
    none,  // known to the program, called by no page
    main,
    main_and_glance,
    main_glance_and_recovery,
    main_glance_and_recording_bar,
    recovery,
};

struct Entry {
    std::string_view name;
    Windows windows;
};

std::span<const Entry> application_commands();
// "plugin:window|show" and the like: what the shell itself does for pages.
std::span<const Entry> shell_operations();

const Entry* find_entry(std::string_view name);

// The origins from which pages of ours come. Every other frame is a stranger.
struct Origins {
    std::string local_ui;                        // "http://localhost:44548"
    std::string own_scheme = "app://localhost";  // the same pages without the local UI server
    std::string recovery = "recovery://localhost";
};

bool is_granted(std::string_view name, const shell::Caller& caller, const Origins& origins);

}  // namespace commands
