#pragma once
// What a menu shows: a value, which is made anew whenever something in it is another.

#include <string>
#include <vector>

namespace shell {

struct MenuItem {
    std::string id = {};    // comes back with a click
    std::string text = {};  // none for a line between others
    bool enabled = true;
    std::vector<MenuItem> items = {};  // of the menu that it opens
    // Ctrl and this letter do the same in the window, unless its page takes them.
    char control_key = 0;

    bool operator==(const MenuItem&) const = default;
};
using Menu = std::vector<MenuItem>;

}  // namespace shell
