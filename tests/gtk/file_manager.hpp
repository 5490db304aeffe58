#pragma once
// Another program, from which files can be dragged, or copied by a right click: a square beside the test's window for
// each argument, which names the addresses that lie there. It is this test program again, since GTK tells drags of
// one's own windows from others. It says "ready", "copied", "accepted" when the page below a drag would take it, and
// "let go" when the drag has ended.

#include <gtk/gtk.h>
#include <unistd.h>

#include <cstdio>

constexpr const char* file_manager = "--file-manager";
constexpr int first_square = 600, square_size = 100;

inline int run_file_manager(char** squares) {
    gtk_init(nullptr, nullptr);
    setvbuf(stdout, nullptr, _IOLBF, 0);
    alarm(60);  // whatever becomes of the test
    static constexpr auto give_files = [](GtkSelectionData* data, gpointer square) {
        g_auto(GStrv) addresses = g_strsplit(static_cast<const char*>(square), " ", -1);
        gtk_selection_data_set_uris(data, addresses);
    };
    const auto give = +[](GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint, guint, gpointer square) {
        give_files(data, square);
    };
    const auto copy = +[](GtkWidget*, GdkEventButton* press, gpointer square) -> gboolean {
        if (press->button != 3) return FALSE;
        const auto give = +[](GtkClipboard*, GtkSelectionData* data, guint is_text, gpointer square) {
            is_text ? void(gtk_selection_data_set_text(data, "the files' names", -1)) : give_files(data, square);
        };
        GtkTargetEntry kinds[] = {{const_cast<char*>("text/uri-list"), 0, 0}, {const_cast<char*>("UTF8_STRING"), 0, 1}};
        gtk_clipboard_set_with_data(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), kinds, 2, give, nullptr, square);
        std::puts("copied");
        return TRUE;
    };
    const auto watch = +[](GtkWidget*, GdkDragContext* drag) {
        const auto tell = +[](GdkDragContext*, GdkDragAction action) {
            if (action) std::puts("accepted");
        };
        g_signal_connect(drag, "action-changed", G_CALLBACK(tell), nullptr);
    };
    const auto tell_end = +[](GtkWidget*, GdkDragContext*) { std::puts("let go"); };
    for (int place = 0; squares[place]; ++place) {
        GtkWidget* window = gtk_window_new(GTK_WINDOW_POPUP);
        gtk_window_move(GTK_WINDOW(window), first_square, place * square_size);
        gtk_widget_set_size_request(window, square_size, square_size);
        gtk_drag_source_set(window, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
        gtk_drag_source_add_uri_targets(window);
        g_signal_connect(window, "drag-data-get", G_CALLBACK(give), squares[place]);
        g_signal_connect(window, "drag-begin", G_CALLBACK(watch), nullptr);
        g_signal_connect(window, "drag-end", G_CALLBACK(tell_end), nullptr);
        g_signal_connect(window, "button-press-event", G_CALLBACK(copy), squares[place]);
        gtk_widget_show(window);
    }
    gdk_display_sync(gdk_display_get_default());
    std::puts("ready");
    gtk_main();
    return 0;
}
