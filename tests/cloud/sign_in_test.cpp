/*
 * Plays the browser's part in a sign-in. A command runs on a thread of its own and opens an
 * address; the tests take port and challenge from it and send a code or a finished grant to the
 * program's local server. Then they compare the command's outcome, the vault and what the control
 * was told. Later tests let sign-outs, a stalled vault, a change of cloud or another owner come in
 * between. Time is the host's clock, which moves when a test advances it.
 */
#include "cloud/sign_in.hpp"

#include <sys/stat.h>

#include <fstream>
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
    // Tasks may still use the members below, which are gone by the time the base class's
    // destructor ends them.
    ~SignInTest() override { end_tasks(); }

    // The command returns when the sign-in is over, so it can't run on the test's thread. The
    // future waits for it when destroyed: a test has to bring its command to an end or it hangs.
    std::future<std::string> begin(const std::string& command, Json arguments = Json::Object()) {
        return std::async(std::launch::async, [=, this] { return call(table, command, arguments); });
    }
    // Where the program has sent the browser.
    common::Url opened() {
        EXPECT_TRUE(becomes_true([&] { return !desktop.last_opened().empty(); }));
        return common::parse_url(desktop.last_opened()).value_or({});
    }
    // Waits until the browser was sent somewhere; the address must have a query.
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
    // The same form serves as the cloud's answer to a code and as what a page posts directly.
    Json::Object grant(const std::string& challenge, const std::string& token = "T", const std::string& user = "u1") {
        return {{"token", token}, {"userId", user}, {"challenge", challenge}};
    }
    void redeem_gives(Json::Object grant) {
        server.answers({{"POST /api/auth/cli-login/redeem", Json::Object{{"body", std::move(grant)}}}});
    }

    const std::string code = std::string(40, 'c');

    // Stands before sign_in_, which is built with it and has to be destroyed first.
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
    // The cloud has no answer for the code yet. The sign-in survives this, as it does the useless
    // grants below.
    EXPECT_EQ(browse("GET", "?code=" + code + proof), "502 Sign-in did not complete");
    // A foreign challenge, a token with a space, the very mark of a signed-out entry, and a token
    // of 8193 characters.
    for (const Json::Object& useless : {grant("another"), grant(challenge, "a b"), grant(challenge, "__signed_out__"),
                                        grant(challenge, std::string(8193, 'a'))}) {
        redeem_gives(useless);
        EXPECT_EQ(browse("GET", "?code=" + code + proof), "502 Sign-in did not complete");
    }
    redeem_gives(grant(challenge));
    EXPECT_EQ(browse("GET", "?code=" + code + proof), "200 Signed in");
    EXPECT_EQ(outcome.get(), "\"u1\"");
    EXPECT_EQ(signed_in(), "T u1");
    // A single message, so none of the failed attempts reached the control.
    EXPECT_EQ(control.told(), std::vector<std::string>{"cloud_login_start: u1 T"});
    EXPECT_TRUE(becomes_true([&] { return seen_events() == std::vector<std::string>{"cloud-login-complete \"u1\""}; }));
}

TEST_F(SignInTest, RefusesAnotherAccountAndLateOnes) {
    sign_in();
    auto outcome = begin("cloud_login_start_for_account", Json::Object{{"expectedUserId", "u1"}});
    const std::string challenge = parameter("challenge");
    EXPECT_EQ(browse("POST", "", "T2"), R"(400 {"error":"bad json","ok":false})");
    // Challenge and token are both wrong; the answer shows that the challenge is looked at first.
    EXPECT_EQ(browse("POST", "", common::write_json(grant("x", ""))),
              R"(403 {"error":"challenge mismatch","ok":false})");
    EXPECT_EQ(browse("POST", "", common::write_json(grant(challenge, ""))),
              R"(400 {"error":"missing fields","ok":false})");
    // Unlike the refusals before it, this one ends the command, since challenge and fields are
    // right and just the account isn't.
    EXPECT_EQ(browse("POST", "", common::write_json(grant(challenge, "T2", "u2"))),
              R"(403 {"error":"another cloud account","ok":false})");
    EXPECT_EQ(outcome.get(), "!the browser is signed in to another cloud account");
    EXPECT_EQ(signed_in(), "cloud-token u1");

    // Signs out while the browser is away, then lets it return once with a code and once with a
    // grant. Both must get a 409 although the local server still listens.
    for (const bool brings_code : {true, false}) {
        // Without this, opened() would at once find the address of the sign-in before.
        desktop.forget();
        outcome = begin("cloud_login_start");
        const std::string late = parameter("challenge");
        EXPECT_EQ(call(table, "cloud_logout"), R"({"cloudSessionDestroyed":true,"localVoiceRevocation":"not-needed"})");
        EXPECT_EQ(brings_code ? browse("GET", "?code=" + code + "&challenge=" + late)
                              : browse("POST", "", common::write_json(grant(late))),
                  brings_code ? "409 Sign-in did not complete" : R"(409 {"error":"signed out","ok":false})");
        EXPECT_EQ(outcome.get(), "!a cloud logout ran since this sign-in began");
    }
    EXPECT_EQ(signed_in(), "no cloud session stored for " + base);
    EXPECT_TRUE(server.requests().empty());  // no code was redeemed

    desktop.forget();
    outcome = begin("cloud_login_start");
    // Called for its waiting: the sign-in must have sent the browser off before the clock moves.
    parameter("port");
    host.clock.advance(300s);
    EXPECT_EQ(outcome.get(), "!sign-in timed out");
}

TEST_F(SignInTest, TakesACodeThatComesAtTheLastMoment) {
    auto outcome = begin("cloud_login_start");
    const std::string challenge = parameter("challenge");
    // The delay of half a second keeps the code's redemption under way while the clock passes the
    // limit.
    server.answers({{"POST /api/auth/cli-login/redeem", Json::Object{{"delay", 0.5}, {"body", grant(challenge)}}}});
    host.clock.advance(299s);
    auto page =
        std::async(std::launch::async, [&] { return browse("GET", "?code=" + code + "&challenge=" + challenge); });
    // The last second may pass only after the code has reached the cloud; 299 s and 1 s then make
    // up the 300 s at which a waiting sign-in times out.
    EXPECT_TRUE(becomes_true([&] { return !server.requests().empty(); }));
    host.clock.advance(1s);
    EXPECT_EQ(page.get(), "200 Signed in");
    EXPECT_EQ(outcome.get(), "\"u1\"");
}

TEST_F(SignInTest, SigningOutWaitsForNoScriptOfTheEngine) {
    write_checkout(layout.checkout(), "");
    const std::string where = (folder / "where").native();
    // Asked with -c where things lie, the engine now gives no answer until the file exists. The
    // vault's script still runs, as it is called without -c.
    write_program(layout.engine_dir() / "runtime/python/bin/python3",
                  "[ \"$1\" != -c ] && exec sh \"$@\"; until cat " + where + " 2>/dev/null; do sleep 0.05; done");
    sign_in();
    auto outcome = begin("cloud_logout");
    // The session has to be gone while that question is still open.
    EXPECT_TRUE(becomes_true([&] { return signed_in() == "no cloud session stored for " + base; }));
    // Lets the question end, after which the sign-out can finish its work in the workspace.
    write(where, folder / "workspace");
    EXPECT_EQ(outcome.get(), R"({"cloudSessionDestroyed":true,"localVoiceRevocation":"not-needed"})");
    EXPECT_TRUE(read(folder / "workspace/state/auth/managed-credentials.json").contains(R"("quarantined": true)"));
}

// Holds a sign-in in the middle of its writing and starts a sign-out there. A FIFO in place of the
// user's id does it: opening one end waits until somebody opens the other, so the vault's script
// goes on when the test reads or writes.
TEST_F(SignInTest, TellsNobodyOfASessionThatIsSignedOutAtOnce) {
    const std::filesystem::path user_id = entry("WYF_CLOUD_USER_ID", base);
    ASSERT_EQ(::mkfifo(user_id.c_str(), 0600), 0);  // holds up the vault
    auto signing_in = begin("cloud_login_start");
    // The page gets its answer before the vault is done, as this same thread feeds the FIFO
    // afterwards.
    browse("POST", "", common::write_json(grant(parameter("challenge"))));
    std::ofstream(user_id) << "u0";  // who was there before
    // The stored user u0 differs from u1, so the old token is marked before the new id is written.
    // The sign-in now waits in that write.
    EXPECT_TRUE(becomes_true([&] { return read(entry("WYF_CLOUD_TOKEN", base)) == "__signed_out__"; }));
    auto signing_out = begin("cloud_logout");
    // The sign-out tells the control before it gets its turn at the vault, which the sign-in still
    // holds up.
    EXPECT_TRUE(becomes_true([&] { return !control.told().empty(); }));
    std::string written;
    // Takes the new id out of the FIFO and so releases the sign-in.
    std::ifstream(user_id) >> written;
    EXPECT_EQ(written, "u1");
    // Later access to this entry would wait for another end that nobody opens.
    std::filesystem::remove(user_id);
    EXPECT_EQ(signing_in.get(), "!a cloud logout followed this sign-in at once");
    signing_out.get();
    // Two equal messages, both from the sign-out; the sign-in, though it got as far as storing,
    // has told nothing.
    EXPECT_EQ(control.told(), std::vector<std::string>(2, "cloud_logout: nobody"));
    EXPECT_EQ(signed_in(), "no cloud session stored for " + base);
}

TEST_F(SignInTest, TellsTheEngineOnceTheVaultWorksAgainAndAfterAChangeOfCloud) {
    const SessionRelay relay(engine, control, session, gate_);
    // Looks at the last message alone, since a change of cloud can put others before it.
    const auto hears = [&](const std::string& last) {
        return becomes_true([&] { return !control.told().empty() && control.told().back() == last; });
    };
    const std::string nobody = "sidecar-supervisor: nobody", somebody = "sidecar-supervisor: u1 cloud-token";
    sign_in();
    write(vault / "out-of-order", "");
    control.sidecar_starts();
    EXPECT_TRUE(hears(nobody));
    std::filesystem::remove(vault / "out-of-order");
    // The relay must be asleep before the clock moves, or its sleep would start after the 5 s had
    // been added.
    EXPECT_TRUE(becomes_true([&] { return host.clock.longest_sleep().has_value(); }));
    host.clock.advance(5s);
    EXPECT_TRUE(hears(somebody));

    ASSERT_TRUE(session.note_cloud_environment("dev.wyf.example", {}));
    EXPECT_TRUE(hears(nobody));
    // Back at the first cloud, whose entries were left alone, the same session counts again.
    ASSERT_TRUE(session.note_cloud_environment("wyf.example", {}));
    EXPECT_TRUE(hears(somebody));
    // The relay is local and would otherwise be gone before the fixture ends the tasks.
    end_tasks();
}

TEST_F(SignInTest, TellsTheEngineOnlyOfItsOwnersAccount) {
    write_checkout(layout.checkout(), "");
    write(folder / "where", folder / "settings");
    write(folder / "settings/channels/wayfarer/access.json", R"({"tofuOwner":"@a:b","tofuOwnerCloudUserId":"u1"})");
    const SessionRelay relay(engine, control, session, gate_);
    // u2 isn't the owner named in access.json: the sign-in succeeds, but the engine hears of
    // nobody. With u1 it hears the token.
    for (const std::string user : {"u2", "u1"}) {
        desktop.forget();
        auto outcome = begin("cloud_login_start");
        browse("POST", "", common::write_json(grant(parameter("challenge"), "T", user)));
        EXPECT_EQ(outcome.get(), '"' + user + '"');
        control.sidecar_starts();
        // Keeps the messages of the two rounds in order for the comparison below.
        EXPECT_TRUE(becomes_true([&] { return control.told().back().starts_with("sidecar"); }));
    }
    EXPECT_EQ(control.told(), (std::vector<std::string>{"cloud_login_start: nobody", "sidecar-supervisor: nobody",
                                                        "cloud_login_start: u1 T", "sidecar-supervisor: u1 T"}));
}

}  // namespace
}  // namespace cloud
