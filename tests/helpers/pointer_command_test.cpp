#include "helpers/pointer_command.hpp"

#include <gtest/gtest.h>

#include <cmath>

namespace helpers {
namespace {

TEST(PointerCommand, IsTakenOnceAndWhole) {
    const std::pair<std::string, std::optional<OverlayCommand>> cases[] = {
        {R"({"ts":6,"nx":1,"ny":0.5})", OverlayCommand{.stamp = 6, .place = {1, 0.5}}},
        {R"({"ts":5.5,"nx":-1,"ny":2e9,"sw":800,"sh":"600","label":"here","hide":false,"other":[]})",
         OverlayCommand{.stamp = 5.5, .place = {-1, 2e9}, .screen_width = 800, .label = "here"}},
        {R"({"ts":6,"hide":true})", OverlayCommand{.stamp = 6, .hides = true}},
        {R"({"ts":5,"nx":1,"ny":1})", std::nullopt},  // the last one
        {R"({"ts":5,"hide":true})", std::nullopt},
        {R"({"ts":"6","nx":1,"ny":1})", std::nullopt},
        {R"({"ts":6,"nx":1})", std::nullopt},
        {R"([6])", std::nullopt},
        {R"({"ts":6,"nx":1,"ny")", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& [text, command] : cases) EXPECT_EQ(parse_overlay_command(text, 5), command) << text;
    EXPECT_EQ(read_overlay_command_stamp(R"({"ts":7.5})"), 7.5);
    EXPECT_EQ(read_overlay_command_stamp("{}"), 0);
}

TEST(PointerCommand, MeansTheMonitorThatTheAgentHasSeen) {
    const platform::Monitor left{0, 0, 1280, 1024}, middle{1280, 0, 1920, 1080, true}, right{3200, 0, 1920, 1080};
    const std::vector monitors = {left, middle, right};
    EXPECT_EQ(pick_overlay_monitor(monitors, 1280.9, 1023.1), left);
    EXPECT_EQ(pick_overlay_monitor(monitors, 1920, 1080), middle);
    EXPECT_EQ(pick_overlay_monitor(monitors, 1281, 1024), middle);
    EXPECT_EQ(pick_overlay_monitor(monitors, 0, 0), middle);
    EXPECT_EQ(pick_overlay_monitor({left, right}, 0, 0), left);
}

TEST(PointerCommand, GlidesInAnArc) {
    const Point start = {100, 500}, target = {400, 500};
    const auto [middle, ahead] = overlay_path_point(start, target, 0.5);
    EXPECT_DOUBLE_EQ(middle.x, 250);
    EXPECT_DOUBLE_EQ(middle.y, 470);  // a fifth of the way, of which it takes half
    EXPECT_EQ(ahead, (Point{1, 0}));
    EXPECT_EQ(overlay_path_point(start, target, 0).first, start);
    EXPECT_EQ(overlay_path_point(start, target, 1.5).first, target);
    EXPECT_LT(overlay_path_point(start, target, 0.1).first.x, 110);  // it starts slowly
    EXPECT_EQ(overlay_path_point(start, start, 0.5).second, (Point{0, -1}));
    EXPECT_DOUBLE_EQ(overlay_path_point({0, 0}, {4000, 0}, 0.5).first.y, -40);
}

}  // namespace
}  // namespace helpers
