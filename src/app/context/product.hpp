#pragma once
// Who this program is, and what its pages may do.

#include <string_view>

#include "platform/folders.hpp"

namespace app {

inline constexpr std::string_view product_name = "Tessel";
inline constexpr std::string_view binary_name = "quill";
inline constexpr std::string_view version = QUILL_VERSION;  // of the CMake project
inline constexpr std::string_view identifier = platform::application_identifier;
inline constexpr std::string_view authors = "Wayfarer";
inline constexpr std::string_view description =
    "Wayfarer native desktop app (a WebKitGTK shell that carries the Kestrel agent engine)";

// Goes out with every HTML page. It never gets a nonce or a hash: either would switch 'unsafe-inline' off, on which the
// pages rely. "app:" is the shell's own scheme.
inline constexpr std::string_view security_policy =
    "default-src 'self' blob: data: filesystem: ws: wss: http: https: app:; "
    "script-src 'self' 'unsafe-eval' 'unsafe-inline' blob: data: filesystem: ws: wss: http: https: app:; "
    "style-src 'self' 'unsafe-inline' blob: data: filesystem: http: https:; "
    "img-src 'self' data: blob: filesystem: http: https:; "
    "connect-src 'self' blob: ipc: ws: wss: http: https: http://ipc.localhost";

}  // namespace app
