#pragma once
// Texts from pages, made fit for the log: short, on one line, and with the shape of a problem in place of the user's
// data. Pure functions for any thread. Their work grows only with the length of the text, whatever a page sends.

#include <string>
#include <string_view>

namespace logging {

// Only the letters, digits and "-._" of a text; "unknown" when it has none. The second also keeps ":".
std::string sanitize_word_strict(std::string_view text);  // at most 32 characters
std::string sanitize_word(std::string_view text);         // at most 64

std::string cap(std::string_view text, size_t limit);  // cut off with "…" beyond the limit
std::string on_one_line(std::string_view text);        // single blanks in place of control characters
std::string clean_and_cap(std::string_view text, size_t limit);

// Masks people, rooms, addresses, the queries of URLs and JSON.
std::string mask_page_text(std::string_view text);
std::string mask_long_quotes(std::string_view text);

}  // namespace logging
