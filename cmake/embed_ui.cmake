# Packs the pages of QUILL_UI_DIR into the program. Every build lists them, and packs them again when the list changed.
enable_language(ASM)
add_executable(pack_pages tools/pack_pages.cpp)
target_link_libraries(pack_pages PRIVATE quill_platform PkgConfig::BROTLI)

# Our own page needs modules beside its files.
set(page_folder ${QUILL_UI_DIR})
if(QUILL_UI_DIR STREQUAL "${CMAKE_SOURCE_DIR}/ui")
    set(page_folder ${CMAKE_BINARY_DIR}/page)
    set(gather_page COMMAND ${CMAKE_SOURCE_DIR}/tools/gather_page.sh ${page_folder})
endif()

set(pages ${CMAKE_BINARY_DIR}/pages.pack)
set(page_list ${CMAKE_BINARY_DIR}/pages.list)
add_custom_target(list_pages
    ${gather_page}
    COMMAND find -L ${page_folder} -type f -fprintf ${page_list}.new "%p %s %T@\\n"
    COMMAND ${CMAKE_COMMAND} -E copy_if_different ${page_list}.new ${page_list}
    BYPRODUCTS ${page_list}
    COMMENT "Looking for changed pages"
    VERBATIM)
add_custom_command(
    OUTPUT ${pages}
    COMMAND pack_pages ${page_folder} ${pages}
    DEPENDS ${page_list} tools/pack_pages.cpp src/app/context/pack.hpp
    COMMENT "Packing the pages of ${QUILL_UI_DIR}"
    VERBATIM)
set_source_files_properties(src/app/context/pages.S PROPERTIES
    OBJECT_DEPENDS ${pages}
    INCLUDE_DIRECTORIES ${CMAKE_BINARY_DIR})
target_sources(quill_app_context PRIVATE src/app/context/pages.S ${pages})
target_compile_definitions(quill_app_context PUBLIC QUILL_VERSION="${PROJECT_VERSION}")
