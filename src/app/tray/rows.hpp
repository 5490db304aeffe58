#pragma once
// A menu under construction, together with what its items do. An item without an action is left out, so that a menu
// never offers what the program cannot do; and no two lines stand together where everything between them is left out.

#include <functional>
#include <map>
#include <stop_token>
#include <string>

#include "shell/menu.hpp"

namespace app {

class Rows {
public:
    using Action = std::function<void(std::stop_token)>;

    void add(std::string id, std::string text, Action action, char control_key = 0);
    void add(std::string id, std::string text, std::function<void()> action, char control_key = 0);
    void tell(std::string id, std::string text);  // only says something
    void open(std::string text, Rows rows, bool enabled = true, std::string id = {});
    void separate();

    const shell::Menu& menu() const { return menu_; }
    Action action(const std::string& id) const;  // null when there is none

private:
    void append(shell::MenuItem item);

    shell::Menu menu_;
    bool separated_ = false;  // the next item
    std::map<std::string, Action> actions_;
};

}  // namespace app
