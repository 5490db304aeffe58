#include "accounts/codex_auth.hpp"

#include "common/base64.hpp"
#include "common/json.hpp"
#include "common/text.hpp"

namespace accounts {
namespace {

using common::Json;

// What an identity token says: the second of its three parts. Null when it cannot be read.
Json claims_of(std::string_view token) {
    const auto parts = common::split(token, '.');
    if (parts.size() < 2) return {};
    return common::parse_json(common::base64_decode(parts[1]).value_or("")).value_or({});
}

std::optional<std::string> first_text(std::initializer_list<const Json*> values) {
    for (const Json* value : values)
        if (std::string text(common::trim(value->text_or(""))); !text.empty()) return text;
    return std::nullopt;
}

}  // namespace

std::optional<CodexIdentity> read_codex_auth_tokens(std::string_view auth) {
    const Json document = common::parse_json(auth).value_or({});
    const Json& tokens = document["tokens"];
    const Json claims = claims_of(tokens["id_token"].text_or(""));
    const auto account =
        first_text({&tokens["account_id"], &claims["https://api.openai.com/auth"]["chatgpt_account_id"]});
    const auto person = first_text({&claims["email"], &claims["sub"]});
    if (!account && !person) return std::nullopt;
    return CodexIdentity{account && person ? *account + "|" + *person : account.value_or(person.value_or("")),
                         first_text({&claims["email"], &claims["name"]})};
}

}  // namespace accounts
