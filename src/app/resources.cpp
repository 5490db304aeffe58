#include "app/resources.hpp"

namespace app {

std::filesystem::path find_resources(const std::filesystem::path& program) {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::canonical(program, error).parent_path();
    const std::filesystem::path beside = folder / "resources";
    return std::filesystem::is_directory(beside, error) ? beside : folder.parent_path() / "share/quill";
}

}  // namespace app
