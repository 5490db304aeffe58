// What the program's window costs, beside a bare WebKitGTK window with the same page: a call of the page, the time from
// the start until the screen shows the page, and memory.

#include <fmt/format.h>
#include <gtk/gtk.h>
#include <unistd.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "../tests/gtk/own_screen.hpp"
#include "app/ui_server.hpp"
#include "commands/dispatcher.hpp"
#include "common/bug.hpp"
#include "platform/children.hpp"
#include "platform/processes.hpp"
#include "shell/gtk/gtk_shell.hpp"

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr int starts = 7;

double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

struct Comparison {
    std::vector<double> quill, bare;

    void print(const char* what, const char* unit) const {
        const double ours = median(quill), theirs = median(bare);
        fmt::print("{:<34}{:7.2f} {:<3}{:7.2f} {:<3}{:+8.2f} {:<3}{:6.2f} times\n", what, ours, unit, theirs, unit,
                   ours - theirs, unit, ours / theirs);
    }
};

void show_bare_window(const char* url) {
    gtk_init(nullptr, nullptr);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget* page = webkit_web_view_new();
    gtk_window_set_default_size(GTK_WINDOW(window), 1240, 894);  // as quill's on this screen
    gtk_container_add(GTK_CONTAINER(window), page);
    webkit_web_view_load_uri(WEBKIT_WEB_VIEW(page), url);
    gtk_widget_show_all(window);
    gtk_main();
}

// The screen is of one colour until a page has painted something.
bool shows_a_page() {
    GdkPixbuf* picture = gdk_pixbuf_get_from_window(gdk_get_default_root_window(), 0, 0, 640, 480);
    const guint8* pixels = gdk_pixbuf_read_pixels(picture);
    const size_t size = gdk_pixbuf_get_byte_length(picture), pixel = gdk_pixbuf_get_n_channels(picture);
    const bool is_plain = std::equal(pixels + pixel, pixels + size, pixels);
    g_object_unref(picture);
    return !is_plain;
}

// In MB. Memory that processes share counts once among them.
double memory(int process, std::string_view kind) {
    std::ifstream file(fmt::format("/proc/{}/smaps_rollup", process));
    std::string word;
    for (double kilobytes; file >> word;)
        if (word == kind && file >> kilobytes) return kilobytes / 1024;
    return 0;
}

struct Starts {
    Comparison time, own_memory, whole_memory;
};

Starts compare_starts(common::Clock& clock, platform::Children& children, const fs::path& folder) {
    const auto program = fs::canonical("/proc/self/exe");
    const auto server = app::UiServer::start(clock, 0);
    const std::string url = fmt::format("http://localhost:{}", (*server)->port());
    const auto start = [&](platform::Command command, std::vector<double>& time, std::vector<double>& own_memory,
                           std::vector<double>& whole_memory) {
        const fs::path home = folder / command.program.substr(command.program.rfind('/') + 1);
        fs::create_directories(home);
        command.environment = {{"HOME", home}, {"XDG_RUNTIME_DIR", home}};
        command.removed_environment = {"XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_CONFIG_HOME", "XDG_STATE_HOME"};
        const common::TimeLimit limit(clock, 30s);
        while (shows_a_page()) clock.sleep(2ms, limit.token());  // the one before

        const auto begin = clock.now();
        const auto child = children.start(command, {});
        if (!child) common::bug(child.error().text);
        while (!shows_a_page())
            if (!clock.sleep(2ms, limit.token()) || (*child)->exit()) common::bug(command.program + " shows no page");
        time.push_back(std::chrono::duration<double, std::milli>(clock.now() - begin).count());

        clock.sleep(1s, {});
        own_memory.push_back(memory((*child)->id(), "Rss:"));
        double whole = 0;
        for (const int process : platform::process_tree((*child)->id(), platform::list_processes()))
            whole += memory(process, "Pss:");
        whole_memory.push_back(whole);
        (*child)->end_tree();
    };

    Starts result;
    for (int round = 0; round <= starts; ++round) {
        if (round == 1) result = {};  // the first start of all fills the caches
        start({.program = fs::path(program).replace_filename("quill")}, result.time.quill, result.own_memory.quill,
              result.whole_memory.quill);
        start({.program = program, .arguments = {"bare", url}}, result.time.bare, result.own_memory.bare,
              result.whole_memory.bare);
    }
    return result;
}

// One page makes both kinds of calls in turn.
constexpr std::string_view calling_page = R"(<!doctype html><script type="module">
    const kinds = {
        quill: () => wyf.invoke("ui_log"),
        bare: async () => (await fetch("bare://localhost/ui_log", { method: "POST", body: "{}" })).json(),
    };
    const times = { quill: [], bare: [] };
    await wyf.invoke("start");
    for (let round = 0; round < 101; ++round)
        for (const kind in kinds) {
            const start = performance.now();
            for (let call = 0; call < 50; ++call) await kinds[kind]();
            times[kind].push((performance.now() - start) / 50);
        }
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

void add_bare_scheme() {
    GList* windows = gtk_window_list_toplevels();
    WebKitWebView* page = WEBKIT_WEB_VIEW(gtk_bin_get_child(GTK_BIN(windows->data)));
    g_list_free(windows);
    WebKitWebContext* context = webkit_web_view_get_context(page);
    webkit_security_manager_register_uri_scheme_as_secure(webkit_web_context_get_security_manager(context), "bare");
    webkit_security_manager_register_uri_scheme_as_cors_enabled(webkit_web_context_get_security_manager(context),
                                                                "bare");
    webkit_web_context_register_uri_scheme(context, "bare", answer_null, nullptr, nullptr);
}

Comparison compare_calls(common::Clock& clock, platform::Children& children, const fs::path& folder) {
    const auto server = net::LoopbackServer::start(clock, {}, [](const net::Request&) {
        return net::Response{.headers = {{"Content-Type", "text/html"}},
                             .body = net::shared_text(std::string(calling_page))};
    });
    const std::string url = fmt::format("http://localhost:{}", (*server)->port());
    const auto shell = shell::gtk::make_gtk_shell({.name = "benchmark", .data_folder = folder / "calls"}, children);
    if (!shell) common::bug(shell.error().text);
    commands::Table table;
    table.add("ui_log", {}, [] {});
    common::Tasks tasks;
    const commands::Dispatcher dispatcher(table, {.local_ui = url}, tasks);

    Comparison times;
    shell::WindowSpec window;
    window.label = "main";
    window.url = url;
    const std::jthread opening([&] { (void)(*shell)->open_window(window); });
    (*shell)->run({
        .on_call =
            [&](shell::Call call) {
                if (call.name == "start") {
                    add_bare_scheme();
                    call.answer(common::Json());
                } else if (call.name == "end") {
                    times.quill = common::decode_leniently<std::vector<double>>(call.arguments["quill"]);
                    times.bare = common::decode_leniently<std::vector<double>>(call.arguments["bare"]);
                    (*shell)->end(0);
                } else {
                    dispatcher.handle(std::move(call));
                }
            },
        .on_window_event = [](const std::string&, shell::WindowEvent) {},
        .on_page_load = [](const std::string&, shell::PageLoad) {},
        .on_page_crash = [](const std::string&) { common::bug("the page crashed"); },
        .on_quit_requested = [&] { (*shell)->end(1); },
    });
    return times;
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 3) {
        show_bare_window(arguments[2]);
        return 0;
    }
    move_to_own_screen(arguments);
    gtk_init(nullptr, nullptr);
    const fs::path folder = fs::temp_directory_path() / fmt::format("quill-bench-{}", getpid());
    common::Clock clock;
    const platform::Environment environment(platform::Environment::of_process());
    platform::Children children(environment);

    const Starts starts = compare_starts(clock, children, folder);
    const Comparison calls = compare_calls(clock, children, folder);
    fmt::print("{:<34}{:<11}{:<11}\n", "", "  quill", "  bare window");
    calls.print("a call of the page", "ms");
    starts.time.print("start until the page shows", "ms");
    starts.own_memory.print("memory of the program's process", "MB");
    starts.whole_memory.print("memory of all its processes", "MB");
    fs::remove_all(folder);
}
