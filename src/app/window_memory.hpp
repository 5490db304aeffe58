#pragma once
// A window opens again as the user left it: where it stood, how large, maximized and so on. Each change is written to
// .window-state.json a moment after the last one; a damaged file counts as none. Any thread may call, but only
// note_change() is for the one that owns the windows.

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "common/record.hpp"
#include "common/wait.hpp"
#include "platform/folders.hpp"
#include "shell/shell.hpp"

namespace app {

class WindowMemory {
public:
    WindowMemory(common::Clock& clock, const platform::Folders& folders, shell::Shell& shell);

    // How to open the window, for all that is known of it. It is remembered from now on; others are not.
    shell::WindowSpec restore(shell::WindowSpec spec);

    void note_change() { changed_.notify(); }
    void save();  // before the windows go

private:
    struct Remembered {
        uint16_t width = 0;  // 0 until it is known
        uint16_t height = 0;
        int16_t x = 0;
        int16_t y = 0;
        bool maximized = false;
        bool fullscreen = false;
        bool visible = false;
        bool decorated = true;

        static constexpr auto members() {
            return common::members(
                "Remembered", common::member("width", &Remembered::width),
                common::member("height", &Remembered::height), common::member("x", &Remembered::x),
                common::member("y", &Remembered::y), common::member("maximized", &Remembered::maximized),
                common::member("fullscreen", &Remembered::fullscreen), common::member("visible", &Remembered::visible),
                common::member("decorated", &Remembered::decorated));
        }
    };

    void save_when_settled(std::stop_token stop);

    common::Clock& clock_;
    const std::filesystem::path file_;
    shell::Shell& shell_;
    common::Signal changed_;
    std::mutex mutex_;  // guards all below
    std::map<std::string, Remembered> windows_;
    std::string saved_;
    std::jthread thread_;
};

}  // namespace app
