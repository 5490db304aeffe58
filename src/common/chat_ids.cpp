#include "common/chat_ids.hpp"

#include <algorithm>

namespace common {
namespace {

bool holds_only(std::string_view part, std::string_view marks) {
    return !part.empty() && std::ranges::all_of(part, [&](char letter) {
        return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
               (letter >= '0' && letter <= '9') || marks.contains(letter);
    });
}

}  // namespace

bool is_chat_id(std::string_view text, char kind) {
    const size_t colon = text.find(':');
    return text.starts_with(kind) && text.size() <= 255 && colon != text.npos &&
           holds_only(text.substr(1, colon - 1), "+-./=_") && holds_only(text.substr(colon + 1), "-.:");
}

std::optional<std::string_view> room_id_localpart(std::string_view text) {
    if (is_chat_id(text, '!')) return text.substr(1, text.find(':') - 1);
    if (text.starts_with('!') && text.size() <= 255 && holds_only(text.substr(1), "-_")) return text.substr(1);
    return std::nullopt;
}

}  // namespace common
