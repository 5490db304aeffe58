#pragma once
// How a page reaches the program: by calls, each with exactly one answer, and over channels that it opened.

#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <variant>

#include "common/json.hpp"
#include "common/result.hpp"

namespace shell {

// Where a call comes from. The origin is that of the calling frame, not of the window's page: a page may frame others.
struct Caller {
    std::string window;  // its label
    std::string origin;  // "http://localhost:44548"; "null" for a sandboxed frame
};

// A stream of messages to one callback of a page, in the order of sending. Any thread may send.
class Channel {
public:
    virtual ~Channel() = default;
    // Both wait while the page has 1 MB to work off. False when the page is gone or the stop request came first.
    virtual bool send(const common::Json& message, std::stop_token stop) = 0;
    virtual bool send_bytes(std::string_view bytes, std::stop_token stop) = 0;  // one array of numbers in the page
    virtual bool open() const = 0;                                              // false once the page is gone
    virtual void close() {}  // with all others of the page, which then opens new ones
};
using ChannelHandle = std::shared_ptr<Channel>;

// How a page names a channel in its arguments: this, then the channel's number.
inline constexpr std::string_view channel_prefix = "channel:";

// What a page gets as an ArrayBuffer: a file, for example.
struct Bytes {
    explicit Bytes(std::string data) : data(std::move(data)) {}
    std::string data;
};
using Answer = std::variant<common::Json, Bytes>;

struct Call {
    Caller caller;
    std::string name;  // of a command, or "plugin:window|show"
    common::Json arguments;
    std::function<common::Result<common::Json>()> unread_arguments = {};  // for read_arguments()
    bool is_bytes = false;                                                // the page sent bytes in place of JSON
    std::function<ChannelHandle(std::string_view reference)> channel;     // null when the page has none of that name
    std::function<void(common::Result<Answer>)> answer;                   // exactly once, on any thread
    std::function<void()> begun = [] {};                                  // lets the next call begin, where that waits
};

// What a page gets for a failure: its sentence, or an object.
common::Json error_value(const common::Error& error);

// Long ones take seconds, so this is nothing for the main thread. Does nothing where none are unread.
common::Result<> read_arguments(Call& call);

}  // namespace shell
