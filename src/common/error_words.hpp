#pragma once
// What went wrong with a file, in a few lower-case words, as they stand in brackets behind a sentence: "could not read
// Claude Code's sign-in (permission denied)".

#include <string>

#include "common/result.hpp"

namespace common {

inline std::string error_words(const Error& error) {
    switch (error.kind) {
        case ErrorKind::not_found: return "entity not found";
        case ErrorKind::already_exists: return "entity already exists";
        case ErrorKind::permission_denied: return "permission denied";
        case ErrorKind::address_in_use: return "address in use";
        case ErrorKind::address_not_available: return "address not available";
        default: return error.text;
    }
}

// Only why, of a failure that begins with what was tried: "permission denied" of "read /etc/shadow: permission denied".
inline std::string reason_alone(const Error& error) {
    const size_t colon = error.text.rfind(": ");
    return colon == error.text.npos ? error.text : error.text.substr(colon + 2);
}

}  // namespace common
