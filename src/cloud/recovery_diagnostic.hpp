#pragma once
// One line in the host log about how an operation with the cloud went. It holds a code, never the failure's own text.
// Any thread may call.

#include <string_view>

#include "common/result.hpp"

namespace cloud {

void log_recovery_diagnostic(std::string_view component, std::string_view code);  // "started"

std::string_view sign_in_code(const common::Error& error);

template <class T>
void log_recovery_diagnostic(std::string_view component, const common::Result<T>& outcome) {
    log_recovery_diagnostic(component, outcome ? "completed" : sign_in_code(outcome.error()));
}

}  // namespace cloud
