#include "logging/page_text.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "common/text.hpp"

namespace logging {
namespace {

#define LETTERS "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"
#define DIGITS "0123456789"
constexpr std::string_view letters = LETTERS;
constexpr std::string_view digits = DIGITS;
constexpr std::string_view strict_word_characters = LETTERS DIGITS "-._";
constexpr std::string_view word_characters = LETTERS DIGITS "-._:";
constexpr std::string_view identifier_characters = LETTERS DIGITS "+-./=_~";
constexpr std::string_view alias_characters = LETTERS DIGITS "+-.=_~";
constexpr std::string_view server_characters = LETTERS DIGITS "-.";
constexpr std::string_view local_part_characters = LETTERS DIGITS "%+-._";
#undef LETTERS
#undef DIGITS

// What looks like an address but is a package of some version, or a file.
constexpr std::string_view file_endings[] = {"js",  "ts",  "rs",  "py",  "md",  "mjs",  "cjs",  "tsx", "jsx",
                                             "map", "htm", "css", "txt", "log", "html", "json", "wasm"};

std::string keep(std::string_view text, std::string_view characters, size_t limit) {
    std::string word;
    for (const char c : text)
        if (word.size() < limit && characters.contains(c)) word += c;
    return word.empty() ? "unknown" : word;
}

// Where the run of these characters ends that begins at `at`.
size_t skip(std::string_view text, size_t at, std::string_view characters) {
    return std::min(text.find_first_not_of(characters, at), text.size());
}

// Pages report addresses as they stand in URLs. Only what marks an identifier is decoded.
std::string decode_safe_escapes(std::string_view text) {
    constexpr std::pair<std::string_view, char> escapes[] = {
        {"%21", '!'}, {"%23", '#'}, {"%24", '$'}, {"%3a", ':'}, {"%40", '@'}};
    std::string result;
    for (size_t at = 0; at < text.size();) {
        const std::string escape = text[at] == '%' ? common::lower_ascii(text.substr(at, 3)) : "";
        const auto found = std::ranges::find(escapes, escape, &std::pair<std::string_view, char>::first);
        const bool is_safe = found != std::end(escapes);
        result += is_safe ? found->second : text[at];
        at += is_safe ? escape.size() : 1;
    }
    return result;
}

std::string strip_url_queries(std::string_view text) {
    std::string result;
    size_t copied = 0;
    for (const std::string_view word : common::words(text)) {
        size_t query = word.find('?');
        if (query == std::string_view::npos && word.contains("://")) query = word.find('#');
        if (query == std::string_view::npos || !word.substr(0, query).contains('/')) continue;
        const size_t start = word.data() - text.data();
        result += text.substr(copied, start + query - copied);
        result += "?<q>";
        copied = start + word.size();
    }
    return result.append(text.substr(copied));
}

bool is_mail_domain(std::string_view domain) {
    const size_t dot = domain.rfind('.');
    if (dot == std::string_view::npos) return false;
    const std::string ending = common::lower_ascii(domain.substr(dot + 1));
    return ending.size() >= 2 && skip(ending, 0, letters) == ending.size() &&
           std::ranges::find(file_endings, ending) == std::end(file_endings);
}

// The bytes of the Matrix identifier with which the text begins, 0 when it is none.
size_t identifier_size(std::string_view text) {
    const char sigil = text[0];
    if (!std::string_view("@!$#").contains(sigil)) return 0;
    const size_t name_end = skip(text, 1, sigil == '#' ? alias_characters : identifier_characters);
    if (name_end == 1) return 0;
    if (!text.substr(name_end).starts_with(':')) {
        constexpr size_t shortest_event = 20;  // newer events have no server in their names
        return sigil == '$' && name_end > shortest_event ? name_end : 0;
    }
    const size_t server = name_end + 1;
    const size_t server_end = skip(text, server, server_characters);
    if (server_end == skip(text, server, digits)) return 0;
    if (!text.substr(server_end).starts_with(':')) return server_end;
    const size_t port_end = skip(text, server_end + 1, digits);
    return port_end == server_end + 1 || text.substr(port_end).starts_with(':') ? server_end : port_end;
}

uint32_t fnv_1a(std::string_view text) {
    uint32_t hash = 0x811c9dc5;
    for (const char c : text) hash = (hash ^ static_cast<unsigned char>(c)) * 16777619;
    return hash;
}

std::string mask_identifiers(std::string_view text) {
    std::string result;
    for (size_t at = 0; at < text.size();) {
        if (text[at] == '@' && at > 0 && local_part_characters.contains(text[at - 1])) {
            const size_t end = skip(text, at + 1, server_characters);
            if (is_mail_domain(text.substr(at + 1, end - at - 1))) {
                result.resize(result.find_last_not_of(local_part_characters) + 1);
                result += "<email>";
                at = end;
                continue;
            }
        }
        const size_t size = identifier_size(text.substr(at));
        if (size == 0)
            result += text[at++];
        else if (text[at] == '@')
            result += "@<user>";
        else if (text[at] == '#')
            result += "#<alias>";
        else
            result += fmt::format("{}~{:08x}", text[at], fnv_1a(text.substr(at, size)));
        at += size;
    }
    return result;
}

std::string collapse_json_spans(std::string_view text) {
    constexpr size_t none = std::string_view::npos;
    struct Span {
        size_t start;
        size_t end;  // the closing bracket; none when the text ends first
    };
    // From the end backwards, the next closing bracket and the next sign of JSON are always known.
    std::vector<Span> spans;
    std::vector<size_t> closing_braces, closing_squares;
    size_t quote = none, colon = none, brace = none;
    for (size_t at = text.size(); at-- > 0;) {
        const char c = text[at];
        if (c == '"' || c == '\'') quote = at;
        if (c == ':') colon = at;
        if (c == '}') closing_braces.push_back(at);
        if (c == ']') closing_squares.push_back(at);
        if (c != '{' && c != '[') continue;
        std::vector<size_t>& closing = c == '{' ? closing_braces : closing_squares;
        Span span{at, none};
        if (!closing.empty()) {
            span.end = closing.back();
            closing.pop_back();
        }
        if (std::min(quote, c == '{' ? colon : brace) < span.end) spans.push_back(span);
        if (c == '{') brace = at;
    }

    std::string result;
    size_t copied = 0;
    for (auto span = spans.rbegin(); span != spans.rend(); ++span) {
        if (span->start < copied) continue;  // lies within the last one
        result += text.substr(copied, span->start + 1 - copied);
        result += "…";
        if (span->end == none) return result;
        copied = span->end;
    }
    return result.append(text.substr(copied));
}

}  // namespace

std::string sanitize_word_strict(std::string_view text) { return keep(text, strict_word_characters, 32); }
std::string sanitize_word(std::string_view text) { return keep(text, word_characters, 64); }

std::string on_one_line(std::string_view text) {
    std::string spaced;
    while (!text.empty()) {
        const common::Character character = common::first_character(text);
        if (common::is_control(character.code))
            spaced += ' ';
        else
            spaced += text.substr(0, character.size);
        text.remove_prefix(character.size);
    }
    std::string result;
    for (const std::string_view word : common::words(spaced)) {
        if (!result.empty()) result += ' ';
        result += word;
    }
    return result;
}

std::string cap(std::string_view text, size_t limit) {
    if (common::count_characters(text) <= limit) return std::string(text);
    return std::string(common::first_characters(text, limit - 1)) + "…";
}

std::string clean_and_cap(std::string_view text, size_t limit) { return cap(on_one_line(text), limit); }

std::string mask_page_text(std::string_view text) {
    return collapse_json_spans(mask_identifiers(strip_url_queries(decode_safe_escapes(text))));
}

std::string mask_long_quotes(std::string_view text) {
    constexpr size_t shortest = 40;
    std::string result;
    for (size_t at = 0; at < text.size();) {
        const bool is_quote = std::string_view("\"'`").contains(text[at]);
        const size_t end = is_quote ? text.find(text[at], at + 1) : std::string_view::npos;
        if (end != std::string_view::npos && common::count_characters(text.substr(at + 1, end - at - 1)) >= shortest) {
            result += text[at];
            result += "<text>";
            at = end;
        }
        result += text[at++];
    }
    return result;
}

}  // namespace logging
