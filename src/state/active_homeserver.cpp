#include "state/active_homeserver.hpp"

#include "common/text.hpp"
#include "platform/files.hpp"

namespace state {

std::optional<std::string> read_active_homeserver(const platform::Folders& folders) {
    const auto text = platform::read_file(folders.app_data_dir() / "channels/active-homeserver");
    const std::string_view name = common::trim(text ? *text : "");
    return name.empty() ? std::nullopt : std::optional(std::string(name));
}

}  // namespace state
