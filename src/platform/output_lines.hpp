#pragma once
// Cuts what a child writes into lines, without their trailing blanks. Belongs to one thread at a time.

#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "common/text.hpp"

namespace platform {

class OutputLines {
public:
    using OnLine = std::function<void(std::string_view)>;
    explicit OutputLines(OnLine on_line) : on_line_(std::move(on_line)) {}

    void receive(std::string_view bytes) {
        for (size_t end; (end = bytes.find('\n')) != std::string_view::npos; bytes.remove_prefix(end + 1)) {
            rest_ += bytes.substr(0, end);
            hand_on(std::exchange(rest_, {}));
        }
        rest_ += bytes;
        constexpr size_t longest = 1 << 20;  // a child may never end its line
        if (rest_.size() > longest) finish();
    }
    // The last line may lack its end.
    void finish() {
        if (!rest_.empty()) hand_on(std::exchange(rest_, {}));
    }

private:
    void hand_on(std::string_view bytes) const { on_line_(common::trim_end(common::to_utf8(bytes))); }

    OnLine on_line_;
    std::string rest_;
};

}  // namespace platform
