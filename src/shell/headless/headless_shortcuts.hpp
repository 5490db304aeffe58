#pragma once
// The desktop's key combinations without a keyboard: tests press them, and say which ones another program holds.

#include <set>

#include "platform/shortcuts.hpp"

namespace shell {

class HeadlessShortcuts : public platform::Shortcuts {
public:
    explicit HeadlessShortcuts(const std::vector<std::string>& held = {}) {
        for (const std::string& text : held) held_.insert(parse(text));
    }

    void press(const std::string& text) { Shortcuts::press(parse(text)); }
    void free(const std::string& text) {
        std::scoped_lock lock(mutex_);
        held_.erase(parse(text));
    }

private:
    static platform::Shortcut parse(const std::string& text) { return platform::parse_shortcut(text).value_or({}); }

    common::Result<> take(const platform::Shortcut& shortcut) override {
        std::scoped_lock lock(mutex_);
        if (held_.contains(shortcut)) return common::fail("another program has it");
        return {};
    }
    void give_back(const platform::Shortcut&) override {}

    std::mutex mutex_;
    std::set<platform::Shortcut> held_;
};

}  // namespace shell
