#include "state/engine_environment.hpp"

#include <algorithm>

#include "common/env_text.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

namespace state {
namespace {

using common::Result, common::trim;
using Path = std::filesystem::path;

std::string read(const Path& workspace) { return platform::read_file(workspace / ".env").value_or(""); }

// Whether a line has a value that `strip` leaves something of.
bool has_value(const Path& workspace, std::string_view key, std::string_view (*strip)(std::string_view)) {
    const std::string text = read(workspace), start = std::string(key) + "=";
    return std::ranges::any_of(common::lines(text), [&](std::string_view line) {
        line = trim(line);
        return line.starts_with(start) && !strip(trim(line.substr(start.size()))).empty();
    });
}

std::string_view strip_quotes(std::string_view value) {
    for (const char quote : {'"', '\''}) {
        value.remove_prefix(std::min(value.find_first_not_of(quote), value.size()));
        value = value.substr(0, value.find_last_not_of(quote) + 1);
    }
    return value;
}

}  // namespace

bool engine_env_has_voice_key(const Path& workspace) {
    return std::ranges::any_of(voice_key_names,
                               [&](std::string_view key) { return has_value(workspace, key, strip_quotes); });
}

bool engine_env_has_value(const Path& workspace, std::string_view key) {
    return has_value(workspace, key, [](std::string_view value) { return value; });
}

std::optional<common::Secret> read_engine_env_value(const Path& workspace, std::string_view key) {
    const std::string text = read(workspace);
    std::string_view found;
    for (std::string_view line : common::lines(text)) {
        line = trim(line);
        const size_t equals = line.find('=');
        if (line.starts_with('#') || equals == std::string_view::npos || trim(line.substr(0, equals)) != key) continue;
        found = trim(line.substr(equals + 1));
        const char quote = found.empty() ? 0 : found.front();
        if ((quote == '"' || quote == '\'') && found.back() == quote)
            found = found.size() > 1 ? found.substr(1, found.size() - 2) : "";
    }
    return found.empty() ? std::nullopt : std::optional(common::Secret(std::string(found)));
}

Result<> set_engine_env_value(const Path& workspace, std::string_view key, const common::Secret& value) {
    return platform::edit_file(workspace / ".env", [&](const std::optional<std::string>& old) {
        using Text = std::optional<std::string>;
        auto text = common::set_env_value(old.value_or(""), key, value.reveal(), common::EnvQuotes::none);
        return text ? Result<Text>(Text(*std::move(text))) : Result<Text>(std::move(text).failure());
    });
}

std::optional<common::Secret> read_engine_api_token(const Path& workspace) {
    const std::string text = read(workspace);
    constexpr std::string_view exported = "export ", key = "KESTREL_API_TOKEN=", quotes = "'\"";
    for (std::string_view line : common::lines(text)) {
        line = trim(line);
        if (line.starts_with(exported)) line.remove_prefix(exported.size());
        if (!line.starts_with(key)) continue;
        line = trim(line.substr(key.size()));
        line.remove_prefix(std::min(line.find_first_not_of(quotes), line.size()));
        line = line.substr(0, line.find_last_not_of(quotes) + 1);
        if (!line.empty()) return common::Secret(std::string(line));
    }
    return std::nullopt;
}

}  // namespace state
