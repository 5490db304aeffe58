#include "shell/gtk/page_stream.hpp"

#include <sys/socket.h>

#include <charconv>

#include "common/print.hpp"

namespace shell::gtk {
namespace {

constexpr size_t most_under_way = 1 << 20;

void append_number(std::string& bytes, uint32_t number) {
    for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(number >> shift);
}

}  // namespace

bool PageStream::PageChannel::send(const common::Json& message, std::stop_token stop) {
    return stream.send(number, Kind::json, common::write_json(message), stop);
}

bool PageStream::PageChannel::send_bytes(std::string_view bytes, std::stop_token stop) {
    return stream.send(number, Kind::bytes, bytes, stop);
}

ChannelHandle PageStream::channel(std::string_view reference) {
    if (!reference.starts_with(channel_prefix)) return nullptr;
    reference.remove_prefix(channel_prefix.size());
    uint32_t number = 0;
    const auto [end, error] = std::from_chars(reference.begin(), reference.end(), number);
    if (error != std::errc() || end != reference.end()) return nullptr;
    std::scoped_lock lock(mutex_);
    return {shared_from_this(), &channels_.try_emplace(number, *this, number).first->second};
}

void PageStream::worked_off(size_t bytes) {
    std::scoped_lock lock(mutex_);
    under_way_ -= std::min(bytes, under_way_);
    changed_.notify_all();
}

void PageStream::close() {
    std::scoped_lock lock(mutex_);
    open_ = false;
    shutdown(writing_end_.get(), SHUT_RDWR);  // wakes a sender that is writing
    changed_.notify_all();
}

bool PageStream::open() const {
    std::scoped_lock lock(mutex_);
    return open_;
}

bool PageStream::send(uint32_t channel, Kind kind, std::string_view message, std::stop_token stop) {
    std::string bytes;
    append_number(bytes, channel);
    append_number(bytes, static_cast<uint32_t>(message.size()));
    bytes += static_cast<char>(kind);
    bytes += message;

    const auto turn = turn_.lock(stop);
    if (!turn) return false;
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, stop, [&] { return !open_ || under_way_ < most_under_way; });
        if (!open_ || stop.stop_requested()) return false;
        under_way_ += bytes.size();
    }
    if (common::write_fully(writing_end_.get(), bytes)) return true;
    close();
    return false;
}

}  // namespace shell::gtk
