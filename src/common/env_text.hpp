#pragma once
// Values from the text of environment files, lines of the form KEY=value. There are two kinds of them.

#include <optional>
#include <string>
#include <string_view>

namespace common {

// Of a hand-written file: lines may be indented or commented out, values stand bare or in either kind of quotes. None
// when the value is empty.
std::optional<std::string> env_text_value(std::string_view text, std::string_view key);

// Of a file that a shell script wrote: the key begins its line, and a value in single quotes may hold more of them, as
// the shell writes them. An empty value is one.
std::optional<std::string> env_file_value(std::string_view text, std::string_view key);

}  // namespace common
