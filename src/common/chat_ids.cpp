#include "common/chat_ids.hpp"

#include <algorithm>

namespace common {

std::optional<std::string_view> room_id_localpart(std::string_view text) {
    if (!text.starts_with('!') || text.size() > 255) return std::nullopt;
    text.remove_prefix(1);
    const size_t colon = text.find(':');
    const bool has_server = colon != text.npos;
    const auto holds_only = [](std::string_view part, std::string_view marks) {
        return !part.empty() && std::ranges::all_of(part, [&](char letter) {
            return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
                   (letter >= '0' && letter <= '9') || marks.contains(letter);
        });
    };
    const std::string_view local = text.substr(0, colon);
    if (!holds_only(local, has_server ? "+-./=_" : "-_")) return std::nullopt;
    if (has_server && !holds_only(text.substr(colon + 1), "-.:")) return std::nullopt;
    return local;
}

}  // namespace common
