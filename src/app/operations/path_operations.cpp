#include "app/operations/operations.hpp"
#include "app/operations/user_folders.hpp"

namespace app {
namespace {

using std::filesystem::path;

// Without the "/" at the end that names the same folder.
path normal(const path& given) {
    const path result = given.lexically_normal();
    return result.has_filename() || !result.has_relative_path() ? result : result.parent_path();
}

// Also a text that begins with "/" stays below the folder.
path below(const path& folder, const std::string& text) {
    return folder.empty() ? path(text) : folder / path(text).relative_path();
}

common::Result<path> find_folder(const platform::Host& host, const std::string& name) {
    if (name == "home") return host.folders.home_dir();
    if (name == "appData") return host.folders.app_data_dir();
    if (name == "temp") return host.folders.temporary_dir();
    const auto folder = name == "download"   ? user_folder(host, UserFolder::download)
                        : name == "desktop"  ? user_folder(host, UserFolder::desktop)
                        : name == "document" ? user_folder(host, UserFolder::documents)
                                             : std::nullopt;
    if (!folder) return common::fail("there is no folder \"" + name + "\"", common::ErrorKind::not_found);
    return *folder;
}

}  // namespace

// They work on the text alone; nothing need exist.
void add_path_operations(commands::Table& table, const platform::Host& host) {
    using Parts = std::vector<std::string>;
    using Text = std::optional<std::string>;

    table.add("plugin:path|basename", {"path", "extension"}, [](const std::string& given, const Text& extension) {
        std::string name = normal(given).filename();
        if (extension && name.size() > extension->size() && name.ends_with(*extension))
            name.resize(name.size() - extension->size());
        return name;
    });
    table.add("plugin:path|dirname", {"path"},
              [](const std::string& given) { return normal(given).parent_path().string(); });
    table.add("plugin:path|extname", {"path"}, [](const std::string& given) {
        const std::string extension = normal(given).extension();
        return extension.empty() ? extension : extension.substr(1);
    });
    table.add("plugin:path|is_absolute", {"path"}, [](const std::string& given) { return path(given).is_absolute(); });
    table.add("plugin:path|normalize", {"path"}, [](const std::string& given) { return normal(given).string(); });
    table.add("plugin:path|join", {"paths"}, [](const Parts& parts) {
        std::string joined;  // a path would be taken apart anew for each part
        for (const std::string& part : parts) joined += (joined.empty() ? "" : "/") + part;
        return normal(joined).string();
    });
    // As a command line would go from folder to folder, beginning at the user's home.
    table.add("plugin:path|resolve", {"paths"}, [&host](const Parts& parts) {
        path result = host.folders.home_dir();
        for (const std::string& part : parts) result /= part;
        return normal(result).string();
    });
    table.add("plugin:path|resolve_directory", {"directory", "path"},
              [&host](const std::string& directory, const Text& text) -> common::Result<std::string> {
                  TRY(const path folder, find_folder(host, directory));
                  return normal(text ? below(folder, *text) : folder).string();
              });
}

}  // namespace app
