#include "helpers/pointer_overlay.hpp"

#include <fmt/format.h>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>
#include <xcb/shape.h>

#include <algorithm>
#include <cmath>
#include <filesystem>

#include "common/clock.hpp"
#include "common/log.hpp"
#include "helpers/pointer_picture.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"

namespace helpers {
namespace {

using platform::Owned, platform::XConnection;

void log(const std::string& line) { common::log("pointer-overlay: " + line); }

// Whoever started us holds the other end of our standard input as long as the pointer is wanted. Called when there is
// something to read.
void exit_when_stdin_closes() {
    char bytes[64];
    if (::read(STDIN_FILENO, bytes, sizeof bytes) <= 0) ::_exit(0);
}

// The file's folder, of which the system tells us all changes.
class CommandFile {
public:
    explicit CommandFile(std::filesystem::path path) : path_(std::move(path)) {
        std::error_code ignored;
        if (!std::filesystem::exists(path_, ignored)) (void)platform::write_file_atomic(path_, "{}");
        (void)platform::write_file_atomic(path_.parent_path() / "pointer-overlay.pid", std::to_string(::getpid()));
        is_watched_ = ::inotify_add_watch(changes_.get(), path_.parent_path().c_str(),
                                          IN_CLOSE_WRITE | IN_MOVED_TO | IN_DELETE_SELF | IN_MOVE_SELF) >= 0;
        last_stamp_ = read_overlay_command_stamp(platform::read_file(path_).value_or(""));
    }

    bool is_watched() const { return is_watched_; }  // false once the folder has gone
    int changes() const { return changes_.get(); }

    std::optional<OverlayCommand> next() {
        alignas(inotify_event) char bytes[4096];
        bool is_written = false;
        for (ssize_t size; (size = ::read(changes_.get(), bytes, sizeof bytes)) > 0;)
            for (ssize_t place = 0; place < size;) {
                const auto& event = *reinterpret_cast<const inotify_event*>(bytes + place);
                if (event.len == 0) is_watched_ = false;
                is_written |= event.len > 0 && path_.filename() == event.name;
                place += static_cast<ssize_t>(sizeof event + event.len);
            }
        if (!is_written) return std::nullopt;
        auto command = parse_overlay_command(platform::read_file(path_).value_or(""), last_stamp_);
        if (command) last_stamp_ = command->stamp;
        return command;
    }

private:
    const std::filesystem::path path_;
    const platform::Descriptor changes_{::inotify_init1(IN_CLOEXEC | IN_NONBLOCK)};
    bool is_watched_ = false;
    double last_stamp_ = 0;
};

// Above all others, and clicks go through it.
class PointerWindow {
public:
    static common::Result<PointerWindow> open(const XConnection& connection) {
        for (auto depth = xcb_screen_allowed_depths_iterator(&connection.screen()); depth.rem; xcb_depth_next(&depth))
            if (depth.data->depth == 32 && xcb_depth_visuals_length(depth.data) > 0)
                return PointerWindow(connection, xcb_depth_visuals(depth.data)->visual_id);
        return common::fail("could not create the window");
    }

    void show(PointerPicture picture, const Point& place, double opacity) {
        if (is_composited()) {
            fade(picture, opacity);
            xcb_shape_mask(connection_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, window_, 0, 0, XCB_PIXMAP_NONE);
        } else {
            cut_out(picture);
        }
        const int32_t geometry[] = {static_cast<int32_t>(std::lround(place.x)) - picture.anchor_x,
                                    static_cast<int32_t>(std::lround(place.y)) - picture.anchor_y,
                                    XCB_STACK_MODE_ABOVE};
        xcb_configure_window(connection_, window_,
                             XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_STACK_MODE, geometry);
        xcb_map_window(connection_, window_);
        xcb_put_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, window_, pen_, picture.width, picture.height, 0, 0, 0, 32,
                      static_cast<uint32_t>(picture.pixels.size() * 4),
                      reinterpret_cast<const uint8_t*>(picture.pixels.data()));
        xcb_flush(connection_);
    }
    void hide() {
        xcb_unmap_window(connection_, window_);
        xcb_flush(connection_);
    }

private:
    PointerWindow(const XConnection& connection, xcb_visualid_t visual) : connection_(connection) {
        const xcb_colormap_t colours = xcb_generate_id(connection_);
        xcb_create_colormap(connection_, XCB_COLORMAP_ALLOC_NONE, colours, connection_.root(), visual);
        const uint32_t look[] = {0, 0, true, colours};
        xcb_create_window(connection_, 32, window_, connection_.root(), 0, 0, PointerPicture::width,
                          PointerPicture::height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, visual,
                          XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_COLORMAP, look);
        xcb_create_gc(connection_, pen_, window_, 0, nullptr);
        xcb_shape_rectangles(connection_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, window_, 0,
                             0, 0, nullptr);
        // Compositors give none of these a shadow, nor an entrance.
        const xcb_atom_t type = connection_.atom("_NET_WM_WINDOW_TYPE_DND");
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window_, connection_.atom("_NET_WM_WINDOW_TYPE"),
                            XCB_ATOM_ATOM, 32, 1, &type);
    }

    // Only a compositor shows what lies behind a window. It may come and go.
    bool is_composited() const {
        const Owned<xcb_get_selection_owner_reply_t> owner(
            xcb_get_selection_owner_reply(connection_, xcb_get_selection_owner(connection_, compositor_), nullptr));
        return owner && owner->owner != XCB_WINDOW_NONE;
    }
    static void fade(PointerPicture& picture, double opacity) {
        const auto part = static_cast<uint32_t>(opacity * 256);
        if (part < 256)
            for (uint32_t& pixel : picture.pixels)
                pixel = ((pixel >> 8 & 0xff00ff) * part & 0xff00ff00) | ((pixel & 0xff00ff) * part >> 8 & 0xff00ff);
    }
    // Whatever isn't nearly opaque is no part of the window.
    void cut_out(PointerPicture& picture) {
        std::vector<xcb_rectangle_t> parts;
        for (int16_t y = 0; y < picture.height; ++y) {
            uint32_t* const row = &picture.pixels[static_cast<size_t>(y * picture.width)];
            for (int16_t x = 0; x < picture.width; ++x) {
                if (row[x] >> 24 < 128) continue;
                if (row[x] >> 24 < 255) row[x] = picture.colour;
                if (x == 0 || row[x - 1] >> 24 < 128) parts.push_back({x, y, 0, 1});
                ++parts.back().width;
            }
        }
        xcb_shape_rectangles(connection_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, XCB_CLIP_ORDERING_YX_BANDED, window_,
                             0, 0, static_cast<uint32_t>(parts.size()), parts.data());
    }

    const XConnection& connection_;
    const xcb_window_t window_ = xcb_generate_id(connection_);
    const xcb_gcontext_t pen_ = xcb_generate_id(connection_);
    const xcb_atom_t compositor_ = connection_.atom("_NET_WM_CM_S0");
};

enum class Phase { idle, moving, resting, fading };

class Pointer {
public:
    Pointer(const XConnection& connection, PointerWindow window) : connection_(connection), window_(std::move(window)) {
        const platform::Monitor monitor = platform::find_primary_monitor(platform::list_monitors(connection_));
        place_ = {monitor.left + monitor.width / 2.0, monitor.top + monitor.height / 2.0};
    }

    bool is_idle() const { return phase_ == Phase::idle; }

    void follow(const OverlayCommand& command) {
        if (command.hides) return hide();
        log(fmt::format("accepted ts={} nx={} ny={}", command.stamp, command.place.x, command.place.y));
        const platform::Monitor monitor =
            pick_overlay_monitor(platform::list_monitors(connection_), command.screen_width, command.screen_height);
        constexpr double farthest = 32000;  // X counts no further
        start_ = place_;
        target_ = {std::clamp(monitor.left + command.place.x * monitor.width, -farthest, farthest),
                   std::clamp(monitor.top + command.place.y * monitor.height, -farthest, farthest)};
        duration_ = std::clamp(std::hypot(target_.x - start_.x, target_.y - start_.y) / 600, 1.0, 2.0);
        label_ = draw_pointer_label(command.label, target_, monitor);
        enter(Phase::moving);
    }

    void show_frame() {
        constexpr double rest = 8, fade = 0.7;
        if (phase_ == Phase::moving && seconds() >= duration_) {
            xcb_bell(connection_, 0);
            place_ = target_;
            enter(Phase::resting);
        }
        if (phase_ == Phase::resting && seconds() >= rest) enter(Phase::fading);
        if (phase_ == Phase::fading && seconds() >= fade) return hide();

        constexpr Point up = {0, -1};
        if (phase_ == Phase::moving) {
            Point direction;
            std::tie(place_, direction) = overlay_path_point(start_, target_, seconds() / duration_);
            window_.show(draw_overlay_frame(direction, 0, {}), place_, 1);
        } else if (phase_ == Phase::resting) {
            window_.show(draw_overlay_frame(up, 26 + 12 * std::abs(std::sin(4.2 * seconds())), label_), place_, 1);
        } else if (phase_ == Phase::fading) {
            window_.show(draw_overlay_frame(up, 32, label_), place_, std::max(1 - seconds() / fade, 0.0));
        }
    }

private:
    void enter(Phase phase) {
        phase_ = phase;
        since_ = clock_.now();
    }
    void hide() {
        window_.hide();
        enter(Phase::idle);
    }
    double seconds() const { return std::chrono::duration<double>(clock_.now() - since_).count(); }

    const XConnection& connection_;
    PointerWindow window_;
    const common::Clock clock_;
    Phase phase_ = Phase::idle;
    common::Instant since_;
    Point place_, start_, target_;
    double duration_ = 1;
    PointerLabel label_;
};

common::Result<> run(const std::string& command_file) {
    CommandFile commands(command_file);
    TRY(const XConnection connection, XConnection::open(platform::Environment(platform::Environment::of_process())));
    TRY(PointerWindow window, PointerWindow::open(connection));
    Pointer pointer(connection, std::move(window));
    log("up, watching " + command_file);
    while (commands.is_watched() && !xcb_connection_has_error(connection)) {
        pollfd waits[] = {{STDIN_FILENO, POLLIN, 0},
                          {commands.changes(), POLLIN, 0},
                          {xcb_get_file_descriptor(connection), POLLIN, 0}};
        ::poll(waits, std::size(waits), pointer.is_idle() ? -1 : 16);
        if (waits[0].revents) exit_when_stdin_closes();
        while (connection.wait_for_event(0)) {
        }  // none of them matters
        if (const auto command = commands.next()) pointer.follow(*command);
        pointer.show_frame();
    }
    return common::fail(commands.is_watched() ? "the screen has gone" : "there is no folder for its commands");
}

}  // namespace

int run_pointer_overlay(const std::string& command_file) {
    const auto end = run(command_file);
    log(end.error().text);
    return 1;
}

}  // namespace helpers
