// What the program's window costs, beside a bare WebKitGTK window with the same page: a call of the page, the time from
// the start until the screen shows the page, and memory. And how soon a key combination has the hidden glance on the
// screen, or its event in the page.

#include <fcntl.h>
#include <fmt/format.h>
#include <gtk/gtk.h>
#include <sys/mman.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "../tests/gtk/own_screen.hpp"
#include "app/operations/operations.hpp"
#include "app/ui_server.hpp"
#include "commands/dispatcher.hpp"
#include "common/bug.hpp"
#include "platform/children.hpp"
#include "platform/processes.hpp"
#include "platform/shortcuts.hpp"
#include "shell/gtk/gtk_shell.hpp"
#include "state/agent_activation.hpp"
#include "time_of.hpp"

#include <X11/extensions/XTest.h>  // last, for its macros have names like "None"
#include <X11/keysym.h>

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr int starts = 7;

void compare(const char* what, const char* unit, std::vector<double> quill, std::vector<double> bare) {
    for (auto* values : {&quill, &bare}) std::ranges::sort(*values);
    const double ours = quill[quill.size() / 2], theirs = bare[bare.size() / 2];
    fmt::print("{:<33}{:8.2f} {}{:10.2f} {}{:+11.2f} {}{:8.2f} times\n", what, ours, unit, theirs, unit, ours - theirs,
               unit, ours / theirs);
}

void show_bare_window(const char* url) {
    gtk_init(nullptr, nullptr);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    // Else the page would stop at its first line, and draw less.
    constexpr const char* silent_program =
        "const never = () => new Promise(() => {});"
        "window.wyf = { invoke: never, listen: never, Channel: class {} };";
    WebKitUserContentManager* scripts = webkit_user_content_manager_new();
    webkit_user_content_manager_add_script(
        scripts, webkit_user_script_new(silent_program, WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                        WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr));
    GtkWidget* page = webkit_web_view_new_with_user_content_manager(scripts);
    gtk_window_set_default_size(GTK_WINDOW(window), 1240, 894);  // as quill's on this screen
    gtk_container_add(GTK_CONTAINER(window), page);
    webkit_web_view_load_uri(WEBKIT_WEB_VIEW(page), url);
    gtk_widget_show_all(window);
    gtk_main();
}

// The display server keeps the pixels at the end of a file. Looking at them there costs it no time.
class Screen {
public:
    Screen() {
        const fs::path file = "/tmp/Xvfb_screen0";
        const size_t size = fs::file_size(file);
        const int descriptor = open(file.c_str(), O_RDONLY);
        const void* start = mmap(nullptr, size, PROT_READ, MAP_SHARED, descriptor, 0);
        if (start == MAP_FAILED) common::bug("cannot read the screen");
        pixels_ = reinterpret_cast<const uint32_t*>(static_cast<const char*>(start) + size) - width * height;
        close(descriptor);
    }
    // The part that all windows cover, below the menu bar that quill's has.
    std::vector<uint32_t> look() const { return {pixels_ + 60 * width, pixels_ + 480 * width}; }
    // Until a page has painted something, that part is of one colour.
    bool shows_a_page() const {
        const std::vector<uint32_t> seen = look();
        for (size_t i = 0; i < seen.size(); ++i)
            if (i % width < 640 && seen[i] != seen[0]) return true;
        return false;
    }

private:
    static constexpr int width = 1280, height = 1024;
    const uint32_t* pixels_;
};

class Keyboard {
public:
    ~Keyboard() { XCloseDisplay(display_); }
    void press(const std::vector<KeySym>& keys) {
        for (const KeySym key : keys) send(key, True);
        for (const KeySym key : keys) send(key, False);
        XFlush(display_);
    }

private:
    void send(KeySym key, int is_down) {
        XTestFakeKeyEvent(display_, XKeysymToKeycode(display_, key), is_down, CurrentTime);
    }

    Display* const display_ = XOpenDisplay(nullptr);
};

// In MB. "Pss" shares out the memory that several processes use.
double memory(int process, std::string_view kind) {
    std::ifstream file(fmt::format("/proc/{}/smaps_rollup", process));
    std::string word;
    for (double kilobytes; file >> word;)
        if (word == kind && file >> kilobytes) return kilobytes / 1024;
    return 0;
}

struct Starts {
    std::vector<double> times, own_memory, whole_memory;
};

void start(const platform::Command& command, common::Clock& clock, platform::Children& children, Starts& result) {
    const Screen screen;
    const common::TimeLimit limit(clock, 60s);
    const auto wait_until = [&](bool shows_a_page) {
        while (true) {
            const auto now = clock.now();
            // A look can fall into the drawing of a plain window. A second one tells.
            if (screen.shows_a_page() == shows_a_page && clock.sleep(20ms, limit.token()) &&
                screen.shows_a_page() == shows_a_page)
                return now;
            if (!clock.sleep(1ms, limit.token())) common::bug(command.program + " shows no page");
        }
    };
    wait_until(false);  // the window before is gone
    const auto begin = clock.now();
    const auto child = children.start(command, {});
    if (!child) common::bug(child.error().text);
    result.times.push_back(std::chrono::duration<double, std::milli>(wait_until(true) - begin).count());

    clock.sleep(1s, {});
    result.own_memory.push_back(memory((*child)->id(), "Rss:"));
    double whole = 0;
    for (const int process : platform::process_tree((*child)->id(), platform::list_processes()))
        whole += memory(process, "Pss:");
    result.whole_memory.push_back(whole);
    (*child)->end_tree();
}

void compare_starts(common::Clock& clock, platform::Children& children) {
    const auto program = fs::canonical("/proc/self/exe");
    const auto server = app::UiServer::start(clock, 0);
    const platform::Command quill{.program = fs::path(program).replace_filename("quill")};
    const platform::Command bare{.program = program,
                                 .arguments = {"bare", fmt::format("http://localhost:{}", (*server)->port())}};
    Starts first, ours, theirs;
    for (const auto& command : {quill, bare}) start(command, clock, children, first);  // fills the caches
    for (int round = 0; round < starts; ++round) {
        start(quill, clock, children, ours);
        start(bare, clock, children, theirs);
    }
    compare("start until the page shows", "ms", ours.times, theirs.times);
    compare("memory of the program's process", "MB", ours.own_memory, theirs.own_memory);
    compare("memory of all its processes", "MB", ours.whole_memory, theirs.whole_memory);
}

void print_median(const char* what, std::vector<double> times) {
    fmt::print("{:<33}{:8.2f} ms\n", what, median(std::move(times)));
}

void measure_glance(common::Clock& clock, platform::Children& children) {
    const auto quill = children.start({.program = fs::canonical("/proc/self/exe").replace_filename("quill")}, {});
    if (!quill) common::bug(quill.error().text);
    clock.sleep(15s, {});  // until it has its key combinations
    const Screen screen;
    Keyboard keyboard;
    const auto toggle = [&] { keyboard.press({XK_Alt_L, XK_Shift_L, XK_space}); };
    toggle();
    clock.sleep(5s, {});
    std::vector<double> times;
    while (times.size() < 15) {
        const std::vector<uint32_t> glance = screen.look();
        toggle();
        clock.sleep(1s, {});
        const std::vector<uint32_t> hidden = screen.look();
        if (hidden == glance) common::bug("the glance does not hide");
        const common::TimeLimit limit(clock, 60s);
        const auto begin = clock.now();
        toggle();
        while (screen.look() == hidden || !screen.shows_a_page())
            if (!clock.sleep(1ms, limit.token())) common::bug("the glance does not come back");
        times.push_back(std::chrono::duration<double, std::milli>(clock.now() - begin).count());
        clock.sleep(1s, {});
    }
    print_median("a key until the glance shows", times);
    (*quill)->end_tree();
}

// One page makes both kinds of calls in turn.
constexpr std::string_view calling_page = R"(<!doctype html><script type="module">
    const kinds = {
        quill: () => wyf.invoke("ui_log"),
        bare: async () => (await fetch("bare://localhost/ui_log", { method: "POST", body: "{}" })).json(),
    };
    const times = { quill: [], bare: [] };
    await wyf.invoke("start");
    for (let round = 0; round < 41; ++round)
        for (const kind in kinds) {
            const start = performance.now();
            for (let call = 0; call < 200; ++call) await kinds[kind]();
            times[kind].push((performance.now() - start) / 200);
        }
    wyf.listen("key", () => wyf.invoke("heard"));
    wyf.invoke("end", times);
</script>)";

void answer_null(WebKitURISchemeRequest* request, gpointer) {
    GInputStream* body = g_memory_input_stream_new_from_data("null", 4, nullptr);
    WebKitURISchemeResponse* response = webkit_uri_scheme_response_new(body, 4);
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Access-Control-Allow-Origin", "*");
    webkit_uri_scheme_response_set_http_headers(response, headers);
    webkit_uri_scheme_request_finish_with_response(request, response);
    g_object_unref(response);
    g_object_unref(body);
}

WebKitWebView* find_page(GtkWidget* widget) {
    if (WEBKIT_IS_WEB_VIEW(widget)) return WEBKIT_WEB_VIEW(widget);
    WebKitWebView* page = nullptr;
    GList* parts = GTK_IS_CONTAINER(widget) ? gtk_container_get_children(GTK_CONTAINER(widget)) : nullptr;
    for (GList* part = parts; part && !page; part = part->next) page = find_page(GTK_WIDGET(part->data));
    g_list_free(parts);
    return page;
}

void add_bare_scheme() {
    GList* windows = gtk_window_list_toplevels();
    WebKitWebView* page = find_page(GTK_WIDGET(windows->data));
    g_list_free(windows);
    WebKitWebContext* context = webkit_web_view_get_context(page);
    WebKitSecurityManager* security = webkit_web_context_get_security_manager(context);
    webkit_security_manager_register_uri_scheme_as_secure(security, "bare");
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, "bare");
    webkit_web_context_register_uri_scheme(context, "bare", answer_null, nullptr, nullptr);
}

void compare_calls(common::Clock& clock, platform::Children& children) {
    const auto server = net::LoopbackServer::start(clock, {}, [](const net::Request&) {
        return net::Response{.headers = {{"Content-Type", "text/html"}},
                             .body = net::shared_text(std::string(calling_page))};
    });
    const auto shell = shell::gtk::make_gtk_shell({.name = "benchmark", .data_folder = "/tmp/calls"}, children);
    if (!shell) common::bug(shell.error().text);
    shell::WindowSpec window;
    window.label = "main";
    window.url = fmt::format("http://localhost:{}", (*server)->port());
    window.is_ours = true;  // else it would hear of no event
    commands::Table table;
    table.add("ui_log", {}, [] {});
    common::Tasks tasks;
    shell::Events events(tasks);
    app::add_event_operations(table, events);
    const platform::Environment environment(platform::Environment::of_process());
    const auto shortcuts = platform::find_desktop_shortcuts(environment);
    const auto grabbed = shortcuts->grab(*platform::parse_shortcut("F9"), [&] { events.emit("key", {}); });
    if (!grabbed) common::bug(grabbed.error().text);
    Keyboard keyboard;
    std::vector<double> keys;
    common::Instant pressed;
    const auto press = [&] {
        clock.sleep(20ms, {});
        pressed = clock.now();
        keyboard.press({XK_F9});
    };
    const commands::Dispatcher dispatcher(table, {.local_ui = window.url}, tasks);

    const std::jthread opening([&] { (void)(*shell)->open_window(window); });
    const auto on_call = [&](shell::Call call) {
        if (call.name == "start") {
            add_bare_scheme();
            call.answer(common::Json());
        } else if (call.name == "end") {
            (void)shell::read_arguments(call);
            const auto times = [&](const char* kind) {
                return common::decode_leniently<std::vector<double>>(call.arguments[kind]);
            };
            compare("a call of the page", "ms", times("quill"), times("bare"));
            press();
        } else if (call.name == "heard") {
            keys.push_back(std::chrono::duration<double, std::milli>(clock.now() - pressed).count());
            call.answer(common::Json());
            if (keys.size() < 200) return press();
            print_median("a key until its event is heard", keys);
            (*shell)->end(0);
        } else {
            dispatcher.handle(std::move(call));
        }
    };
    (*shell)->run({
        .on_call = on_call,
        .on_window_event = [](const std::string&, shell::WindowEvent) {},
        .on_page_load = [](const std::string&, shell::PageLoad) {},
        .on_page_crash = [](const std::string&) { common::bug("the page crashed"); },
        .on_quit_requested = [&] { (*shell)->end(1); },
    });
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 3) {
        show_bare_window(arguments[2]);
        return 0;
    }
    // A running quill has the port, and an engine that a second one would find. So this one gets a network, processes
    // and a folder for temporary files of its own.
    const std::string program_folder = fs::canonical("/proc/self/exe").parent_path();
    move_to_own_screen(arguments, {"bwrap",
                                   "--dev-bind",
                                   "/",
                                   "/",
                                   "--tmpfs",
                                   "/tmp",
                                   "--ro-bind",
                                   program_folder.c_str(),
                                   program_folder.c_str(),
                                   "--proc",
                                   "/proc",
                                   "--unshare-pid",
                                   "--unshare-net",
                                   "--die-with-parent",
                                   "--setenv",
                                   "HOME",
                                   "/tmp/home",
                                   "--setenv",
                                   "XDG_RUNTIME_DIR",
                                   "/tmp/home",
                                   "--setenv",
                                   "XDG_CACHE_HOME",
                                   "/tmp/home/.cache",
                                   "--",
                                   "dbus-run-session",
                                   "--",
                                   "xvfb-run",
                                   "-a",
                                   "-s",
                                   "-screen 0 1280x1024x24 -fbdir /tmp"});
    common::Clock clock;
    const platform::Environment environment(platform::Environment::of_process());
    platform::Children children(environment);
    // An engine outlives the window that has started it, and would slow down the next one.
    if (!state::write_agent_activation(platform::Folders(environment), false)) common::bug("cannot write");
    fmt::print("{:<33}{:>8}{:>16}{:>14}\n", "", "quill", "bare window", "difference");
    compare_starts(clock, children);
    measure_glance(clock, children);
    compare_calls(clock, children);
}
