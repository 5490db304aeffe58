#include "app/hotkeys.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

namespace app {
namespace {

using namespace std::chrono_literals;
using common::Json;
using platform::Shortcut;

struct HotkeySpec {
    std::string key;
    std::vector<std::string> modifiers;

    static constexpr auto members() {
        return common::members("HotkeySpec", common::required("key", &HotkeySpec::key),
                               common::member("modifiers", &HotkeySpec::modifiers));
    }
};
using Specs = std::map<std::string, HotkeySpec>;

struct Entry {
    std::string action;
    std::string key;
    std::vector<std::string> modifiers;

    static constexpr auto members() {
        return common::members("Entry", common::required("action", &Entry::action),
                               common::required("key", &Entry::key), common::member("modifiers", &Entry::modifiers));
    }
};

common::Result<Specs> parse_specs(const std::string& text) {
    TRY(const Json json, common::parse_json(text));
    const auto entries = common::decode<std::vector<Entry>>(json);
    if (!entries) return common::decode<Specs>(json);
    Specs specs;
    for (const Entry& entry : *entries) specs[entry.action] = {entry.key, entry.modifiers};
    return specs;
}

Specs read_specs(const std::vector<std::filesystem::path>& files) {
    Specs all;
    for (const auto& file : files) {
        const auto text = platform::read_file(file);
        if (!text) continue;
        const auto specs = parse_specs(*text);
        if (!specs)
            common::log("hotkeys: " + file.string() +
                        " is neither an array of {key,modifiers,action} nor an action->spec map — ignoring this "
                        "file (other sources still apply)");
        else
            for (const auto& [action, spec] : *specs) all[action] = spec;
    }
    return all;
}

Shortcut choose_shortcut(const HotkeyAction& action, const Specs& specs) {
    const auto spec = specs.find(action.name);
    if (spec != specs.end() && !action.fixed) {
        std::string text;
        for (const std::string& written : spec->second.modifiers) {
            const std::string modifier = common::lower_ascii(common::trim(written));
            if (platform::is_modifier(modifier))
                text += modifier + "+";
            else
                common::log("hotkeys: ignoring unknown modifier " + modifier);
        }
        const auto shortcut = platform::parse_shortcut(text + spec->second.key);
        if (shortcut) return *shortcut;
        common::log("hotkeys: bad spec for " + action.name + ", using default " + action.standard);
    }
    return *platform::parse_shortcut(action.standard);
}

}  // namespace

Hotkeys::Hotkeys(platform::Host& host, common::Tasks& tasks, platform::Shortcuts* shortcuts,
                 std::vector<HotkeyAction> actions)
    : host_(host), tasks_(tasks), shortcuts_(shortcuts), actions_(std::move(actions)) {}

void Hotkeys::load(const std::optional<std::filesystem::path>& workspace) {
    if (!shortcuts_) return common::log("hotkeys: this desktop gives programs no key combinations");
    std::vector<std::filesystem::path> files;
    if (workspace) files.push_back(*workspace / "state/hotkeys.json");
    files.push_back(host_.folders.home_dir() / ".config/kestrel/hotkeys.json");
    const Specs specs = read_specs(files);
    {
        std::scoped_lock lock(mutex_);
        for (const HotkeyAction& action : actions_) {
            const Shortcut shortcut = choose_shortcut(action, specs);
            const auto grabbed = shortcuts_->grab(shortcut, action.run);
            bindings_.push_back({&action, shortcut, !grabbed});
            if (!grabbed)
                common::log("hotkeys: could not register " + shortcut.text() + " (" + grabbed.error().text +
                            ") — likely held by another app");
        }
    }
    const auto missing = held();
    if (missing.empty()) return;
    common::log("hotkeys: " + std::to_string(missing.size()) +
                " combo(s) held by another app (e.g. Kestrel.app), not registered: [\"" +
                common::join(missing, "\", \"") + "\"]");
    tasks_.run("hotkeys", [this](std::stop_token stop) {
        while (host_.clock.sleep(3s, stop) && !retry().empty()) {
        }
    });
}

std::vector<std::string> Hotkeys::held() const {
    std::scoped_lock lock(mutex_);
    std::vector<std::string> labels;
    for (const Binding& binding : bindings_)
        if (binding.held) labels.push_back(platform::parse_shortcut(binding.action->standard)->text());
    return labels;
}

std::vector<std::string> Hotkeys::retry() {
    {
        std::scoped_lock lock(mutex_);
        for (Binding& binding : bindings_)
            if (binding.held) binding.held = !shortcuts_->grab(binding.shortcut, binding.action->run);
    }
    return held();
}

std::string Hotkeys::keys_of(std::string_view action) const {
    std::scoped_lock lock(mutex_);
    const auto found =
        std::ranges::find_if(bindings_, [&](const Binding& binding) { return binding.action->name == action; });
    return found == bindings_.end() || found->held ? "–" : found->shortcut.text();
}

void Hotkeys::add_commands(commands::Table& table) {
    table.add("get_held_hotkeys", {}, this, &Hotkeys::held);
    table.add("retry_hotkeys", {}, this, &Hotkeys::retry);
}

}  // namespace app
