/*
 * Converts between a room's name and id, the key of its agent and the name of the vault entry. A
 * key is a slug of the room's name and a suffix from its id; the vault form has capitals and
 * underscores in place of small letters and dashes. The suffix alone finds a room's entries again,
 * so they are found even after the room is renamed.
 */
#include "chat/room_host_names.hpp"

#include <algorithm>

#include "common/chat_ids.hpp"
#include "common/text.hpp"
#include "runtimes/local_agents.hpp"

namespace chat {
namespace {

constexpr std::string_view beginning = "SIGNAL_HOST_";

bool is_key_character(char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-'; }

std::string in_vault(std::string_view key) {
    std::string name;
    for (const char c : key) name += c == '-' ? '_' : c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    return name;
}

}  // namespace

common::Result<std::string> room_key_suffix(std::string_view room_id) {
    room_id = common::trim(room_id);
    const auto localpart = common::room_id_localpart(room_id);
    if (!localpart) return common::fail("not a Matrix room id: " + std::string(room_id));
    // Takes fewer than six when the id is short. "Xy_9Z8" becomes "xy-9z8".
    std::string suffix = common::lower_ascii(localpart->substr(0, 6));
    std::ranges::replace_if(
        suffix, [](char c) { return !is_key_character(c); }, '-');
    return suffix;
}

common::Result<std::string> room_host_key(std::string_view room_name, std::string_view room_id) {
    TRY(const std::string suffix, room_key_suffix(room_id));
    // A name of nothing but signs or non-ASCII letters gives no usable slug, so "room" stands in.
    const bool has_name =
        std::ranges::any_of(common::lower_ascii(room_name), [](char c) { return is_key_character(c) && c != '-'; });
    std::string name = has_name ? runtimes::slugify_agent_id(room_name).substr(0, 40) : "room";
    // The cut at 40 may leave a dash at the end, which would double the one before the suffix.
    name.erase(name.find_last_not_of('-') + 1);
    return name + "-" + suffix;
}

std::string vault_name_of(std::string_view key) { return std::string(beginning) + in_vault(key); }

common::Result<std::vector<std::string>> room_host_names(std::vector<std::string> vault_names,
                                                         std::string_view room_id) {
    TRY(const std::string suffix, room_key_suffix(room_id));
    // The end includes the separator: "_ABC1_2" doesn't match a name ending in "XABC1_2".
    std::erase_if(vault_names, [end = in_vault("-" + suffix)](const std::string& name) {
        return !is_room_host_name(name) || !name.ends_with(end);
    });
    std::ranges::sort(vault_names);
    return vault_names;
}

bool is_room_host_name(std::string_view vault_name) { return vault_name.starts_with(beginning); }

std::optional<std::string> key_of_vault_name(std::string_view name) {
    if (!is_room_host_name(name)) return std::nullopt;
    std::string key = common::lower_ascii(name.substr(beginning.size()));
    std::ranges::replace(key, '_', '-');
    if (key.empty() || key[0] == '-' || !std::ranges::all_of(key, is_key_character)) return std::nullopt;
    return key;
}

}  // namespace chat
