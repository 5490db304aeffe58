#pragma once
// A token, key or password. It never prints itself; whoever needs the text must say so.

#include <string>
#include <utility>

namespace common {

class Secret {
public:
    Secret() = default;
    explicit Secret(std::string text) : text_(std::move(text)) {}

    const std::string& reveal() const { return text_; }
    bool empty() const { return text_.empty(); }
    bool operator==(const Secret&) const = default;

private:
    std::string text_;
};

inline std::string format_as(const Secret&) { return "[redacted]"; }

}  // namespace common
