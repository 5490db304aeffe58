#include "cloud/sign_in.hpp"

#include <future>

#include "../common/call.hpp"
#include "cloud/session_relay.hpp"
#include "cloud/sign_out.hpp"
#include "cloud_test.hpp"
#include "common/url.hpp"
#include "net/http_client.hpp"

namespace cloud {
namespace {

using common::Json;
using namespace std::chrono_literals;

class SignInTest : public CloudTest {
protected:
    SignInTest() {
        sign_in_.add_commands(table);
        sign_out_.add_commands(table);
    }
    ~SignInTest() override { end_tasks(); }

    std::future<std::string> begin(const std::string& command, Json arguments = Json::Object()) {
        return std::async(std::launch::async, [=, this] { return call(table, command, arguments); });
    }
    // Where the program has sent the browser.
    common::Url opened() {
        EXPECT_TRUE(becomes_true([&] { return !desktop.last_opened().empty(); }));
        return common::parse_url(desktop.last_opened()).value_or({});
    }
    std::string parameter(const std::string& name) {
        for (const common::FormField& field : common::parse_form(*opened().query))
            if (field.name == name) return field.value;
        return "";
    }
    // "200 first heading"
    std::string browse(const std::string& method, const std::string& query, const std::string& body = "") {
        const auto answer = client_.send({.method = method,
                                          .url = "http://127.0.0.1:" + parameter("port") + "/kestrel-cli-login" + query,
                                          .body = body},
                                         {});
        if (!answer) return answer.error().text;
        const size_t heading = answer->body.find("<h1>");
        return std::to_string(answer->status) + " " +
               (heading == std::string::npos
                    ? answer->body
                    : answer->body.substr(heading + 4, answer->body.find("</h1>") - heading - 4));
    }
    Json::Object grant(const std::string& challenge, const std::string& token = "T", const std::string& user = "u1") {
        return {{"token", token}, {"userId", user}, {"challenge", challenge}};
    }
    void redeem_gives(Json::Object grant) {
        server.answers({{"POST /api/auth/cli-login/redeem", Json::Object{{"body", std::move(grant)}}}});
    }

    const std::string code = std::string(40, 'c');

    OwnerGate gate_{engine};

private:
    net::HttpClient client_{host.environment};
    SignIn sign_in_{engine, control, session, gate_};
    SignOut sign_out_{engine, control, session};
};

TEST_F(SignInTest, RedeemsTheCodeThatTheBrowserBrings) {
    auto outcome = begin("cloud_login_start");
    const std::string challenge = parameter("challenge"), proof = "&challenge=" + challenge;
    EXPECT_EQ(opened().origin() + opened().path, base + "/cli-login");
    EXPECT_EQ(browse("GET", "?code=" + code), "404 not found");
    EXPECT_EQ(browse("GET", "?code=short" + proof), "404 not found");
    EXPECT_EQ(browse("GET", "?code=" + code + proof), "502 Sign-in did not complete");
    redeem_gives(grant("another"));
    EXPECT_EQ(browse("GET", "?code=" + code + proof), "502 Sign-in did not complete");
    redeem_gives(grant(challenge));
    EXPECT_EQ(browse("GET", "?code=" + code + proof), "200 Signed in");
    EXPECT_EQ(outcome.get(), "\"u1\"");
    EXPECT_EQ(signed_in(), "T u1");
    EXPECT_EQ(control.told(), std::vector<std::string>{"cloud_login_start: u1 T"});
    EXPECT_TRUE(becomes_true([&] { return seen_events() == std::vector<std::string>{"cloud-login-complete \"u1\""}; }));
}

TEST_F(SignInTest, RefusesAnotherAccountAndLateOnes) {
    sign_in();
    auto outcome = begin("cloud_login_start_for_account", Json::Object{{"expectedUserId", "u1"}});
    const std::string challenge = parameter("challenge");
    EXPECT_EQ(browse("POST", "", "T2"), R"(400 {"error":"bad json","ok":false})");
    EXPECT_EQ(browse("POST", "", common::write_json(grant("x", ""))),
              R"(403 {"error":"challenge mismatch","ok":false})");
    EXPECT_EQ(browse("POST", "", common::write_json(grant(challenge, ""))),
              R"(400 {"error":"missing fields","ok":false})");
    EXPECT_EQ(browse("POST", "", common::write_json(grant(challenge, "T2", "u2"))),
              R"(403 {"error":"another cloud account","ok":false})");
    EXPECT_EQ(outcome.get(), "!the browser is signed in to another cloud account");
    EXPECT_EQ(signed_in(), "T u1");

    desktop.forget();
    outcome = begin("cloud_login_start");
    const std::string late = parameter("challenge");
    EXPECT_EQ(call(table, "cloud_logout"), R"({"cloudSessionDestroyed":true,"localVoiceRevocation":"not-needed"})");
    EXPECT_EQ(browse("POST", "", common::write_json(grant(late))), R"(200 {"ok":true})");
    EXPECT_EQ(outcome.get(), "!a cloud logout ran since this sign-in began");
    EXPECT_EQ(signed_in(), "no cloud session stored for " + base);

    desktop.forget();
    outcome = begin("cloud_login_start");
    parameter("port");
    host.clock.advance(300s);
    EXPECT_EQ(outcome.get(), "!sign-in timed out");
}

TEST_F(SignInTest, TakesACodeThatComesAtTheLastMoment) {
    auto outcome = begin("cloud_login_start");
    const std::string challenge = parameter("challenge");
    server.answers({{"POST /api/auth/cli-login/redeem", Json::Object{{"delay", 0.5}, {"body", grant(challenge)}}}});
    host.clock.advance(299s);
    auto page =
        std::async(std::launch::async, [&] { return browse("GET", "?code=" + code + "&challenge=" + challenge); });
    EXPECT_TRUE(becomes_true([&] { return !server.requests().empty(); }));
    host.clock.advance(1s);
    EXPECT_EQ(page.get(), "200 Signed in");
    EXPECT_EQ(outcome.get(), "\"u1\"");
}

TEST_F(SignInTest, SigningOutWaitsForNoScriptOfTheEngine) {
    write_checkout(layout.checkout(), "");
    const std::string where = (folder / "where").native();
    write_program(layout.engine_dir() / "runtime/python/bin/python3",
                  "[ \"$1\" != -c ] && exec sh \"$@\"; until cat " + where + " 2>/dev/null; do sleep 0.05; done");
    sign_in();
    auto outcome = begin("cloud_logout");
    EXPECT_TRUE(becomes_true([&] { return signed_in() == "no cloud session stored for " + base; }));
    write(where, folder / "workspace");
    EXPECT_EQ(outcome.get(), R"({"cloudSessionDestroyed":true,"localVoiceRevocation":"not-needed"})");
    EXPECT_TRUE(read(folder / "workspace/state/auth/managed-credentials.json").contains(R"("quarantined": true)"));
}

TEST_F(SignInTest, TellsTheEngineOnlyOfItsOwnersAccount) {
    write_checkout(layout.checkout(), "");
    write(folder / "where", folder / "settings");
    write(folder / "settings/channels/wayfarer/access.json", R"({"tofuOwner":"@a:b","tofuOwnerCloudUserId":"u1"})");
    const SessionRelay relay(engine, control, session, gate_);
    for (const std::string user : {"u2", "u1"}) {
        desktop.forget();
        auto outcome = begin("cloud_login_start");
        browse("POST", "", common::write_json(grant(parameter("challenge"), "T", user)));
        EXPECT_EQ(outcome.get(), '"' + user + '"');
        control.sidecar_starts();
        EXPECT_TRUE(becomes_true([&] { return control.told().back().starts_with("sidecar"); }));
    }
    EXPECT_EQ(control.told(), (std::vector<std::string>{"cloud_login_start: nobody", "sidecar-supervisor: nobody",
                                                        "cloud_login_start: u1 T", "sidecar-supervisor: u1 T"}));
}

}  // namespace
}  // namespace cloud
