#pragma once
// Pages of a test's own, packed by the tool that packs the program's.

#include <map>
#include <stdexcept>
#include <string>

#include "../common/temporary_folder.hpp"
#include "platform/children.hpp"
#include "platform/files.hpp"

inline std::string packed_pages(const std::map<std::string, std::string>& files) {
    const TemporaryFolder folder;
    for (const auto& [name, content] : files)
        if (!platform::write_file_atomic(folder / "ui" / name, content))
            throw std::runtime_error("cannot write " + name);
    const auto packer = std::filesystem::canonical("/proc/self/exe").replace_filename("pack_pages");
    const platform::Environment environment({});
    const auto output =
        platform::Children(environment).run({.program = packer, .arguments = {folder / "ui", folder / "pack"}}, {});
    if (!output || !output->exit.success()) throw std::runtime_error(output ? output->error : output.error().text);
    return platform::read_file(folder / "pack").value_or("");
}
