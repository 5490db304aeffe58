#include "platform/screen.hpp"

#include <png.h>

#include <cstdlib>
#include <thread>

#include "../common/own_display.hpp"
#include "../common/program_in_front.hpp"

namespace platform {
namespace {

using namespace std::chrono_literals;

class ScreenTest : public testing::Test {
protected:
    void type(const std::string& keys) {
        EXPECT_EQ(std::system(("DISPLAY=" + display_.name() + " xdotool " + keys).c_str()), 0);
    }

    const OwnDisplay display_;
    const Environment environment_{{{"DISPLAY", display_.name()}}};
    const XConnection connection_ = *XConnection::open(environment_);
};

TEST_F(ScreenTest, ReadsWhatIsSelectedInFront) {
    EXPECT_FALSE(find_active_window(environment_));
    const std::string much(100'000, 'x');
    const struct {
        std::vector<std::string> pieces;
        std::string text;
    } cases[] = {
        {{" ü€ 𝄞 "}, " ü€ 𝄞 "},
        {{much, "ü", ""}, much + "ü"},
        {{}, ""},  // it isn't a text
        {{much, "ü"}, "the program in front stopped in the middle of its text"},
    };
    for (const auto& [pieces, text] : cases) {
        const ProgramInFront program(*XConnection::open(environment_), pieces);
        const auto window = find_active_window(environment_);
        ASSERT_TRUE(window);
        EXPECT_EQ(window->title, "Brief an Jörg");
        const auto selected = read_selected_text(*window, environment_);
        EXPECT_EQ(selected ? *selected : selected.error().text, text);

        const ProgramInFront other(*XConnection::open(environment_), {"of another program"});
        EXPECT_EQ(read_selected_text(*window, environment_).value_or("failed"), "");
    }
}

TEST_F(ScreenTest, GivesWhatThePersonFrames) {
    const uint32_t colour = 0x3366cc;
    xcb_change_window_attributes(connection_, connection_.root(), XCB_CW_BACK_PIXEL, &colour);
    xcb_clear_area(connection_, false, connection_.root(), 0, 0, 0, 0);
    connection_.atom("");

    const auto let_frame = [&](const std::string& keys) {
        std::jthread person([&] {
            while (take_picture_of_monitor(environment_)->pixels[0] == (0xff000000 | colour))  // until it is darker
                std::this_thread::sleep_for(10ms);
            type(keys);
        });
        return let_person_frame(environment_, {});
    };
    EXPECT_FALSE(*let_frame("sleep 0.1 key Escape"));
    EXPECT_FALSE(*let_frame("click 1"));
    const auto picture = let_frame("mousemove 390 200 mousedown 1 mousemove 341 101 mouseup 1");
    ASSERT_TRUE(picture && *picture);
    EXPECT_EQ((*picture)->width, 50);
    EXPECT_EQ((*picture)->height, 100);

    const std::string png = *encode_png(**picture);
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    ASSERT_TRUE(png_image_begin_read_from_memory(&image, png.data(), png.size()));
    image.format = PNG_FORMAT_BGRA;
    std::vector<uint32_t> pixels(image.width * image.height);
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr));
    EXPECT_EQ(pixels, std::vector<uint32_t>(50 * 100, 0xff000000 | colour));
}

}  // namespace
}  // namespace platform
