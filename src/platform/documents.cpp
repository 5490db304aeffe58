#include "platform/documents.hpp"

namespace platform {
namespace {

using common::Json, common::Result;

Result<Json> parse_document(const std::filesystem::path& path, const std::optional<std::string>& text) {
    if (!text) return Json(Json::Object());
    auto document = common::parse_json(*text);
    if (!document) return common::fail(path.native() + " is damaged: " + document.error().text);
    if (!document->as_object()) return common::fail(path.native() + " is damaged: it is not a JSON object");
    return document;
}

std::string text_of(const Json& value, const DocumentForm& form) {
    const bool pretty = form.layout == DocumentForm::Layout::pretty;
    return (pretty ? common::write_json_pretty(value) : common::write_json(value)) + (form.line_feed ? "\n" : "");
}

}  // namespace

Result<Json> read_document(const std::filesystem::path& path) {
    TRY(const auto text, read_file_if_present(path));
    return parse_document(path, text);
}

Result<> write_document(const std::filesystem::path& path, const Json& value, const DocumentForm& form) {
    return write_file_atomic(path, text_of(value, form), std::filesystem::perms(0600), form.links);
}

Result<> edit_document(const std::filesystem::path& path, const DocumentForm& form, const Change& change) {
    const Edit edit = [&](const std::optional<std::string>& old) -> Result<std::optional<std::string>> {
        auto document = parse_document(path, old);
        const bool begins_anew = !document && form.damaged != DocumentForm::Damaged::fails;
        if (begins_anew && form.damaged == DocumentForm::Damaged::is_set_aside)
            CHECK(write_file_atomic(path.native() + ".damaged", *old));
        if (begins_anew) document = Json(Json::Object());
        if (!document) return std::move(document).failure();
        Json::Object& members = *document->as_object();
        const Json::Object before = members;
        CHECK(change(members));
        if (members == before && !begins_anew) return old;
        if (members.empty() && form.empty == DocumentForm::Empty::is_removed) return std::optional<std::string>();
        return text_of(*document, form);
    };
    return edit_file(path, edit, form.links);
}

}  // namespace platform
