#include "state/agent_owner.hpp"

#include "common/text.hpp"
#include "platform/documents.hpp"

namespace state {

bool is_matrix_user_id(std::string_view text) {
    const size_t colon = text.find(':');
    if (!text.starts_with('@') || text.size() >= 256 || colon == std::string_view::npos) return false;
    if (colon == 1 || colon + 1 == text.size()) return false;
    for (std::string_view rest = text; !rest.empty();) {
        const common::Character character = common::first_character(rest);
        if (common::is_blank(character.code) || common::is_control(character.code)) return false;
        rest.remove_prefix(character.size);
    }
    return true;
}

OwnerRecord read_wayfarer_owner(const std::filesystem::path& cli_settings) {
    const auto document = platform::read_document(cli_settings / "channels/wayfarer/access.json");
    if (!document) return {.unreadable = true};
    OwnerRecord record;
    if (std::string owner = (*document)["tofuOwner"].text_or(""); is_matrix_user_id(owner)) record.owner = owner;
    if (std::string user_id = (*document)["tofuOwnerCloudUserId"].text_or(""); !user_id.empty())
        record.cloud_user_id = user_id;
    return record;
}

}  // namespace state
