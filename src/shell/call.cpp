#include "shell/call.hpp"

namespace shell {

common::Result<> read_arguments(Call& call) {
    const auto read = std::exchange(call.unread_arguments, nullptr);
    if (!read) return {};
    TRY(call.arguments, read());
    return {};
}

}  // namespace shell
