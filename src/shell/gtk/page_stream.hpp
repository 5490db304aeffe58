#pragma once
// What the program sends to one page: the messages of all the channels that the page has opened, one after the other,
// in one answer that never ends. The page says how much it has worked off, so that a slow one holds up its senders
// instead of filling the memory. Any thread may use it.

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string_view>

#include "common/wait.hpp"
#include "platform/descriptor.hpp"
#include "shell/call.hpp"

namespace shell::gtk {

class PageStream : public std::enable_shared_from_this<PageStream> {
public:
    explicit PageStream(platform::Descriptor writing_end) : writing_end_(std::move(writing_end)) {}

    ChannelHandle channel(std::string_view reference);  // null when it is none

    void worked_off(size_t bytes);
    void close();  // the page is gone, or is to connect anew
    bool open() const;

private:
    struct PageChannel : Channel {
        PageChannel(PageStream& stream, uint32_t number) : stream(stream), number(number) {}
        bool send(const common::Json& message, std::stop_token stop) override;
        bool send_bytes(std::string_view bytes, std::stop_token stop) override;
        bool open() const override { return stream.open(); }
        void close() override { stream.close(); }

        PageStream& stream;
        const uint32_t number;
    };
    enum class Kind : char { json, bytes };

    bool send(uint32_t channel, Kind kind, std::string_view message, std::stop_token stop);

    const platform::Descriptor writing_end_;
    common::FairMutex turn_;
    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::map<uint32_t, PageChannel> channels_;
    size_t under_way_ = 0;
    bool open_ = true;
};

}  // namespace shell::gtk
