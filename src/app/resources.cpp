#include "app/resources.hpp"

namespace app {

std::filesystem::path find_resources() {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
    const std::filesystem::path beside = folder / "resources";
    return std::filesystem::is_directory(beside, error) ? beside : folder.parent_path() / "share/quill";
}

}  // namespace app
