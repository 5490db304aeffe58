#include "app/operations/operations.hpp"

namespace app {
namespace {

using common::Json;
using shell::FileDialog;

struct Filter {
    std::string name;
    std::vector<std::string> extensions;

    static constexpr auto members() {
        return common::members("Filter", common::required("name", &Filter::name),
                               common::required("extensions", &Filter::extensions));
    }
};

struct FileOptions {
    std::optional<std::string> title;
    std::optional<std::string> suggested_path;
    std::vector<Filter> filters;
    bool directory = false;
    bool multiple = false;

    static constexpr auto members() {
        return common::members("FileOptions", common::member("title", &FileOptions::title),
                               common::member("defaultPath", &FileOptions::suggested_path),
                               common::member("filters", &FileOptions::filters),
                               common::member("directory", &FileOptions::directory),
                               common::member("multiple", &FileOptions::multiple));
    }
};

FileDialog file_dialog(const FileOptions& options, FileDialog::Kind kind) {
    FileDialog dialog{kind, options.title.value_or(""), options.suggested_path.value_or(""), {}};
    for (const Filter& filter : options.filters) dialog.filters.push_back({filter.name, filter.extensions});
    return dialog;
}

common::Result<shell::Dialog::Kind> dialog_kind(const std::string& name) {
    using enum shell::Dialog::Kind;
    if (name == "info") return information;
    if (name == "warning") return warning;
    if (name == "error") return error;
    return common::fail("a message is of the kind info, warning or error, not " + name);
}

}  // namespace

void add_dialog_operations(commands::Table& table, shell::Shell& shell) {
    using Text = std::optional<std::string>;

    // Gives the text of the button that was pressed; null when the message was closed.
    table.add("plugin:dialog|message", {"message", "title", "kind", "buttons"},
              [&shell](const std::string& message, const Text& title, const Text& kind,
                       std::optional<std::vector<std::string>> buttons, std::stop_token stop) -> common::Result<Text> {
                  if (!buttons || buttons->empty()) buttons = {"OK"};
                  TRY(const auto known_kind, dialog_kind(kind.value_or("info")));
                  const auto pressed = shell.ask({known_kind, title.value_or(""), message, *buttons}, stop);
                  return pressed ? Text(buttons->at(*pressed)) : Text();
              });

    // One path, or a list of them when several may be chosen; null when the user chose none.
    table.add("plugin:dialog|open", {"options"},
              [&shell](const std::optional<FileOptions>& given, std::stop_token stop) -> common::Result<Json> {
                  const FileOptions options = given.value_or(FileOptions());
                  if (options.directory && options.multiple) return common::fail("only one folder can be chosen");
                  const auto kind = options.directory  ? FileDialog::Kind::open_folder
                                    : options.multiple ? FileDialog::Kind::open_files
                                                       : FileDialog::Kind::open_file;
                  const auto paths = shell.ask_for_files(file_dialog(options, kind), stop);
                  if (paths.empty()) return Json();
                  return options.multiple ? common::encode(paths) : Json(paths.front());
              });
    table.add("plugin:dialog|save", {"options"},
              [&shell](const std::optional<FileOptions>& options, std::stop_token stop) -> Text {
                  const auto dialog = file_dialog(options.value_or(FileOptions()), FileDialog::Kind::save_file);
                  const auto paths = shell.ask_for_files(dialog, stop);
                  return paths.empty() ? Text() : paths.front();
              });
}

}  // namespace app
