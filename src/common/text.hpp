#pragma once
// Texts are UTF-8. Blanks are Unicode's, also where a text is trimmed or split; limits count characters, not bytes.

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace common {

// One character of a text and the bytes it takes. A broken sequence is one U+FFFD, as the web standard cuts it.
struct Character {
    char32_t code;
    size_t size;
    bool valid;
    bool complete;  // false where the text ended within the character
};
Character first_character(std::string_view text);  // of a text that is not empty
void append_character(std::string& text, char32_t code);

bool is_utf8(std::string_view bytes);
std::string to_utf8(std::string_view bytes);  // broken sequences become U+FFFD

bool is_blank(char32_t code);    // Unicode White_Space
bool is_control(char32_t code);  // U+0000 to U+001F and U+007F to U+009F
std::string_view trim(std::string_view text);
std::string_view trim_end(std::string_view text);
std::vector<std::string_view> words(std::string_view text);  // what stands between blanks
bool has_blank(std::string_view text);
std::vector<std::string_view> lines(std::string_view text);  // without "\n" or "\r\n", and without an empty last one
std::vector<std::string_view> split(std::string_view text, char separator);
// A loop over the parts of a temporary text would read what is gone.
void words(std::same_as<std::string> auto&& text) = delete;
void lines(std::same_as<std::string> auto&& text) = delete;
void split(std::same_as<std::string> auto&& text, char separator) = delete;
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

size_t count_characters(std::string_view text);
std::string_view first_characters(std::string_view text, size_t count);

std::optional<uint64_t> parse_unsigned(std::string_view text);  // decimal digits; one "+" may stand before them

std::string lower_ascii(std::string_view text);
bool equals_ignoring_ascii_case(std::string_view one, std::string_view other);
bool contains_ignore_ascii_case(const std::vector<std::string>& list, std::string_view text);

std::string strip_ansi_codes(std::string_view text);  // what a terminal would take for commands
std::string strip_control_chars(std::string_view text, std::string_view kept = "");
std::string strip_ascii_blanks(std::string_view bytes);  // wherever they stand

// 'it'"'"'s', as environment files hold a value, gives it's; a text without such quotes is only trimmed.
std::string shell_single_unquote(std::string_view text);

std::string percent_decode(std::string_view text);  // a "%" without two hexadecimal digits stays
// Encodes these characters, control characters and all beyond ASCII.
std::string percent_encode(std::string_view text, std::string_view also_encoded);
std::string percent_encode_component(std::string_view text);  // all but letters, digits and "-._~"

}  // namespace common
