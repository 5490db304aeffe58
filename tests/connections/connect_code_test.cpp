#include "connections/connect_code.hpp"

#include <gtest/gtest.h>

namespace connections {
namespace {

TEST(ConnectCodeTest, KnowsNamesOfServers) {
    const struct {
        std::string text, name;  // none when refused
    } cases[] = {
        {" https://Matrix.Example.org// ", "matrix.example.org"},
        {"Example.org:8448", "example.org:8448"},
        {"http://example.org", ""},
        {"example.org:", ""},
        {"example.org:80:80", ""},
        {"example.org/a?b", ""},
        {"user@example.org", ""},
        {".example.org", ""},
        {"LOCALHOST:8008", ""},
        {"intranet", ""},
        {"https://", ""},
    };
    for (const auto& [text, name] : cases) {
        const auto found = normalize_homeserver_name(text);
        EXPECT_EQ(found ? *found : found.error().text, name.empty() ? "not a homeserver name: " + text : name);
    }
}

TEST(ConnectCodeTest, KnowsCodesAndWhoseTheyAre) {
    const struct {
        std::string code;
        bool has_shape, is_for_server;
    } cases[] = {
        {"https://Example.org|t", true, true},
        {"https://relay.example.org:444/a#b|t|u", true, true},
        {"https://x.matrix.example.org?|t", true, true},
        {"https://badexample.org|t", true, false},
        {"https://example.net/.example.org|t", true, false},
        {"https://matrix.example.org:x@example.net/|t", true, false},
        {"https://example.org|" + std::string(2028, 't'), true, true},
        {"https://example.org|" + std::string(2029, 't'), false, true},
        {"https://example.org|", false, true},
        {"https://example.org|t t", false, true},
        {"http://example.org/|t", false, true},
        {"", false, false},
    };
    for (const auto& [code, has_shape, is_for_server] : cases) {
        EXPECT_EQ(connect_code_shape_ok(code), has_shape) << code;
        EXPECT_EQ(code_is_for_server(code, "matrix.example.org:8448"), is_for_server) << code;
    }
}

}  // namespace
}  // namespace connections
