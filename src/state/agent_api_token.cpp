#include "state/agent_api_token.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "common/text.hpp"
#include "platform/descriptor.hpp"

namespace state {

common::Result<common::Secret> read_agent_api_token(const std::filesystem::path& workspace) {
    const auto unreadable = [] { return common::fail("token_unreadable"); };
    const std::filesystem::path path = workspace / "state/agent-api.token";
    const platform::Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    if (!file) return errno == ENOENT ? common::fail("token_file_missing") : unreadable();
    struct stat status {};
    std::string text(4097, '\0');
    if (::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return unreadable();
    const ssize_t size = ::read(file.get(), text.data(), text.size());
    if (size < 0 || size > 4096) return unreadable();
    text.resize(static_cast<size_t>(size));
    const std::string_view token = common::trim(text);
    if (token.empty() || !std::ranges::all_of(token, [](char letter) { return letter > ' ' && letter <= '~'; }))
        return unreadable();
    return common::Secret(std::string(token));
}

}  // namespace state
