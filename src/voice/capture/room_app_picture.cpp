#include "voice/capture/room_app_picture.hpp"

#include <algorithm>
#include <cmath>

namespace voice {
namespace {

using namespace std::chrono_literals;
using common::fail;
using platform::Picture;

constexpr double most_width = 1600;
constexpr size_t most_bytes = 4 * 1024 * 1024;  // of a file that a page gets

Picture cut(const Picture& from, int left, int top, int width, int height) {
    Picture part{width, height, {}};
    part.pixels.reserve(static_cast<size_t>(width) * static_cast<size_t>(height));
    for (int y = top; y < top + height; ++y) {
        const auto row = from.pixels.begin() + static_cast<ptrdiff_t>(y) * from.width + left;
        part.pixels.insert(part.pixels.end(), row, row + width);
    }
    return part;
}

// Makes the rows shorter and turns them into columns; done twice, the picture stands as before. Each pixel is the mean
// of those about its place, of which the nearest counts most.
Picture shrink_and_turn(const Picture& from, int length) {
    Picture turned{from.height, length, {}};
    turned.pixels.reserve(static_cast<size_t>(from.height) * static_cast<size_t>(length));
    const double reach = static_cast<double>(from.width) / length;
    std::vector<double> weights;
    for (int place = 0; place < length; ++place) {
        const double center = (place + 0.5) * reach;
        const int first = std::max(static_cast<int>(center - reach), 0);
        const int end = std::min(static_cast<int>(std::ceil(center + reach)), from.width);
        weights.clear();
        double sum = 0;
        for (int x = first; x < end; ++x)
            sum += weights.emplace_back(std::max(1 - std::abs(x + 0.5 - center) / reach, 0.0));
        for (int y = 0; y < from.height; ++y) {
            const uint32_t* pixel =
                &from.pixels[static_cast<size_t>(y) * static_cast<size_t>(from.width) + static_cast<size_t>(first)];
            double red = 0, green = 0, blue = 0;
            for (const double weight : weights) {
                red += weight * (*pixel >> 16 & 0xff);
                green += weight * (*pixel >> 8 & 0xff);
                blue += weight * (*pixel & 0xff);
                ++pixel;
            }
            const auto mean = [sum](double total) { return static_cast<uint32_t>(std::lround(total / sum)); };
            turned.pixels.push_back(0xff000000 | mean(red) << 16 | mean(green) << 8 | mean(blue));
        }
    }
    return turned;
}

common::Result<shell::Bytes> capture_room_app(shell::Shell& shell, common::Clock& clock, const std::string& window,
                                              const CaptureRect& rect, std::stop_token stop) {
    if (window != "main" || !rect.is_usable()) return fail("invalid");
    const auto state = shell.state(window);
    if (!state || !state->visible || state->minimized) return fail("hidden");

    const common::TimeLimit limit(clock, 10s, std::move(stop));
    const auto picture = shell.take_picture(window, limit.token());
    if (!picture) return fail(limit.passed() ? "timeout" : "failed: " + picture.error().text);
    for (const double share : {1.0, 0.5}) {
        const auto part = crop_capture(*picture, rect, state->scale, share);
        if (!part) return fail("invalid");
        auto png = platform::encode_png(*part);
        if (!png) return fail("failed: encode: " + png.error().text);
        if (png->size() <= most_bytes) return shell::Bytes(*std::move(png));
    }
    return fail("too_large");
}

}  // namespace

bool CaptureRect::is_usable() const {
    return std::isfinite(x) && std::isfinite(y) && std::isfinite(width) && std::isfinite(height) && width > 0 &&
           height > 0;
}

std::optional<Picture> crop_capture(const Picture& window, const CaptureRect& rect, double scale, double share) {
    const double x = std::max(rect.x, 0.0), y = std::max(rect.y, 0.0);
    const double wanted_width = std::min(rect.x + rect.width, window.width / scale) - x;
    const double wanted_height = std::min(rect.y + rect.height, window.height / scale) - y;
    if (wanted_width <= 0 || wanted_height <= 0) return std::nullopt;

    const auto pixels = [scale](double length) { return static_cast<int>(std::lround(length * scale)); };
    const int left = std::min(pixels(x), window.width - 1), top = std::min(pixels(y), window.height - 1);
    const int width = std::clamp(pixels(wanted_width), 1, window.width - left);
    const int height = std::clamp(pixels(wanted_height), 1, window.height - top);
    Picture part = cut(window, left, top, width, height);

    const int target = std::max(pixels(std::min(std::floor(most_width / scale), wanted_width) * share), 1);
    if (target >= width) return part;
    const auto target_height = std::lround(static_cast<double>(target) * height / width);
    return shrink_and_turn(shrink_and_turn(part, target), std::max(static_cast<int>(target_height), 1));
}

void add_room_app_picture_commands(commands::Table& table, shell::Shell& shell, common::Clock& clock) {
    table.add("capture_room_app", {"rect"},
              [&](const shell::Caller& caller, const CaptureRect& rect, std::stop_token stop) {
                  return capture_room_app(shell, clock, caller.window, rect, std::move(stop));
              });
    table.add("room_app_window_visibility", {}, [] { return common::Json(common::Json::Object{{"visible", true}}); });
}

}  // namespace voice
