#include "voice/capture/room_app_picture.hpp"

#include <gtest/gtest.h>

namespace voice {
namespace {

TEST(RoomAppPicture, IsCutOutAndAtMost1600PixelsWide) {
    constexpr double far = 1e300;
    const struct {
        double scale, share;
        CaptureRect rect;
        std::pair<int, int> size;  // 0 for none
    } cases[] = {
        {1, 1, {0, 0, 500, 100}, {500, 100}},   {2, 1, {0, 0, 500, 100}, {1000, 200}},
        {2, 1, {0, 0, 1000, 100}, {1600, 160}}, {2, 0.5, {0, 0, 1000, 100}, {800, 80}},
        {1.5, 1, {0, 0, 3, 3}, {5, 5}},         {1, 1, {-10, -10, far, 20}, {1600, 8}},
        {1, 1, {1999.9, 399.9, 5, 5}, {1, 1}},  {1, 1, {2000, 0, 5, 5}, {0, 0}},
        {1, 1, {-5, 0, 5, 5}, {0, 0}},          {1, 1, {far, far, far, far}, {0, 0}},
    };
    const platform::Picture window{2000, 400, std::vector<uint32_t>(2000 * 400, 0xff123456)};
    for (const auto& [scale, share, rect, size] : cases) {
        const auto part = crop_capture(window, rect, scale, share).value_or(platform::Picture());
        EXPECT_EQ(std::pair(part.width, part.height), size) << rect.x << " " << rect.width << " " << scale;
        EXPECT_TRUE(std::ranges::all_of(part.pixels, [](uint32_t pixel) { return pixel == 0xff123456; }));
    }
}

}  // namespace
}  // namespace voice
