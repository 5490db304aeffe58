#include "app/operations/user_folders.hpp"

#include "common/text.hpp"
#include "platform/files.hpp"

namespace app {
namespace {

using std::filesystem::path;

std::string_view variable(UserFolder folder) {
    switch (folder) {
        case UserFolder::download: return "XDG_DOWNLOAD_DIR";
        case UserFolder::desktop: return "XDG_DESKTOP_DIR";
        case UserFolder::documents: return "XDG_DOCUMENTS_DIR";
    }
    return {};
}

// The value of NAME="value", in which a backslash protects the next character.
std::optional<std::string> read_assignment(std::string_view line, std::string_view name) {
    line = common::trim(line);
    if (!line.starts_with(name)) return {};
    line = common::trim(line.substr(name.size()));
    if (!line.starts_with('=')) return {};
    line = common::trim(line.substr(1));
    if (!line.starts_with('"')) return {};
    std::string value;
    for (size_t i = 1; i < line.size() && line[i] != '"'; ++i) {
        if (line[i] == '\\' && i + 1 < line.size()) ++i;
        value += line[i];
    }
    return value;
}

}  // namespace

std::optional<path> user_folder(const platform::Host& host, UserFolder folder) {
    const path home = host.folders.home_dir();
    const path configuration = host.environment.get_or("XDG_CONFIG_HOME", "");
    const auto text =
        platform::read_file((configuration.is_absolute() ? configuration : home / ".config") / "user-dirs.dirs");

    std::optional<path> result;
    if (folder == UserFolder::desktop) result = home / "Desktop";  // the only one that needs no entry
    if (!text) return result;
    constexpr std::string_view home_variable = "$HOME";
    for (const std::string_view line : common::lines(*text)) {
        const auto value = read_assignment(line, variable(folder));
        if (!value) continue;
        if (value->starts_with('/'))
            result = *value;
        else if (*value == home_variable || value->starts_with("$HOME/"))
            result = home.string() + value->substr(home_variable.size());
    }
    return result;
}

}  // namespace app
