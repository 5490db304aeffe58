// redlamp: a mark in the tray, for as long as it runs. Whoever records the screen starts it and ends it.

#include "redlamp/recording_mark.hpp"

int main() {
    const platform::TrayIcon mark(redlamp::recording_mark());
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}
