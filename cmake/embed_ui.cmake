# Packs the pages of QUILL_UI_DIR into the program. Every build lists them, and packs them again when the list changed.
enable_language(ASM)
add_executable(pack_pages tools/pack_pages.cpp)
target_link_libraries(pack_pages PRIVATE quill_platform PkgConfig::BROTLI)

set(pages ${CMAKE_BINARY_DIR}/pages.pack)
set(page_list ${CMAKE_BINARY_DIR}/pages.list)
add_custom_target(list_pages
    COMMAND find -L ${QUILL_UI_DIR} -type f -fprintf ${page_list}.new "%p %s %T@\\n"
    COMMAND ${CMAKE_COMMAND} -E copy_if_different ${page_list}.new ${page_list}
    BYPRODUCTS ${page_list}
    COMMENT "Looking for changed pages"
    VERBATIM)
add_custom_command(
    OUTPUT ${pages}
    COMMAND pack_pages ${QUILL_UI_DIR} ${pages}
    DEPENDS ${page_list} tools/pack_pages.cpp src/app/context/pack.hpp
    COMMENT "Packing the pages of ${QUILL_UI_DIR}"
    VERBATIM)
set_source_files_properties(src/app/context/pages.S PROPERTIES
    OBJECT_DEPENDS ${pages}
    INCLUDE_DIRECTORIES ${CMAKE_BINARY_DIR})
target_sources(quill_app_context PRIVATE src/app/context/pages.S ${pages})
target_compile_definitions(quill_app_context PUBLIC QUILL_VERSION="${PROJECT_VERSION}")
