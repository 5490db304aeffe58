#pragma once
// Does something when its scope is left, by whichever way: `const common::AtExit tell([&] { … });`

#include <utility>

namespace common {

template <class Action>
class AtExit {
public:
    explicit AtExit(Action action) : action_(std::move(action)) {}
    ~AtExit() { action_(); }
    AtExit(const AtExit&) = delete;

private:
    const Action action_;
};

}  // namespace common
