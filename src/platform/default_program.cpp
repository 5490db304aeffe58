// By itself, so that a helper which only asks for other things of the computer starts without GIO.

#include <gio/gio.h>

#include <memory>

#include "platform/computer.hpp"

namespace platform {

std::optional<std::string> default_program_for(const std::string& scheme) {
    const std::unique_ptr<GAppInfo, decltype(&g_object_unref)> program(
        g_app_info_get_default_for_uri_scheme(scheme.c_str()), g_object_unref);
    const char* id = program ? g_app_info_get_id(program.get()) : nullptr;
    return id ? std::optional<std::string>(id) : std::nullopt;
}

}  // namespace platform
