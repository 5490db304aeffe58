#include "common/digest.hpp"

#include <gtest/gtest.h>

#include <regex>

namespace common {
namespace {

TEST(Digest, AgreesWithPublishedVectors) {
    EXPECT_EQ(sha256_hex(""), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Digest, WritesAndKnowsHexadecimalText) {
    std::string text = "x";
    append_hex(text, std::string_view("\x00\x0F\xAB", 3));
    EXPECT_EQ(text, "x000fab");

    const std::string digits = "0123456789abcdef0123456789abcdef";
    EXPECT_TRUE(is_hex32(digits));
    for (const std::string& wrong : {digits.substr(1), digits + "0", "A" + digits.substr(1)})
        EXPECT_FALSE(is_hex32(wrong));
}

TEST(Digest, MakesRandomIdentifiers) {
    EXPECT_EQ(random_hex(0), "");
    EXPECT_TRUE(is_hex32(random_token_16()));
    EXPECT_NE(random_token_16(), random_token_16());
    const std::regex form("cg1-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}");
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(std::regex_match(new_uuid_v4(), form));
    const std::string uuid = random_uuid();
    EXPECT_TRUE(is_uuid(uuid));
    for (const std::string& wrong : {uuid + "0", "A" + uuid.substr(1), "-" + uuid.substr(0, 35)})
        EXPECT_FALSE(is_uuid(wrong));
}

}  // namespace
}  // namespace common
