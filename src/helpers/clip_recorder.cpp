#include "helpers/clip_recorder.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <gst/gst.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "common/log.hpp"
#include "helpers/opened_library.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"
#include "platform/x_connection.hpp"

namespace helpers {
namespace {

struct GStreamerFunctions {
    void* const library = ::dlopen("libgstreamer-1.0.so.0", RTLD_NOW);
    QUILL_FUNCTION(gst_init);
    QUILL_FUNCTION(gst_parse_launch);
    QUILL_FUNCTION(gst_element_set_state);
    QUILL_FUNCTION(gst_element_send_event);
    QUILL_FUNCTION(gst_element_get_bus);
    QUILL_FUNCTION(gst_event_new_eos);
    QUILL_FUNCTION(gst_bus_get_pollfd);
    QUILL_FUNCTION(gst_bus_pop);
    QUILL_FUNCTION(gst_message_parse_error);
    QUILL_FUNCTION(gst_bin_get_by_name);
    QUILL_FUNCTION(gst_element_get_static_pad);
    QUILL_FUNCTION(gst_pad_add_probe);
};

// Each second is written as a whole, so that a film plays whose recorder was killed.
std::string pipeline(const platform::Monitor& monitor, int file) {
    const auto [width, height] = frame_size({monitor.width, monitor.height});
    return fmt::format(
        "ximagesrc use-damage=0 startx={} starty={} endx={} endy={} ! video/x-raw,framerate=10/1"
        " ! videoconvertscale ! video/x-raw,format=I420,width={},height={},pixel-aspect-ratio=1/1"
        " ! x264enc name=encoder tune=zerolatency speed-preset=veryfast key-int-max=10 bitrate={}"
        " ! mp4mux fragment-duration=1000 ! fdsink fd={}",
        monitor.left, monitor.top, monitor.left + monitor.width - 1, monitor.top + monitor.height - 1, width, height,
        std::clamp(width * height * 2 / 1000, 1000, 12000), file);
}

class ClipRecorder : GStreamerFunctions {
public:
    common::Result<int> record_clip(const std::string& path) {  // gives the number of its frames
        TRY(const platform::XConnection connection,
            platform::XConnection::open(platform::Environment(platform::Environment::of_process())));
        const platform::Descriptor file(
            ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (!file) return platform::system_failure(path, errno);
        if (!library) return common::fail(::dlerror());
        gst_init(nullptr, nullptr);
        GError* error = nullptr;
        GstElement* const film = gst_parse_launch(
            pipeline(platform::find_primary_monitor(platform::list_monitors(connection)), file.get()).c_str(), &error);
        if (error) return common::fail(error->message);
        std::atomic<int> frames = 0;
        const auto count = [](GstPad*, GstPadProbeInfo*, gpointer frames) {
            ++*static_cast<std::atomic<int>*>(frames);
            return GST_PAD_PROBE_OK;
        };
        GstElement* const encoder = gst_bin_get_by_name(reinterpret_cast<GstBin*>(film), "encoder");
        gst_pad_add_probe(gst_element_get_static_pad(encoder, "sink"), GST_PAD_PROBE_TYPE_BUFFER, count, &frames,
                          nullptr);

        GstBus* const messages = gst_element_get_bus(film);
        pollfd waits[] = {{-1, POLLIN, 0}, {-1, POLLIN, 0}};
        pollfd &stop = waits[0], &news = waits[1];
        gst_bus_get_pollfd(messages, reinterpret_cast<GPollFD*>(&news));
        gst_element_set_state(film, GST_STATE_PLAYING);
        for (;;) {
            ::poll(waits, std::size(waits), -1);
            if (stop.revents) {
                stop = {-1, 0, 0};
                gst_element_send_event(film, gst_event_new_eos());
            }
            while (GstMessage* const message = gst_bus_pop(messages)) {
                const GstMessageType type = GST_MESSAGE_TYPE(message);
                if (type == GST_MESSAGE_ASYNC_DONE)
                    stop.fd = STDIN_FILENO;  // it has a picture, so the film isn't empty
                if (type == GST_MESSAGE_ERROR) gst_message_parse_error(message, &error, nullptr);
                if (error) return common::fail(error->message);
                if (type != GST_MESSAGE_EOS) continue;
                gst_element_set_state(film, GST_STATE_NULL);
                return frames.load();
            }
        }
    }
};

}  // namespace

FrameSize frame_size(FrameSize monitor) {
    auto [width, height] = monitor;
    const auto halve = [&] {
        width /= 2;
        height /= 2;
    };
    if (width > 3840 || height > 2160) {
        while (width > 7681 || height > 4321) halve();
        halve();
    }
    return {std::max(width, 2) & ~1, std::max(height, 2) & ~1};
}

int run_clip_recorder(const std::string& file) {
    const auto frames = ClipRecorder().record_clip(file);
    common::log(frames ? fmt::format("clip-recorder: wrote {} frames to {}", *frames, file)
                       : "clip-recorder: failed: " + frames.error().text);
    return frames ? 0 : 1;
}

}  // namespace helpers
