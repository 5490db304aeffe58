#include "platform/secrets.hpp"

#include "common/json.hpp"
#include "platform/files.hpp"

namespace platform {
namespace {

using common::Json, common::Result, common::Secret;

std::filesystem::path private_file(const Folders& folders) { return folders.app_data_dir() / "secrets.json"; }

Result<Json> parse_secrets(const std::optional<std::string>& text) {
    if (!text) return Json(Json::Object());
    auto document = common::parse_json(*text);
    if (!document || !document->as_object()) return common::fail("the file of secrets is damaged");
    return document;
}

}  // namespace

Result<std::optional<Secret>> Secrets::get(const std::string& target, std::stop_token) {
    TRY(const auto text, read_file_if_present(private_file(folders_)));
    TRY(const Json document, parse_secrets(text));
    const std::string* value = document[target].as_text();
    return value ? std::optional(Secret(*value)) : std::nullopt;
}

Result<> Secrets::set(const std::string& target, const std::string&, const Secret& value, std::stop_token) {
    return edit_file(private_file(folders_),
                     [&](const std::optional<std::string>& old) -> Result<std::optional<std::string>> {
                         TRY(Json document, parse_secrets(old));
                         document.as_object()->set(target, value.reveal());
                         return common::write_json(document);
                     });
}

Result<> Secrets::remove(const std::string& target, std::stop_token) {
    return edit_file(private_file(folders_),
                     [&](const std::optional<std::string>& old) -> Result<std::optional<std::string>> {
                         TRY(Json document, parse_secrets(old));
                         document.as_object()->remove(target);
                         return common::write_json(document);
                     });
}

}  // namespace platform
