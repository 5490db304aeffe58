#include "cloud/account_deletion.hpp"

#include "cloud_test.hpp"

namespace cloud {
namespace {

using common::Json;

TEST_F(CloudTest, CarriesTheDeletionOfAnAccountToTheCloud) {
    commands::Table table;
    add_account_deletion_commands(table, host, session);
    const auto ask = [&](const std::string& step, const std::string& token, const Json& body = {}) {
        return call(table, "account_deletion_request",
                    Json::Object{{"step", step}, {"accessToken", token}, {"body", body}});
    };
    EXPECT_EQ(ask("Register", "M"), "!unknown account deletion step (register or confirm)");
    for (const std::string& token : {std::string(), std::string("a b"), std::string("ä"), std::string(4097, 'a')})
        EXPECT_EQ(ask("register", token), "!the access token is missing or malformed");
    EXPECT_TRUE(server.requests().empty());

    const std::string longest(64 * 1024, ' ');
    const std::pair<Json::Object, std::string> answers[] = {
        {{{"status", 409}, {"body", R"({"code":7})"}}, R"({"status":409,"body":{"code":7}})"},
        {{{"status", 204}}, R"({"status":204,"body":null})"},
        {{{"body", "<p>"}}, R"({"status":200,"body":null})"},
        {{{"body", longest.substr(1) + "1"}}, R"({"status":200,"body":1})"},
        {{{"body", longest + "1"}}, R"({"status":200,"body":null})"},
        {{{"status", 302}, {"headers", Json::Object{{"Location", "/api/me"}}}}, R"({"status":302,"body":null})"},
    };
    for (const auto& [answer, expected] : answers) {
        server.answers({{"POST /api/account/deletion/confirm", answer}});
        EXPECT_EQ(ask("confirm", "M", Json::Object{{"code", "1"}}), expected);
        const auto requests = server.requests();
        ASSERT_EQ(requests.size(), 1);
        EXPECT_EQ(requests[0]["headers"]["authorization"], "Bearer M");
        EXPECT_EQ(requests[0]["body"], R"({"code":"1"})");
    }
    (void)ask("register", "M");
    EXPECT_EQ(server.requests().back()["headers"]["content-type"], nullptr);
}

}  // namespace
}  // namespace cloud
