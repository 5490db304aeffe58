#pragma once
// Values in the text of environment files, lines of the form KEY=value. There are two kinds of them.

#include <optional>
#include <string>
#include <string_view>

#include "common/result.hpp"

namespace common {

// Of a hand-written file: lines may be indented or commented out, values stand bare or in either kind of quotes. None
// when the value is empty.
std::optional<std::string> env_text_value(std::string_view text, std::string_view key);

// Of a file that a shell script wrote: the key begins its line, and a value in single quotes may hold more of them, as
// the shell writes them. An empty value is one.
std::optional<std::string> env_file_value(std::string_view text, std::string_view key);

enum class EnvQuotes { none, single };  // single: as a shell writes them
enum class EnvPlace { same, end };      // where the line of a key goes that is there already

// The text with that value, or without that key when there is no value. The other lines stay. Fails when the value
// holds a control character, which could begin another line.
Result<std::string> set_env_value(std::string_view text, std::string_view key, const std::optional<std::string>& value,
                                  EnvQuotes quotes, EnvPlace place = EnvPlace::same);

}  // namespace common
