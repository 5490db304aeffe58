#include "platform/paths.hpp"

#include <glib.h>

#include <algorithm>

#include "common/text.hpp"

namespace platform {

std::string lower_case(std::string_view text) {
    std::string lower;
    while (!text.empty()) {
        const common::Character character = common::first_character(text);
        if (character.valid)
            common::append_character(lower, g_unichar_tolower(character.code));
        else
            lower += text.substr(0, character.size);
        text.remove_prefix(character.size);
    }
    return lower;
}

std::string unquoted_forward_slash_path(std::string_view text) {
    std::string result(text);
    std::ranges::replace(result, '\\', '/');
    std::erase(result, '"');
    return result;
}

bool lies_inside(const std::filesystem::path& path, const std::filesystem::path& folder) {
    const auto without_links = [](const std::filesystem::path& link) {
        std::error_code error;
        const std::filesystem::path target = std::filesystem::canonical(link, error);
        return error ? link : target;
    };
    const std::filesystem::path inner = without_links(path), outer = without_links(folder);
    return std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first == outer.end();
}

}  // namespace platform
