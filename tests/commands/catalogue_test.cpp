#include "commands/catalogue.hpp"

#include <gtest/gtest.h>

#include <algorithm>

namespace commands {
namespace {

const Origins origins{.local_ui = "http://localhost:44548"};

bool grants_any(std::span<const Entry> entries, const std::string& window, const std::string& origin) {
    return std::ranges::any_of(entries, [&](const Entry& entry) {
        return is_granted(entry.name, {window, origin}, origins);
    });
}

TEST(Catalogue, GrantsEachWindowItsCommandsFromItsOwnPagesOnly) {
    struct Case {
        std::string window;
        std::string origin;
        bool commands;
        bool operations;
    };
    const Case cases[] = {
        {"main", "app://localhost", true, true},
        {"main", "http://localhost:44548", true, true},
        {"main", "recovery://localhost", false, false},
        {"main", "http://localhost:44549", false, false},
        {"main", "null", false, false},  // a sandboxed frame within our page
        {"glance", "app://localhost", true, true},
        {"glance", "http://localhost:44548", true, true},
        {"recovery", "app://localhost", true, false},
        {"recovery", "recovery://localhost", true, false},
        {"recovery", "http://recovery.localhost", true, false},
        {"recovery", "http://localhost:44548", false, false},
        {"recording-bar", "app://localhost", false, true},
        {"recording-bar", "http://localhost:44548", false, true},
        {"Main", "http://localhost:44548", false, false},
        {"main2", "http://localhost:44548", false, false},
        {"roomapp-1", "http://localhost:44548", false, false},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.window + " at " + expected.origin);
        EXPECT_EQ(grants_any(application_commands(), expected.window, expected.origin), expected.commands);
        EXPECT_EQ(grants_any(shell_operations(), expected.window, expected.origin), expected.operations);
    }
}

TEST(Catalogue, TellsTheWindowsApart) {
    struct Case {
        std::string name;
        std::string windows;  // those that may call it
    };
    const Case cases[] = {
        {"wayfarer_status", "main glance "},
        {"recording_bar_hide", "main glance "},
        {"bunting_local_install", "main "},
        {"account_deletion_request", "main "},
        {"recovery_chat_send", "recovery "},
        {"cloud_login_start", "main glance recovery "},
        {"cloud_login_mint", "main glance "},
        {"open_dashboard", ""},
        {"set_restart_core_on_update", ""},
        {"plugin:event|listen", "main glance recording-bar "},
        {"plugin:window|start_dragging", "main glance recording-bar "},
        {"plugin:window|close", "main glance "},
        {"plugin:window|destroy", ""},
        {"plugin:shell|kill", ""},
        {"plugin:fs|read_text_file", ""},
        {"plugin:opener|open_path", ""},
        {"plugin:updater|install", ""},
        {"wayfarer-status", ""},
    };
    for (const Case& expected : cases) {
        std::string windows;
        for (const std::string window : {"main", "glance", "recovery", "recording-bar"})
            if (is_granted(expected.name, {window, "app://localhost"}, origins)) windows += window + " ";
        EXPECT_EQ(windows, expected.windows) << expected.name;
    }
}

}  // namespace
}  // namespace commands
