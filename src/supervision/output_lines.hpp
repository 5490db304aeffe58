#pragma once
// Cuts what a child writes into lines, without their trailing blanks. Belongs to one thread at a time.

#include <functional>
#include <string>
#include <string_view>

#include "common/text.hpp"

namespace supervision {

class OutputLines {
public:
    using OnLine = std::function<void(std::string_view)>;
    explicit OutputLines(OnLine on_line) : on_line_(std::move(on_line)) {}

    void receive(std::string_view bytes) {
        rest_ += bytes;
        size_t start = 0;
        for (size_t end; (end = rest_.find('\n', start)) != std::string::npos; start = end + 1)
            hand_on(std::string_view(rest_).substr(start, end - start));
        rest_.erase(0, start);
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

}  // namespace supervision
