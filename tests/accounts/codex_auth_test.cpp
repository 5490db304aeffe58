#include "accounts/codex_auth.hpp"

#include <gtest/gtest.h>

#include "common/json.hpp"

namespace accounts {
namespace {

// {"email":"ann@example.org","name":"Ann ÿ?"} and {"sub":"user-1","name":"Ann"}
constexpr std::string_view with_email = "e30.eyJlbWFpbCI6ImFubkBleGFtcGxlLm9yZyIsIm5hbWUiOiJBbm4gw78_In0.c2ln";
constexpr std::string_view with_name = "e30.eyJzdWIiOiJ1c2VyLTEiLCJuYW1lIjoiQW5uIn0=.c2ln";

TEST(CodexAuth, SaysWhoseSignInItIs) {
    struct Case {
        common::Json tokens;
        std::string id;
        std::optional<std::string> label;
    };
    for (const auto& [tokens, id, label] : std::initializer_list<Case>{
             {common::Json::Object{{"id_token", with_email}, {"account_id", " 8f2d6c1e-3a5b-4c7d "}},
              "8f2d6c1e-3a5b-4c7d|ann@example.org", "ann@example.org"},
             {common::Json::Object{{"id_token", with_name}, {"account_id", ""}}, "user-1", "Ann"},
             {common::Json::Object{{"id_token", "no token"}, {"account_id", "a1"}}, "a1", std::nullopt},
             {common::Json::Object{{"id_token", "a.!.b"}}, "", std::nullopt},
             {nullptr, "", std::nullopt},
         }) {
        const auto found = read_codex_auth_tokens(common::write_json(common::Json::Object{{"tokens", tokens}}));
        EXPECT_EQ(found ? found->id : "", id);
        EXPECT_EQ(found ? found->label : std::nullopt, label);
    }
    EXPECT_FALSE(read_codex_auth_tokens("no JSON"));
}

}  // namespace
}  // namespace accounts
