#include "engine/node_version.hpp"

#include <fmt/format.h>

#include <charconv>

#include "common/log.hpp"
#include "common/text.hpp"

namespace engine {

bool node_version_below_floor(platform::Host& host, std::string_view path, std::stop_token stop) {
    constexpr int floor = 18;
    const auto node = platform::find_program_on_path(path, "node");
    if (!node) return false;
    const auto output = platform::run_with_timeout(
        host.children, host.clock, {.program = *node, .arguments = {"--version"}}, std::chrono::seconds(5), stop);
    if (!output || !output->exit.success()) return false;

    const std::string text = common::to_utf8(output->out);
    const std::string_view version = common::trim(text);
    std::string_view number = version.substr(0, version.find('.'));
    while (number.starts_with('v')) number.remove_prefix(1);
    int major = 0;
    if (std::from_chars(number.begin(), number.end(), major).ptr != number.end() || number.empty() || major >= floor)
        return false;
    common::log(
        fmt::format("hardened-path: node {} at {} is below {} — bundled node first", version, node->native(), floor));
    return true;
}

}  // namespace engine
