#include "app/operations/operations.hpp"
#include "commands/catalogue.hpp"

namespace app {
namespace {

// "plugin:fs|read_file"
std::string refusal(const std::string& name) {
    const size_t start = name.find(':') + 1;
    const std::string plugin = name.substr(start, name.find('|') - start);
    if (plugin == "http" || plugin == "os" || plugin == "process") return "plugin " + plugin + " not found";
    // Bounded by scopes, and no scope comes with their grants.
    if (plugin == "fs" || plugin == "shell") return name + " is not allowed by the scope";
    return name + " is not supported";
}

}  // namespace

void add_refusals(commands::Table& table) {
    for (const commands::Entry& entry : commands::shell_operations()) {
        const std::string name(entry.name);
        if (table.find(name)) continue;
        table.add(name, {}, [text = refusal(name)]() -> common::Result<> { return common::fail(text); });
    }
}

}  // namespace app
