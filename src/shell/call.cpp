#include "shell/call.hpp"

namespace shell {

common::Json error_value(const common::Error& error) {
    if (error.kind == common::ErrorKind::object) return common::parse_json(error.text).value_or(error.text);
    return error.text;
}

common::Result<> read_arguments(Call& call) {
    const auto read = std::exchange(call.unread_arguments, nullptr);
    if (!read) return {};
    TRY(call.arguments, read());
    return {};
}

}  // namespace shell
