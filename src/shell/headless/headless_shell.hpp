#pragma once
// The recording shell: no windows, but the same calls, channels and events. It reads one JSON object a line from its
// input, which plays the page, the user and the desktop, and writes one a line.
//
// clang-format off
//     → {"id":1,"invoke":"ui_log","args":{"event":"hello"}}    "window" is "main", "origin" the local UI's, unless given
//     ← {"id":1,"result":null}                                 or {"id":1,"error":"…"}
//     → {"id":2,"invoke":"core_terminal_attach","args":{"rows":24,"cols":80,"onOutput":"channel:7"}}
//     ← {"channel":7,"message":[27,91,72]}
//     → {"do":"close"}                                         also: reload, crash, advance ("ms"), second_start ("args"),
//                                                              panic ("text"), which makes a thread fail, press and
//                                                              free ("shortcut"), and quit
//     ← {"desktop":"window","window":"main","action":"hide"}   also: open_url, reveal
//     ← {"desktop":"notification","id":3,"title":"…","can_click":true}
//     → {"do":"click","id":3}                                  counts once; one that is not clicked waits for nothing
//     ← {"desktop":"dialog","id":4,"buttons":["Yes","No"]}
//     ← {"desktop":"tray","menu":[{"id":"tray-show","text":"Open Tessel"},{"separator":true},{"text":"Model","items":[…]}]}
//     → {"do":"menu","item":"tray-show"}                       without "item": the tray's icon
//     → {"do":"tray","shown":false}                            the desktop loses its tray, or has one again
//     → {"do":"picture","file":"/tmp/p.png","scale":2}         what the main window shows from then on
//     → {"do":"answer","id":4,"button":1}                      or "paths" where files are asked for; neither: closed
// clang-format on
//
// Dialogs and notifications are counted together, from 1.

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "common/clock.hpp"
#include "platform/desktop.hpp"
#include "shell/shell.hpp"

namespace shell {

class HeadlessShell : public Shell, public platform::Desktop {
public:
    // Reads and writes these descriptors from run() on, whatever becomes of the standard ones.
    HeadlessShell(int input, int output);
    ~HeadlessShell() override;

    // What {"do": NAME, …} does besides what every shell has: "advance", "panic", "second_start".
    using Action = std::function<void(const common::Json&)>;
    void on(const std::string& name, Action action);
    void set_page_origin(std::string origin);

    void write(const common::Json& line);

    int run(Listeners listeners) override;
    void end(int code) override;

    common::Result<> open_window(WindowSpec spec) override;
    std::vector<std::string> windows() const override;
    std::optional<WindowState> state(const std::string& label) const override;
    common::Result<> act(const std::string& label, WindowAction action) override;
    common::Result<> resize(const std::string& label, Size size) override;
    common::Result<> move(const std::string& label, Position position) override;
    common::Result<> set_title(const std::string& label, const std::string& title) override;
    common::Result<> navigate(const std::string& label, const std::string& url) override;
    common::Result<> run_script(const std::string& label, const std::string& script) override;
    common::Result<platform::Picture> take_picture(const std::string& label, std::stop_token stop) override;
    std::vector<Monitor> monitors() const override { return {{{0, 0}, {1920, 1080}, 1}}; }
    Position cursor_position() const override { return {}; }
    void show_tray(const Menu& menu) override;
    bool has_tray() const override { return has_tray_; }
    std::optional<size_t> ask(const Dialog& dialog, std::stop_token stop) override;
    std::vector<std::string> ask_for_files(const FileDialog& dialog, std::stop_token stop) override;
    std::string version() const override { return "headless"; }
    std::string clipboard_text() override;
    void set_clipboard_text(const std::string& text) override;

    common::Result<> open_url(const std::string& url) override;
    common::Result<> reveal(const std::filesystem::path& item) override;
    common::Result<> notify(const std::string& title, const std::string& body, std::function<void()> on_click) override;

private:
    class PageChannel;

    bool read_line(std::string& line);
    void obey(const common::Json& order);
    void invoke(const common::Json& order);
    common::Result<> change(const std::string& label, const std::function<void(WindowState&)>& change,
                            common::Json::Object report);
    void answer(const common::Json& order);
    void click(const common::Json& order);
    void show_picture(const common::Json& order);
    common::Json ask_user(common::Json::Object dialog, std::stop_token stop);
    void close_channels(const std::string& window);

    const int input_;
    const int output_;
    int wake_ = -1;  // ends the wait for input
    std::string unread_;
    std::string page_origin_;
    Listeners listeners_;
    std::map<std::string, Action> actions_;
    std::atomic<bool> has_tray_ = true;

    std::mutex output_mutex_;
    mutable std::mutex mutex_;
    std::map<std::string, WindowState> windows_;
    std::map<std::pair<std::string, std::string>, std::shared_ptr<PageChannel>> channels_;  // by window and name
    std::string clipboard_;
    common::Result<platform::Picture> picture_ = common::fail("there is no picture");
    std::optional<int> end_code_;
    uint64_t shown_ = 0;  // dialogs and notifications
    std::condition_variable_any answered_;
    std::map<uint64_t, std::optional<common::Json>> dialogs_;  // with their answers
    std::map<uint64_t, std::function<void()>> notifications_;  // what a click does
    std::vector<std::jthread> clicks_;
};

}  // namespace shell
