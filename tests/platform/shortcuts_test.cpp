#include "platform/shortcuts.hpp"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(Shortcut, IsReadAsPeopleWriteIt) {
    for (const auto& [written, text] : {
             std::pair("alt+shift+space", "Alt+Shift+Space"),
             std::pair("SHIFT+ALT+v", "Alt+Shift+V"),
             std::pair("Control + f9", "Ctrl+F9"),
             std::pair("cmd+option+Enter", "Alt+Super+Return"),
             std::pair("ctrl+,", "Ctrl+Comma"),
             std::pair("F5", "F5"),
             std::pair("hyper+C", "none"),
             std::pair("alt+nokey", "none"),
             std::pair("alt+", "none"),
             std::pair("", "none"),
         }) {
        const auto shortcut = parse_shortcut(written);
        EXPECT_EQ(shortcut ? shortcut->text() : "none", text) << written;
    }
}

}  // namespace
}  // namespace platform
