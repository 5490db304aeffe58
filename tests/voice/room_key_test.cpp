#include "voice/room_key.hpp"

#include "../cloud/cloud_test.hpp"
#include "common/url.hpp"

namespace voice {
namespace {

using common::Json;

class RoomKeyTest : public cloud::CloudTest {
protected:
    RoomKeyTest() {
        addresses.room_secrets_ports = {*common::parse_url(server.address())->port};
        write_checkout(layout.checkout(), "");
        write(folder / "where", place);
        add_room_key_commands(table, engine);
    }

    std::string seed(const std::string& room = "!r:a.org", bool replace = false) {
        return call(
            table, "room_secret_seed_gemini_key",
            Json::Object{{"base", server.address()}, {"accessToken", "M"}, {"roomId", room}, {"replace", replace}});
    }
    static Json::Object slot(int version, const std::string& status, bool enabled = true) {
        return {{"id", 7},
                {"slot_version", version},
                {"status", status},
                {"enabled", enabled},
                {"env_var_name", "ROOMSEC_GEMINI_API_KEY"}};
    }

    const std::filesystem::path place = folder / "workspace";
};

TEST_F(RoomKeyTest, GoesOnlyToThePlatform) {
    const state::Addresses addresses;
    const std::string front_door =
        "a loopback base must be the rig's front door: https://…:9996 or http://…:9995, with no path";
    const struct {
        std::string base, outcome;
    } cases[] = {
        {" https://api.wyf.example// ", "https://api.wyf.example"},
        {"https://wayfarer.example:8443", "https://wayfarer.example:8443"},
        {"http://127.0.0.1:9995/", "http://127.0.0.1:9995"},
        {"https://localhost:9996", "https://localhost:9996"},
        {"wyf.example", "the base is not a URL"},
        {"https://a@wyf.example", "the base carries userinfo"},
        {"https://wyf.example?a", "the base carries a query"},
        {"https://wyf.example#a", "the base carries a fragment"},
        {"https://127.1:9996", "the base's host is ambiguous"},
        {"http://127.0.0.1:9995/api", front_door},
        {"http://localhost", front_door},
        {"http://wyf.example", "plain http is allowed only for the rig's front door"},
        {"ftp://wyf.example", "the base must be an https URL"},
        {"https://notwyf.example", "notwyf.example is not a platform host"},
    };
    for (const auto& [base, outcome] : cases) {
        const auto checked = check_room_secrets_base(addresses, base);
        EXPECT_EQ(checked ? *checked : checked.error().text, outcome) << base;
    }
}

TEST_F(RoomKeyTest, FillsTheRoomsSlotOnce) {
    EXPECT_EQ(call(table, "desktop_gemini_key_status"), R"({"available":false,"source":null,"managed_only":false})");
    EXPECT_EQ(seed(), R"({"outcome":"no-local-key","http_status":null,"slot_id":"1","slot_version":1,"reason":null})");
    write(vault / "GEMINI_API_KEY", "own");
    EXPECT_EQ(call(table, "desktop_gemini_key_status"), R"({"available":true,"source":"vault","managed_only":false})");
    EXPECT_EQ(seed(), R"({"outcome":"stored","http_status":null,"slot_id":"1","slot_version":2,"reason":null})");
    EXPECT_EQ(seed(),
              R"({"outcome":"already-configured","http_status":null,"slot_id":"1","slot_version":2,"reason":null})");
    EXPECT_TRUE(seed("!r:a.org", true).starts_with(R"({"outcome":"stored")"));

    EXPECT_EQ(seed("#r:a.org"), "!room_id must be a Matrix room id: '!' then no '/', '?', '#' or whitespace");
    server.requests();
    seed("!x\\..\\..\\%2e%2e");
    EXPECT_EQ(server.requests()[0]["request"], "GET /api/v1/secrets/rooms/!x%5C..%5C..%5C%252e%252e");
}

TEST_F(RoomKeyTest, SaysWhyItDidNotWorkWithoutTheKey) {
    write(place / ".env", "GEMINI_API_KEY='own'\n");
    const auto with = [&](Json slots, int status, Json written) {
        server.answers(
            {{"GET /api/v1/secrets/rooms/!r:a.org", Json::Object{{"body", Json::Object{{"secrets", slots}}}}},
             {"PUT /api/v1/secrets/rooms/!r:a.org/slots/7/value",
              Json::Object{{"status", status}, {"body", std::move(written)}}}});
        return seed();
    };
    const Json slots = Json::Array{slot(1, "", false), slot(3, "empty")};
    EXPECT_EQ(with(slots, 400, Json::Object{{"message", "own is no key"}, {"reason", "bad"}}),
              R"({"outcome":"http-error","http_status":400,"slot_id":"7","slot_version":3,)"
              R"x("reason":"[redacted] is no key (bad)"})x");
    const auto stale = [](Json slot) { return Json::Object{{"reason", "stale_slot_version"}, {"slot", slot}}; };
    EXPECT_TRUE(with(slots, 409, stale(slot(4, "configured"))).starts_with(R"({"outcome":"already-configured")"));
    server.requests();
    EXPECT_TRUE(with(slots, 409, stale(slot(4, "empty"))).starts_with(R"({"outcome":"http-error","http_status":409)"));
    EXPECT_EQ(server.requests().size(), 3u);  // one more attempt
    EXPECT_TRUE(with(slots, 409, stale(slot(4, "empty", false))).contains("the slot was disabled"));
    EXPECT_TRUE(with(slots, 200, slot(4, "empty")).contains("the slot is empty after the write, not configured"));
    EXPECT_TRUE(with("none", 200, "").contains("the room's secrets configuration had no slot list"));
}

}  // namespace
}  // namespace voice
