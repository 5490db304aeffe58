#include <gtest/gtest.h>

#include "app/updates/signature.hpp"
#include "app/updates/version.hpp"

namespace {

TEST(Version, KnowsTheNewerOne) {
    const char* const ordered[] = {"0.8.30",     "0.9.0",       "1.0.0-alpha", "1.0.0-alpha.1", "1.0.0-alpha.b",
                                   "1.0.0-rc.2", "1.0.0-rc.10", "1.0.0",       "1.0.1+build.7", "1.10.0"};
    for (const auto* one = std::begin(ordered); one != std::end(ordered); ++one)
        for (const auto* other = std::begin(ordered); other != std::end(ordered); ++other)
            EXPECT_EQ(app::is_newer(*one, *other), one > other) << *one << " and " << *other;
    EXPECT_FALSE(app::is_newer("1.0.0+b", "1.0.0+a"));
    for (const char* text : {"", "2", "2.0", "2.0.0.0", "02.0.0", "2.0.0-", "2.0.0-01", "2.0.0+", "2.0.0/..", "v2.0.0"})
        EXPECT_FALSE(app::is_version(text)) << text;
}

std::string base64(const std::string& text) {
    std::string result(sodium_base64_encoded_len(text.size(), sodium_base64_VARIANT_ORIGINAL), '\0');
    sodium_bin2base64(result.data(), result.size(), reinterpret_cast<const unsigned char*>(text.data()), text.size(),
                      sodium_base64_VARIANT_ORIGINAL);
    result.pop_back();  // its end
    return result;
}

TEST(SignatureCheck, TakesOnlyWhatTheMakerHasSigned) {
    // Made by minisign for "hello".
    const std::string key = "untrusted comment: \nRWRvzjVmM+sqbIhPvAWuzJe8x9P15t4K4fJkRa93pZeeAw080EtDRphu\n";
    const std::string other_key = "untrusted comment: \nRWRG0TgoS++TLFKH4hVqhqQwD5m5KAFzjjc5Dexk/wZ77GTTTL73cE+L\n";
    const std::string signature =
        "untrusted comment: signature from minisign secret key\n"
        "RURvzjVmM+sqbA6sJ8eSls92tcn++x23DDJhzRfuBiUg4VN90GaoPcF+YLp5mh7YcFlyXt0bMQdn9Sh11G2bzqVroCYnxLy2Ywc=\n"
        "trusted comment: 2.0.0\n"
        "f/WEWpqHHCMu30FQKwnu1IK8imGfvsLReF4r4sTG+e9kDxjvByPWBogkBjnNoLovZvLsYxNkjVcIQ/YAmhxdCQ==\n";
    const std::string of_another_version = std::string(signature).replace(signature.find("2.0.0"), 1, "3");
    const struct {
        const char* name;
        std::string bytes;
        std::string signature;
        std::string key;
        const char* problem;
    } cases[] = {
        {"as signed", "hello", base64(signature), base64(key), nullptr},
        {"other bytes", "hellO", base64(signature), base64(key), "its signature does not belong to it"},
        {"another version", "hello", base64(of_another_version), base64(key), "its signature does not belong to it"},
        {"another key", "hello", base64(signature), base64(other_key), "it was signed with another key"},
        {"no signature", "hello", "", base64(key), "the signature cannot be read"},
        {"not in base64", "hello", signature, base64(key), "the signature cannot be read"},
        {"no key", "hello", base64(signature), "", "the public key for updates cannot be read"},
    };
    for (const auto& [name, bytes, signature, key, problem] : cases) {
        app::SignatureCheck check;
        for (const char byte : bytes) check.add({&byte, 1});
        const auto comment = check.finish(signature, key);
        EXPECT_EQ(comment ? *comment : comment.error().text, problem ? problem : "2.0.0") << name;
    }
}

}  // namespace
