#pragma once
// A program that shows windows gets a screen and a session bus of its own, so that nobody sees it and it sees nobody.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

// Runs the program anew, by a command that gives it a screen, unless it is there already.
inline void move_to_own_screen(char** arguments,
                               std::vector<const char*> command = {"dbus-run-session", "--", "xvfb-run", "-a"}) {
    if (getenv("QUILL_OWN_SCREEN")) return;
    setenv("QUILL_OWN_SCREEN", "1", 1);
    do command.push_back(*arguments);
    while (*arguments++);
    execvp(command[0], const_cast<char**>(command.data()));
    perror(command[0]);
    exit(1);
}
