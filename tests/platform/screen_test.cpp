#include "platform/screen.hpp"

#include <png.h>

#include <cstdlib>
#include <thread>

#include "../common/own_display.hpp"
#include "platform/x_connection.hpp"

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

// The program in front, which hands over what is selected in it: all at once, or one piece after the other. It falls
// silent when there is no further one.
class ProgramInFront {
public:
    ProgramInFront(XConnection connection, std::vector<std::string> pieces)
        : connection_(std::move(connection)), pieces_(std::move(pieces)) {
        xcb_create_window(connection_, 0, window_, connection_.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0,
                          nullptr);
        put(connection_.root(), "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, {reinterpret_cast<const char*>(&window_), 4});
        put(window_, "_NET_WM_NAME", connection_.atom("UTF8_STRING"), "Brief an Jörg");
        xcb_set_selection_owner(connection_, window_, XCB_ATOM_PRIMARY, XCB_CURRENT_TIME);
        connection_.atom("");  // all of it has happened once this is answered
        thread_ = std::jthread([this](const std::stop_token& stop) {
            while (!stop.stop_requested())
                if (const auto event = connection_.wait_for_event(10)) answer(*event);
        });
    }

private:
    void put(xcb_window_t window, std::string_view name, xcb_atom_t type, std::string_view bytes) {
        const uint8_t bits = type == XCB_ATOM_WINDOW ? 32 : 8;
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window, connection_.atom(name), type, bits,
                            static_cast<uint32_t>(bytes.size() * 8 / bits), bytes.data());
    }
    void put_next_piece() {
        if (next_ < pieces_.size())
            put(receiver_, "QUILL_SELECTION", connection_.atom("UTF8_STRING"), pieces_[next_++]);
    }
    void answer(const xcb_generic_event_t& event) {
        if (event.response_type == XCB_PROPERTY_NOTIFY &&
            reinterpret_cast<const xcb_property_notify_event_t&>(event).state == XCB_PROPERTY_DELETE)
            put_next_piece();
        if (event.response_type != XCB_SELECTION_REQUEST) return;
        const auto& request = reinterpret_cast<const xcb_selection_request_event_t&>(event);
        receiver_ = request.requestor;
        if (pieces_.size() == 1) {
            put_next_piece();
        } else if (!pieces_.empty()) {
            const uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
            xcb_change_window_attributes(connection_, receiver_, XCB_CW_EVENT_MASK, &changes);
            put(receiver_, "QUILL_SELECTION", connection_.atom("INCR"), "");
        }
        const xcb_atom_t place = pieces_.empty() ? xcb_atom_t{XCB_ATOM_NONE} : request.property;
        const xcb_selection_notify_event_t notice{
            XCB_SELECTION_NOTIFY, 0, 0, request.time, receiver_, request.selection, request.target, place};
        xcb_send_event(connection_, false, receiver_, 0, reinterpret_cast<const char*>(&notice));
    }

    const XConnection connection_;
    const std::vector<std::string> pieces_;
    size_t next_ = 0;
    const xcb_window_t window_ = xcb_generate_id(connection_);
    xcb_window_t receiver_ = 0;
    std::jthread thread_;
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
