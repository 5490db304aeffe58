#include "voice/capture/helper.hpp"

#include "common/log.hpp"
#include "platform/output_lines.hpp"

namespace voice {

common::Result<std::unique_ptr<platform::Child>> start_helper(
    platform::Host& host, const std::string& mode, const std::filesystem::path& file,
    std::vector<std::pair<std::string, std::string>> environment) {
    constexpr const char* own_program = "/proc/self/exe";  // also once an update has put another file in its place
    const auto lines = std::make_shared<platform::OutputLines>(common::log);
    const auto log = [lines](platform::Stream, std::string_view bytes) { lines->receive(bytes); };
    return host.children.start(
        {.program = own_program, .arguments = {mode, file}, .environment = std::move(environment)}, log, true);
}

}  // namespace voice
