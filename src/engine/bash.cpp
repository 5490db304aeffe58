#include "engine/bash.hpp"

namespace engine {

std::filesystem::path Bash::find_git_bash() {
    std::scoped_lock lock(mutex_);
    if (found_) return *found_;
    std::vector<std::filesystem::path> candidates{environment_.get_or("KESTREL_BASH", "")};
    for (const std::filesystem::path& folder : folders_) candidates.push_back(folder / "bash");
    for (const std::filesystem::path& candidate : candidates) {
        std::error_code unreadable;
        if (std::filesystem::is_regular_file(candidate, unreadable)) return *(found_ = candidate);
    }
    return bash_not_installed;
}

common::Result<std::filesystem::path> Bash::ensure_git_bash() {
    std::filesystem::path bash = find_git_bash();
    if (bash != bash_not_installed) return bash;
    return common::fail("bash is not installed. Install it with your system's package manager, then try again.");
}

}  // namespace engine
