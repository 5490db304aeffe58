#include "common/text.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

namespace common {

Character first_character(std::string_view text) {
    constexpr Character broken{0xFFFD, 1, false, true};
    const auto byte = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned char lead = byte(0);
    if (lead < 0x80) return {lead, 1, true, true};
    if (lead < 0xC2 || lead > 0xF4) return broken;
    const size_t size = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    char32_t code = lead & (0xFF >> (size + 1));
    for (size_t i = 1; i < size; ++i) {
        if (i == text.size()) return {0xFFFD, i, false, false};
        unsigned char low = 0x80, high = 0xBF;
        if (i == 1) {  // keeps out over-long forms, surrogates and what lies beyond U+10FFFF
            if (lead == 0xE0) low = 0xA0;
            if (lead == 0xED) high = 0x9F;
            if (lead == 0xF0) low = 0x90;
            if (lead == 0xF4) high = 0x8F;
        }
        if (byte(i) < low || byte(i) > high) return {0xFFFD, i, false, true};
        code = code << 6 | (byte(i) & 0x3F);
    }
    return {code, size, true, true};
}

void append_character(std::string& text, char32_t code) {
    const auto put = [&](char32_t byte) { text += static_cast<char>(byte); };
    if (code < 0x80) {
        put(code);
    } else if (code < 0x800) {
        put(0xC0 | code >> 6);
        put(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
        put(0xE0 | code >> 12);
        put(0x80 | (code >> 6 & 0x3F));
        put(0x80 | (code & 0x3F));
    } else {
        put(0xF0 | code >> 18);
        put(0x80 | (code >> 12 & 0x3F));
        put(0x80 | (code >> 6 & 0x3F));
        put(0x80 | (code & 0x3F));
    }
}

bool is_utf8(std::string_view bytes) {
    while (!bytes.empty()) {
        const Character character = first_character(bytes);
        if (!character.valid) return false;
        bytes.remove_prefix(character.size);
    }
    return true;
}

std::string to_utf8(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size());
    while (!bytes.empty()) {
        const Character character = first_character(bytes);
        if (character.valid)
            text += bytes.substr(0, character.size);
        else
            text += "\uFFFD";
        bytes.remove_prefix(character.size);
    }
    return text;
}

bool is_blank(char32_t code) {
    return (code >= 0x09 && code <= 0x0D) || code == 0x20 || code == 0x85 || code == 0xA0 || code == 0x1680 ||
           (code >= 0x2000 && code <= 0x200A) || code == 0x2028 || code == 0x2029 || code == 0x202F || code == 0x205F ||
           code == 0x3000;
}

bool is_control(char32_t code) { return code < 0x20 || (code >= 0x7F && code <= 0x9F); }

std::string_view trim(std::string_view text) {
    while (!text.empty()) {
        const Character character = first_character(text);
        if (!is_blank(character.code)) break;
        text.remove_prefix(character.size);
    }
    return trim_end(text);
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        size_t start = text.size() - 1;
        while (start > 0 && (static_cast<unsigned char>(text[start]) & 0xC0) == 0x80) --start;
        const Character character = first_character(text.substr(start));
        if (!is_blank(character.code) || start + character.size != text.size()) break;
        text = text.substr(0, start);
    }
    return text;
}

std::vector<std::string_view> words(std::string_view text) {
    std::vector<std::string_view> result;
    size_t start = 0;
    for (size_t at = 0; at < text.size();) {
        const Character character = first_character(text.substr(at));
        if (is_blank(character.code)) {
            if (at > start) result.push_back(text.substr(start, at - start));
            start = at + character.size;
        }
        at += character.size;
    }
    if (start < text.size()) result.push_back(text.substr(start));
    return result;
}

bool has_blank(std::string_view text) {
    const auto parts = words(text);
    return !text.empty() && (parts.empty() || parts[0].size() < text.size());
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> result = split(text, '\n');
    if (result.back().empty()) result.pop_back();
    for (std::string_view& line : result)
        if (line.ends_with('\r')) line.remove_suffix(1);
    return result;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> result;
    for (size_t end; (end = text.find(separator)) != std::string_view::npos; text.remove_prefix(end + 1))
        result.push_back(text.substr(0, end));
    result.push_back(text);
    return result;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string result;
    for (const std::string& part : parts) {
        if (&part != &parts.front()) result += separator;
        result += part;
    }
    return result;
}

std::string replace_all(std::string text, std::string_view from, std::string_view to) {
    if (from.empty()) return text;
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

size_t count_characters(std::string_view text) {
    size_t count = 0;
    for (; !text.empty(); ++count) text.remove_prefix(first_character(text).size);
    return count;
}

std::string_view first_characters(std::string_view text, size_t count) {
    size_t end = 0;
    for (; count > 0 && end < text.size(); --count) end += first_character(text.substr(end)).size;
    return text.substr(0, end);
}

std::optional<uint64_t> parse_unsigned(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    return !text.empty() && end == text.end() && error == std::errc() ? std::optional(number) : std::nullopt;
}

std::string lower_ascii(std::string_view text) {
    std::string result(text);
    for (char& c : result)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    return result;
}

bool equals_ignoring_ascii_case(std::string_view one, std::string_view other) {
    return lower_ascii(one) == lower_ascii(other);
}

bool contains_ignore_ascii_case(const std::vector<std::string>& list, std::string_view text) {
    return std::ranges::any_of(list, [&](const auto& entry) { return equals_ignoring_ascii_case(entry, text); });
}

std::string strip_ansi_codes(std::string_view text) {
    constexpr char escape = '\x1B';
    std::string result;
    while (true) {
        const size_t start = std::min(text.find(escape), text.size());
        result += text.substr(0, start);
        text.remove_prefix(start);
        if (text.size() < 2) return result;
        text.remove_prefix(1);
        if (text.front() == '[') {
            const auto last = std::find_if(text.begin() + 1, text.end(), [](char c) { return c >= 0x40 && c <= 0x7E; });
            text = std::string_view(last == text.end() ? last : last + 1, text.end());
        } else if (text.front() == ']') {
            // Ends with a bell or with ESC and a back slash; what else follows that ESC is text again.
            const size_t end = std::min(text.find_first_of("\x07\x1B"), text.size());
            const bool by_escape = end < text.size() && text[end] == escape;
            text.remove_prefix(std::min(end + 1, text.size()));
            if (by_escape && text.starts_with('\\')) text.remove_prefix(1);
        } else {
            text.remove_prefix(first_character(text).size);
        }
    }
}

std::string strip_control_chars(std::string_view text, std::string_view kept) {
    std::string result;
    while (!text.empty()) {
        const Character character = first_character(text);
        if (!is_control(character.code) || kept.find(text.front()) != std::string_view::npos)
            result += text.substr(0, character.size);
        text.remove_prefix(character.size);
    }
    return result;
}

std::string strip_ascii_blanks(std::string_view bytes) {
    std::string result(bytes);
    std::erase_if(result, [](char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r'; });
    return result;
}

std::string shell_single_unquote(std::string_view text) {
    text = trim(text);
    if (text.size() < 2 || !text.starts_with('\'') || !text.ends_with('\'')) return std::string(text);
    return replace_all(std::string(text.substr(1, text.size() - 2)), "'\"'\"'", "'");
}

std::string percent_decode(std::string_view text) {
    std::string bytes;
    for (size_t at = 0; at < text.size(); ++at) {
        const std::string_view digits = text.substr(at + 1, 2);
        unsigned char byte = 0;
        if (text[at] == '%' && digits.size() == 2 &&
            std::from_chars(digits.begin(), digits.end(), byte, 16).ptr == digits.end()) {
            bytes += static_cast<char>(byte);
            at += 2;
        } else {
            bytes += text[at];
        }
    }
    return to_utf8(bytes);
}

std::string percent_encode(std::string_view text, std::string_view also_encoded) {
    std::string result;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < 0x20 || byte > 0x7E || also_encoded.find(c) != std::string_view::npos)
            result += fmt::format("%{:02X}", byte);
        else
            result += c;
    }
    return result;
}

std::string percent_encode_component(std::string_view text) {
    return percent_encode(text, " !\"#$%&'()*+,/:;<=>?@[\\]^`{|}");
}

}  // namespace common
