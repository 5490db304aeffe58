#include "app/context/assets.hpp"

#include <gtest/gtest.h>

#include "packed_pages.hpp"

namespace app {
namespace {

const std::string source_map(5000, '{');

TEST(Assets, ResolvesPaths) {
    const std::string pages = packed_pages({{"index.html", "client"},
                                            {"about.html", "about"},
                                            {"call/index.html", "call"},
                                            {"call/copy/index.html", "call"},
                                            {"assets/app.js", "script"},
                                            {"assets/app.js.map", source_map},
                                            {"assets/empty.css", ""},
                                            {"it's \"50%\" $x #1 ü.PNG", "picture"}});
    const struct {
        std::string path;
        std::string body;
        std::string media_type;
    } cases[] = {
        {"/", "client", "text/html; charset=utf-8"},
        {"", "client", "text/html; charset=utf-8"},
        {"/about", "about", "text/html; charset=utf-8"},
        {"/call", "call", "text/html; charset=utf-8"},
        {"/call/copy/", "call", "text/html; charset=utf-8"},
        {"/assets/app.js", "script", "text/javascript; charset=utf-8"},
        {"//assets//app.js", "script", "text/javascript; charset=utf-8"},
        {"/assets/app.js.map", source_map, "application/json"},
        {"/assets/empty.css", "", "text/css; charset=utf-8"},
        {"/it's%20%2250%25%22%20$x%20%231%20%C3%BC.PNG", "picture", "image/png"},
        // What no file is called gets the client, with the client's type and policy.
        {"/assets/APP.js", "client", "text/html; charset=utf-8"},
        {"/../zzz.png", "client", "text/html; charset=utf-8"},
    };
    for (const auto& [path, body, media_type] : cases) {
        SCOPED_TRACE(path);
        const auto asset = resolve_asset(path, pages);
        ASSERT_TRUE(asset);
        EXPECT_EQ(asset->body, body);
        EXPECT_EQ(asset->media_type, media_type);
        EXPECT_EQ(asset->security_policy.starts_with("default-src 'self'"), media_type.starts_with("text/html"));
    }
}

TEST(Assets, DamagedFileIsAnError) {
    std::string pages = packed_pages({{"index.html", "client"}, {"last.map", source_map}});
    ASSERT_LT(pages.size(), source_map.size());
    pages.back() ^= 0x55;  // the last file's last byte
    EXPECT_FALSE(resolve_asset("/last.map", pages));
    EXPECT_TRUE(resolve_asset("/", pages));
}

}  // namespace
}  // namespace app
