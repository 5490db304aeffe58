// quill without windows, for tests: see shell/headless/headless_shell.hpp for what it reads and writes.
//
//     quill-headless [--settings FILE]
//
// FILE holds a JSON object. It replaces built-in addresses and, as "web_config", the pages' config.json;
// "held_shortcuts" are another program's, such as "alt+shift+V".

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "app/program.hpp"
#include "app/resources.hpp"
#include "app/updates/installed_versions.hpp"
#include "common/bug.hpp"
#include "common/log.hpp"
#include "helpers/modes.hpp"
#include "platform/files.hpp"
#include "platform/inherited_environment.hpp"
#include "shell/headless/headless_shell.hpp"
#include "shell/headless/headless_shortcuts.hpp"

namespace {

struct Settings {
    state::Addresses addresses;
    common::Json web_config = app::read_web_config();
    std::vector<std::string> held_shortcuts = {};  // by another program, at the start
};

common::Result<Settings> read_settings(const std::vector<std::string>& arguments) {
    Settings settings;
    settings.addresses.ui_port = 0;
    settings.addresses.portal_page = settings.addresses.download_hosts.claude =
        settings.addresses.download_hosts.codex = "http://localhost:1/";  // tests ask nobody outside
    if (arguments.empty()) return settings;
    if (arguments.size() != 2 || arguments[0] != "--settings")
        return common::fail("usage: quill-headless [--settings FILE]");
    TRY(const std::string text, platform::read_file(arguments[1]));
    TRY(const common::Json json, common::parse_json(text));
    common::Json all = common::encode(settings.addresses);
    if (const common::Json::Object* changes = json.as_object())
        for (const common::Json::Member& change : changes->members()) all.as_object()->set(change.name, change.value);
    TRY(settings.addresses, common::decode<state::Addresses>(all));
    if (!json["web_config"].is_null()) settings.web_config = json["web_config"];
    settings.held_shortcuts = common::decode_leniently<std::vector<std::string>>(json["held_shortcuts"]);
    return settings;
}

struct End {
    int code;
    bool start_again;
};

common::Result<End> run(const std::string& path, const std::vector<std::string>& arguments) {
    const auto removed_environment = platform::clean_inherited_environment();
    platform::ignore_broken_pipes();
    TRY(const Settings settings, read_settings(arguments));

    // The log takes over the standard descriptors.
    const int output = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3);
    shell::HeadlessShell shell(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3), output);
    platform::Host host(platform::Environment::of_process(), shell);
    host.environment.ensure_home_env();
    // What would open a browser writes the address there.
    host.environment.set("QUILL_HEADLESS_OUTPUT",
                         "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(output));

    const auto write_event = [&](const std::string& event, const common::Json& payload, const auto& window) {
        common::Json::Object line{{"event", event}, {"payload", payload}};
        if (window) line.set("window", *window);
        shell.write(line);
    };
    const auto write_ready = [&](const app::Program& program) {
        shell.set_page_origin(program.page_origin());
        shell.write(common::Json::Object{{"ready", true}, {"ui", program.page_origin()}});
    };
    bool start_again = false;
    shell::HeadlessShortcuts shortcuts(settings.held_shortcuts);
    app::Program program(host, shell, settings.addresses,
                         {.removed_environment = removed_environment,
                          .program = path,
                          .resources = app::find_resources(),
                          .web_config = settings.web_config,
                          .shortcuts = &shortcuts,
                          .watch_events = write_event,
                          .on_ready = write_ready,
                          .start_again = [&]() -> common::Result<> {
                              start_again = true;
                              return {};
                          }});
    shell.on("advance", [&](const common::Json& order) {
        host.clock.advance(std::chrono::milliseconds(order["ms"].as_integer().value_or(0)));
    });
    shell.on("second_start", [&](const common::Json& order) {
        program.second_start({common::decode_leniently<std::vector<std::string>>(order["args"]), ""});
    });
    common::Tasks failing;
    shell.on("panic", [&](const common::Json& order) {
        failing.run("panic", [text = order["text"].text_or("")](std::stop_token) { common::bug(text); });
    });
    shell.on("press", [&](const common::Json& order) { shortcuts.press(order["shortcut"].text_or("")); });
    shell.on("free", [&](const common::Json& order) { shortcuts.free(order["shortcut"].text_or("")); });
    const int code = program.run();
    return End{code, start_again};
}

// The next program talks with the same partner, who knows only this process. So it stays until that one ends, and reaps
// what the engine leaves to it.
int run_again(char** arguments) {
    pid_t next = 0;
    if (posix_spawnp(&next, arguments[0], nullptr, nullptr, arguments, environ) != 0) return 1;
    int status = 0;
    while (wait(&status) != next) {
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

}  // namespace

int main(int count, char** arguments) {
    if (const auto code = helpers::run_mode(count, arguments)) return *code;
    app::become_newest_version(arguments);
    const auto end = run(arguments[0], {arguments + 1, arguments + count});
    if (end) return end->start_again ? run_again(arguments) : end->code;
    common::log(end.error().text);
    return 1;
}
