# quill_embed_text(target src/shell/gtk/bridge.js) makes `#include "shell/gtk/bridge.js.hpp"` give
# `inline constexpr std::string_view bridge_js`, the file's text. A file of the system is included by its name alone.
function(quill_embed_text target file)
    get_filename_component(name ${file} NAME)
    string(REGEX REPLACE "[.-]" "_" variable ${name})
    string(REGEX REPLACE "^(src|/.*)/" "" header ${file})
    set(header ${CMAKE_BINARY_DIR}/embedded/${header}.hpp)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(READ ${file} text)
    file(CONFIGURE OUTPUT ${header} @ONLY CONTENT [=[#pragma once
#include <string_view>
inline constexpr std::string_view @variable@ = R"embedded(@text@)embedded";
]=])
    target_include_directories(${target} PRIVATE ${CMAKE_BINARY_DIR}/embedded)
endfunction()
