#pragma once
// The folders that the user's desktop keeps for downloads and documents, as its file user-dirs.dirs names them.

#include <filesystem>
#include <optional>

#include "platform/host.hpp"

namespace app {

enum class UserFolder { download, desktop, documents };

// None when the user has none of that kind.
std::optional<std::filesystem::path> user_folder(const platform::Host& host, UserFolder folder);

}  // namespace app
