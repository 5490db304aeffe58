#include "platform/paths.hpp"

#include <glib.h>

#include <algorithm>

#include "common/text.hpp"

namespace platform {

std::string forward_slash_path(std::string_view path) {
    std::string text(path);
    std::ranges::replace(text, '\\', '/');
    std::string_view rest = text;
    if (rest.starts_with("//?/")) rest.remove_prefix(4);

    std::string key;
    while (!rest.empty()) {
        const common::Character character = common::first_character(rest);
        if (character.valid)
            common::append_character(key, g_unichar_tolower(character.code));
        else
            key += rest.substr(0, character.size);
        rest.remove_prefix(character.size);
    }
    return key;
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
