# Packages the agent engine that the program carries and installs for its user: a folder that holds a whole engine with
# its runtime/python and runtime/node. The next build packages it again when a file was added, changed or removed.
set(QUILL_ENGINE_DIR "${CMAKE_SOURCE_DIR}/resources/engine" CACHE PATH "The agent engine that the program carries")

file(GLOB_RECURSE engine_files CONFIGURE_DEPENDS "${QUILL_ENGINE_DIR}/*")
list(FILTER engine_files EXCLUDE REGEX "/__pycache__/")
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/engine_files.txt CONTENT "${engine_files}")  # written only when it changes
file(GLOB_RECURSE agent_files CONFIGURE_DEPENDS resources/engine/runtime/wyf_bunting/*.py)
set(npm ${CMAKE_BINARY_DIR}/npm.tgz)
add_custom_command(
    OUTPUT ${npm}
    COMMAND ${CMAKE_SOURCE_DIR}/tools/fetch_npm.sh ${npm}
    DEPENDS tools/fetch_npm.sh
    COMMENT "Downloading npm for the engine"
    VERBATIM)
set(redlamp ${CMAKE_BINARY_DIR}/packaged/redlamp)
add_custom_command(
    OUTPUT ${redlamp}
    COMMAND ${CMAKE_COMMAND} -E copy_if_different $<TARGET_FILE:redlamp> ${redlamp}  # it is often linked anew, and the same
    DEPENDS redlamp
    VERBATIM)
set(packaged_engine ${CMAKE_BINARY_DIR}/resources/engine/build-id.txt)
add_custom_command(
    OUTPUT ${packaged_engine}
    COMMAND ${CMAKE_SOURCE_DIR}/tools/package_engine.sh ${QUILL_ENGINE_DIR} ${CMAKE_BINARY_DIR}/resources ${npm}
            ${redlamp}
    DEPENDS ${npm} ${redlamp} ${engine_files} ${agent_files} ${CMAKE_BINARY_DIR}/engine_files.txt tools/package_engine.sh
            tools/fetch_packages.sh tools/pack_agents.py
    COMMENT "Packaging the engine of ${QUILL_ENGINE_DIR}"
    VERBATIM)
add_custom_target(package_engine ALL DEPENDS ${packaged_engine})
install(DIRECTORY ${CMAKE_BINARY_DIR}/resources/ DESTINATION share/quill USE_SOURCE_PERMISSIONS)
