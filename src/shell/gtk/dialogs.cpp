#include "shell/gtk/dialogs.hpp"

#include <gtk/gtk.h>

#include <filesystem>
#include <ranges>

#include "common/text.hpp"
#include "shell/gtk/objects.hpp"
#include "shell/gtk/window.hpp"

namespace shell::gtk {
namespace {

// More than anybody reads. While GTK lays it out, all windows stand still.
constexpr size_t most_characters = 10'000;
constexpr size_t most_filters = 100;

// The window that the user works in.
GtkWindow* active_window() {
    GList* windows = gtk_window_list_toplevels();
    GtkWindow* active = nullptr;
    for (GList* item = windows; item; item = item->next)
        if (gtk_window_is_active(GTK_WINDOW(item->data))) active = GTK_WINDOW(item->data);
    g_list_free(windows);
    return active;
}

// Shows what `build` makes until the user has answered or the stop request comes.
template <class Answer>
std::optional<Answer> show(GtkThread& thread, std::function<GtkWidget*()> build,
                           std::function<Answer(GtkWidget*, int response)> read, std::stop_token stop) {
    const auto shown = std::make_shared<GtkWidget*>(nullptr);  // GTK's thread has it
    const auto answer = thread.ask<Answer>(
        [=](const auto& reply) {
            *shown = build();
            connect(*shown, "response", [=](GtkDialog* dialog, int response) {
                reply(read(GTK_WIDGET(dialog), response));
                gtk_widget_destroy(std::exchange(*shown, nullptr));
            });
            gtk_window_present(GTK_WINDOW(*shown));
        },
        stop);
    if (!answer)
        thread.post([shown] {
            if (*shown) gtk_widget_destroy(*shown);
        });
    return answer;
}

GtkWidget* build_message(const Dialog& dialog) {
    const GtkMessageType type = dialog.kind == Dialog::Kind::error     ? GTK_MESSAGE_ERROR
                                : dialog.kind == Dialog::Kind::warning ? GTK_MESSAGE_WARNING
                                : dialog.buttons.size() > 1            ? GTK_MESSAGE_QUESTION
                                                                       : GTK_MESSAGE_INFO;
    const std::string title = fitting_title(dialog.title);
    const std::string message(common::first_characters(dialog.message, most_characters));
    GtkWidget* widget =
        gtk_message_dialog_new(active_window(), GTK_DIALOG_MODAL, type, GTK_BUTTONS_NONE, "%s", title.c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(widget), "%s", message.c_str());
    gtk_window_set_title(GTK_WINDOW(widget), title.c_str());
    // GTK users look for the default at the end.
    for (size_t place = dialog.buttons.size(); place-- > 0;) {
        const std::string text = common::replace_all(dialog.buttons[place], "_", "__");  // one marks a key
        gtk_dialog_add_button(GTK_DIALOG(widget), text.c_str(), static_cast<int>(place));
    }
    gtk_dialog_set_default_response(GTK_DIALOG(widget), 0);
    return widget;
}

// GTK's own answers, such as "closed", are negative.
std::optional<size_t> chosen_button(int response) {
    return response >= 0 ? std::optional<size_t>(response) : std::nullopt;
}

struct FileAction {
    GtkFileChooserAction action;
    const char* button;
};

FileAction file_action(FileDialog::Kind kind) {
    switch (kind) {
        case FileDialog::Kind::open_folder: return {GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, "_Open"};
        case FileDialog::Kind::save_file: return {GTK_FILE_CHOOSER_ACTION_SAVE, "_Save"};
        default: return {GTK_FILE_CHOOSER_ACTION_OPEN, "_Open"};
    }
}

GtkWidget* build_file_chooser(const FileDialog& dialog) {
    const auto [action, button] = file_action(dialog.kind);
    const std::string title = fitting_title(dialog.title);
    GtkWidget* widget =
        gtk_file_chooser_dialog_new(title.empty() ? nullptr : title.c_str(), active_window(), action, "_Cancel",
                                    GTK_RESPONSE_CANCEL, button, GTK_RESPONSE_ACCEPT, nullptr);
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(widget);
    gtk_window_set_modal(GTK_WINDOW(widget), TRUE);
    gtk_dialog_set_default_response(GTK_DIALOG(widget), GTK_RESPONSE_ACCEPT);
    gtk_file_chooser_set_select_multiple(chooser, dialog.kind == FileDialog::Kind::open_files);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);

    const std::filesystem::path suggested = dialog.suggested_path;
    std::error_code ignored;
    if (std::filesystem::is_directory(suggested, ignored)) {
        gtk_file_chooser_set_current_folder(chooser, suggested.c_str());
    } else if (dialog.kind == FileDialog::Kind::save_file) {
        if (suggested.is_absolute()) gtk_file_chooser_set_current_folder(chooser, suggested.parent_path().c_str());
        gtk_file_chooser_set_current_name(chooser, suggested.filename().c_str());
    } else if (!suggested.empty()) {
        gtk_file_chooser_set_filename(chooser, suggested.c_str());
    }

    for (const auto& [name, extensions] : dialog.filters | std::views::take(most_filters)) {
        GtkFileFilter* filter = gtk_file_filter_new();
        gtk_file_filter_set_name(filter, name.c_str());
        for (const std::string& extension : extensions) {
            // A camera's files end in ".JPG".
            g_autofree char* upper = g_ascii_strup(extension.c_str(), -1);
            gtk_file_filter_add_pattern(filter, ("*." + extension).c_str());
            gtk_file_filter_add_pattern(filter, (std::string("*.") + upper).c_str());
        }
        gtk_file_chooser_add_filter(chooser, filter);
    }
    return widget;
}

}  // namespace

std::vector<std::string> chosen_files(GtkFileChooser* chooser) {
    std::vector<std::string> paths;
    GSList* names = gtk_file_chooser_get_filenames(chooser);
    for (GSList* name = names; name; name = name->next) paths.emplace_back(static_cast<char*>(name->data));
    g_slist_free_full(names, g_free);
    return paths;
}

std::optional<size_t> ask(GtkThread& thread, const Dialog& dialog, std::stop_token stop) {
    const auto response = show<int>(
        thread, [dialog] { return build_message(dialog); }, [](GtkWidget*, int response) { return response; }, stop);
    return response ? chosen_button(*response) : std::nullopt;
}

void ask(const Dialog& dialog, std::function<void(std::optional<size_t> answer)> on_answer) {
    GtkWidget* const widget = build_message(dialog);
    connect(widget, "response", [on_answer = std::move(on_answer)](GtkDialog* dialog, int response) {
        on_answer(chosen_button(response));
        gtk_widget_destroy(GTK_WIDGET(dialog));
    });
    gtk_window_present(GTK_WINDOW(widget));
}

std::vector<std::string> ask_for_files(GtkThread& thread, const FileDialog& dialog, std::stop_token stop) {
    return show<std::vector<std::string>>(
               thread, [dialog] { return build_file_chooser(dialog); },
               [](GtkWidget* widget, int response) {
                   return response == GTK_RESPONSE_ACCEPT ? chosen_files(GTK_FILE_CHOOSER(widget))
                                                          : std::vector<std::string>();
               },
               stop)
        .value_or(std::vector<std::string>());
}

}  // namespace shell::gtk
