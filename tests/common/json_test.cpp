#include "common/json.hpp"

#include <gtest/gtest.h>

using namespace std::string_view_literals;

namespace common {
namespace {

TEST(Json, WritesWhatItRead) {
    struct {
        std::string_view read, written;
    } const cases[]{
        {R"( {"b": [1, -2, true, null], "a": {}} )", R"({"a":{},"b":[1,-2,true,null]})"},
        {R"({"a": 1, "b": 2, "a": 3})", R"({"a":3,"b":2})"},  // the last of repeated members
        {"18446744073709551615", "18446744073709551615"},
        {"123456789012345678901234567890", "123456789012345678901234567890"},
        {"[1.0, 1, 1.10, 1E5, 0.1]", "[1.0,1,1.10,1E5,0.1]"},
        {R"("\u0001\u00e9\ud83d\ude00\/\"\n")", "\"\\u0001\u00e9\U0001F600/\\\"\\n\""},
        {R"("\ud83d \uDE00\ud83d\ud83d\ude00 \\ud83d")", "\"\uFFFD \uFFFD\uFFFD\U0001F600 \\\\ud83d\""},  // halves
    };
    for (const auto& [read, written] : cases) {
        const auto json = parse_json(read);
        ASSERT_TRUE(json) << read;
        EXPECT_EQ(write_json(*json), written);
    }
    EXPECT_EQ(write_json(Json::Array{0.5, 3.0, 1e300, std::numeric_limits<double>::infinity()}),
              "[0.5,3.0,1e+300,null]");
    EXPECT_EQ(write_json("a\xFF\xC3z"), "\"a\uFFFD\uFFFDz\"");
}

TEST(Json, RefusesWhatIsNotOneValue) {
    const std::string deepest = std::string(128, '[') + std::string(128, ']');
    EXPECT_TRUE(parse_json(deepest));
    EXPECT_FALSE(parse_json("[" + deepest + "]"));
    for (const auto text :
         {""sv, "{} {}"sv, "{}\0{}"sv, "[1,]"sv, "{\"a\"}"sv, "'a'"sv, "NaN"sv, "01"sv, "\"\xFF\""sv, "\"a"sv})
        EXPECT_FALSE(parse_json(text)) << text;
}

TEST(Json, TellsNumbersAndMembersApart) {
    const Json json =
        *parse_json(R"({"whole": 7, "fraction": 7.0, "large": 18446744073709551615, "twice": 1, "twice": 2})");
    EXPECT_EQ(json["whole"].as_integer(), 7);
    EXPECT_EQ(json["whole"].as_number(), 7.0);
    EXPECT_EQ(json["fraction"].as_integer(), std::nullopt);
    EXPECT_EQ(json["large"].as_integer(), std::nullopt);
    EXPECT_EQ(json["large"].as_unsigned(), UINT64_MAX);
    EXPECT_TRUE(json["none"]["deeper"].is_null());
    EXPECT_TRUE(json.as_object()->repeats("twice"));
    EXPECT_EQ(json["twice"].as_integer(), 2);
}

TEST(Json, SortsFreeFormObjectsOnly) {
    Json::Object record(Json::Object::Order::declared);
    record.append("z", Json::Object{{"b", 1}, {"a", Json::Array{}}});
    record.append("a", Json::Array{1, Json::Object{}});
    EXPECT_EQ(write_json(record), R"({"z":{"a":[],"b":1},"a":[1,{}]})");
    EXPECT_EQ(write_json(sorted(record)), R"({"a":[1,{}],"z":{"a":[],"b":1}})");
    EXPECT_EQ(write_json_pretty(record), R"({
  "z": {
    "a": [],
    "b": 1
  },
  "a": [
    1,
    {}
  ]
})");

    record.append("z", 2);
    record.set("z", 3);
    EXPECT_EQ(write_json(record), R"({"z":3,"a":[1,{}]})");
}

}  // namespace
}  // namespace common
