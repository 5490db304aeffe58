#pragma once
// The shell that runs the engine's scripts: the one that KESTREL_BASH names, else the system's.

#include <filesystem>
#include <mutex>
#include <optional>
#include <vector>

#include "common/result.hpp"
#include "platform/environment.hpp"

namespace engine {

// What find_git_bash() gives when there is no bash; starting it fails.
inline constexpr const char* bash_not_installed = "git-bash-not-installed";

class Bash {
public:
    // The system's bash is looked for in `folders`, which tests replace.
    explicit Bash(const platform::Environment& environment,
                  std::vector<std::filesystem::path> folders = {"/bin", "/usr/bin", "/usr/local/bin"})
        : environment_(environment), folders_(std::move(folders)) {}

    std::filesystem::path find_git_bash();                    // keeps what it has found
    common::Result<std::filesystem::path> ensure_git_bash();  // the same; a failure is a sentence for the user

private:
    const platform::Environment& environment_;
    const std::vector<std::filesystem::path> folders_;
    std::mutex mutex_;
    std::optional<std::filesystem::path> found_;
};

}  // namespace engine
