#include "app/operations/operations.hpp"

namespace app {
namespace {

using Texts = std::vector<std::string>;

// The combinations that pages have asked for.
class PageShortcuts {
public:
    PageShortcuts(common::Tasks& tasks, platform::Shortcuts* shortcuts) : tasks_(tasks), shortcuts_(shortcuts) {}

    common::Result<> add(const Texts& texts, const shell::ChannelHandle& handler) {
        std::scoped_lock lock(mutex_);
        if (!shortcuts_) return common::fail("this desktop gives programs no shortcuts");
        forget([](const shell::ChannelHandle& channel) { return !channel->open(); });  // their page is gone
        for (const std::string& text : texts) {
            TRY(const platform::Shortcut shortcut, platform::parse_shortcut(text));
            const auto on_press = [&tasks = tasks_, text, handler] {
                tasks.run_in_order("shortcuts of pages", "shortcut", [=](std::stop_token stop) {
                    handler->send(common::Json::Object{{"shortcut", text}, {"state", "Pressed"}}, stop);
                });
            };
            if (const auto taken = shortcuts_->grab(shortcut, on_press); !taken)
                return common::fail(text + ": " + taken.error().text);
            taken_[shortcut] = handler;
        }
        return {};
    }
    common::Result<> remove(const Texts& texts) {
        std::scoped_lock lock(mutex_);
        for (const std::string& text : texts) {
            TRY(const platform::Shortcut shortcut, platform::parse_shortcut(text));
            if (taken_.erase(shortcut)) shortcuts_->release(shortcut);
        }
        return {};
    }
    void remove_all() {
        std::scoped_lock lock(mutex_);
        forget([](const shell::ChannelHandle&) { return true; });
    }
    common::Result<bool> has(const std::string& text) {
        TRY(const platform::Shortcut shortcut, platform::parse_shortcut(text));
        std::scoped_lock lock(mutex_);
        return taken_.contains(shortcut);
    }

private:
    void forget(bool (*is_meant)(const shell::ChannelHandle&)) {
        std::erase_if(taken_, [&](const auto& entry) {
            if (!is_meant(entry.second)) return false;
            shortcuts_->release(entry.first);
            return true;
        });
    }

    common::Tasks& tasks_;
    platform::Shortcuts* const shortcuts_;
    std::mutex mutex_;
    std::map<platform::Shortcut, shell::ChannelHandle> taken_;
};

}  // namespace

void add_shortcut_operations(commands::Table& table, common::Tasks& tasks, platform::Shortcuts* shortcuts) {
    const auto pages = std::make_shared<PageShortcuts>(tasks, shortcuts);
    for (const std::string name : {"register", "register_all"})
        table.add(
            "plugin:global-shortcut|" + name, {"shortcuts", "handler"},
            [pages](const Texts& texts, const shell::ChannelHandle& handler) { return pages->add(texts, handler); });
    table.add("plugin:global-shortcut|unregister", {"shortcuts"},
              [pages](const Texts& texts) { return pages->remove(texts); });
    table.add("plugin:global-shortcut|unregister_all", {}, [pages] { pages->remove_all(); });
    table.add("plugin:global-shortcut|is_registered", {"shortcut"},
              [pages](const std::string& text) { return pages->has(text); });
}

}  // namespace app
