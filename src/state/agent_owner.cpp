#include "state/agent_owner.hpp"

#include "common/text.hpp"
#include "platform/documents.hpp"

namespace state {
namespace {

using common::Json, common::Result;
using platform::DocumentForm;
using std::filesystem::path;

constexpr const char* owner_member = "tofuOwner";
constexpr const char* account_member = "tofuOwnerCloudUserId";

constexpr DocumentForm form(DocumentForm::Damaged damaged) {
    return {.layout = DocumentForm::Layout::pretty, .line_feed = true, .damaged = damaged};
}

}  // namespace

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

path wayfarer_access_path(const path& cli_settings) { return cli_settings / "channels/wayfarer/access.json"; }

OwnerRecord read_wayfarer_owner(const path& cli_settings) {
    const auto document = platform::read_document(wayfarer_access_path(cli_settings));
    if (!document) return {.unreadable = true};
    OwnerRecord record;
    if (std::string owner = (*document)[owner_member].text_or(""); is_matrix_user_id(owner)) record.owner = owner;
    if (std::string user_id = (*document)[account_member].text_or(""); !user_id.empty()) record.cloud_user_id = user_id;
    return record;
}

Result<> record_wayfarer_owner(const path& cli_settings, const std::string& owner,
                               const std::optional<std::string>& cloud_user_id) {
    const auto record = [&](Json::Object& members) {
        const Json* former = members.find(owner_member);
        const bool is_same = former && *former == Json(owner);
        members.set(owner_member, owner);
        if (cloud_user_id && !cloud_user_id->empty())
            members.set(account_member, *cloud_user_id);
        else if (!is_same)
            members.remove(account_member);
    };
    return platform::edit_document(wayfarer_access_path(cli_settings), form(DocumentForm::Damaged::is_set_aside),
                                   record);
}

Result<bool> backfill_wayfarer_owner(const path& cli_settings, const std::string& owner) {
    if (!platform::read_document(wayfarer_access_path(cli_settings))) return false;
    bool has_recorded = false;
    const auto record = [&](Json::Object& members) {
        has_recorded = !members.find(owner_member);
        if (has_recorded) members.set(owner_member, owner);
    };
    CHECK(platform::edit_document(wayfarer_access_path(cli_settings), form(DocumentForm::Damaged::fails), record));
    return has_recorded;
}

Result<bool> clear_wayfarer_owner(const path& cli_settings) {
    if (!platform::read_document(wayfarer_access_path(cli_settings))) return false;
    bool has_removed = false;
    const auto clear = [&](Json::Object& members) {
        has_removed = members.remove(owner_member);
        has_removed |= members.remove(account_member);
    };
    CHECK(platform::edit_document(wayfarer_access_path(cli_settings), form(DocumentForm::Damaged::fails), clear));
    return has_removed;
}

}  // namespace state
