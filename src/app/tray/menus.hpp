#pragma once
// The menu of the icon in the tray, and the bar above the main window's page, which is made once. Each section of the
// menu gives its rows from how things are now; the whole is made anew every few seconds and after every click, and
// shown when it is another. Any thread may call; nothing waits.

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "app/tray/rows.hpp"
#include "app/updates/updates.hpp"
#include "common/watch.hpp"
#include "engine/config_script.hpp"
#include "engine/engine_updates.hpp"
#include "engine/model_switch.hpp"
#include "health/developer_mode.hpp"
#include "shell/shell.hpp"
#include "supervision/supervision.hpp"

namespace app {

class Menus {
public:
    // What the rest of the program does for them. There is no row for what is missing.
    struct Actions {
        std::function<void()> show_window = {};
        std::function<void()> reload_window = {};
        std::function<void()> close_window = {};
        std::function<void()> restart = {};  // of the program; the engine goes on
        std::function<void(std::stop_token)> quit = {};
        std::function<void()> quit_and_keep_engine = {};
        // A page of the engine's own, by what follows the address: "" or "#schedules".
        std::function<common::Result<>(const std::string& route)> open_dashboard = {};
        std::function<common::Result<>()> open_repair = {};
        std::function<void()> open_agents = {};
        std::function<std::optional<std::string>()> describe_agents = {};  // none when there is nothing to tell
        health::DeveloperMode* developer_mode = nullptr;
        // "Alt+Shift+V" for "toggle_voice", as it is registered; "–" where it is not ours.
        std::function<std::string(std::string_view action)> shortcut = {};
    };
    Menus(engine::Engine& engine, supervision::Supervision& supervision, engine::ModelSwitch& model_switch,
          Updates& updates, shell::Shell& shell, Actions actions);

    const shell::Menu& window_menu() const { return window_rows_.menu(); }
    void start();  // shows the icon in the tray
    void end();    // takes it away for good
    void click(const std::string& id);
    void refresh() { watch_.wake(); }  // something that they tell has changed

private:
    // What the rows tell of the agent.
    struct Seen {
        std::optional<std::string> model = {};
        bool runs_codex = false;
        bool is_presenting = false;
        bool has_connection = false;
        bool has_loop = false;
        engine::EngineUpdateState update = {};
    };
    Seen look() const;
    void update(const Seen& seen);

    Rows window_rows() const;
    Rows tray_rows(const Seen& seen) const;
    void add_console_rows(Rows& rows) const;
    void add_engine_update_rows(Rows& rows, const engine::EngineUpdateState& update) const;
    void add_loop_rows(Rows& rows) const;
    void add_mode_rows(Rows& rows, const Seen& seen) const;
    void add_core_rows(Rows& rows) const;
    void add_shortcut_rows(Rows& rows) const;
    void add_developer_rows(Rows& rows, health::DeveloperMode& mode) const;
    void open_folder(const std::string& what, const std::optional<std::filesystem::path>& folder) const;

    void tell(const std::string& label, const common::Result<std::string>& outcome) const;

    engine::Engine& engine_;
    supervision::Supervision& supervision_;
    engine::ModelSwitch& model_switch_;
    Updates& updates_;
    shell::Shell& shell_;
    const Actions actions_;
    const Rows window_rows_;
    mutable engine::DerivedValue<std::filesystem::path> core_settings_;  // whose script need not run every time

    std::mutex mutex_;  // guards what follows
    Rows tray_rows_;
    bool ended_ = false;

    common::Watch watch_;
};

}  // namespace app
