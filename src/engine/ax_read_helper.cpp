#include "engine/ax_read_helper.hpp"

#include "common/digest.hpp"
#include "common/log.hpp"
#include "platform/computer.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

// A link where the system allows one, for nobody may link a file of root's. Whoever runs the old one keeps it.
std::error_code sync_self_copy(const Path& program, const Path& target) {
    std::error_code error, ignored;
    const auto size = std::filesystem::file_size(program, error);
    if (error) return error;
    const auto time = std::filesystem::last_write_time(program, error);
    if (error) return error;
    if (std::filesystem::file_size(target, ignored) == size &&
        std::filesystem::last_write_time(target, ignored) == time)
        return {};

    const Path sibling = target.native() + "." + common::random_hex(4);
    std::filesystem::create_hard_link(program, sibling, error);
    if (error) {
        std::filesystem::copy_file(program, sibling, error);
        if (!error) std::filesystem::last_write_time(sibling, time, error);
    }
    if (!error) std::filesystem::rename(sibling, target, error);
    // Also after a success: where somebody else has just put a link to the same file, renaming does nothing.
    std::filesystem::remove(sibling, ignored);
    return error;
}

}  // namespace

Path ensure_ax_read_helper(const Layout& layout) {
    const Path target = layout.checkout() / "skills/context-drop/ax-read";
    const std::error_code error = sync_self_copy(platform::running_program(), target);
    if (error && error != std::errc::no_such_file_or_directory)
        common::log("ax-read: could not place " + target.native() + ": " + error.message());
    return target;
}

}  // namespace engine
