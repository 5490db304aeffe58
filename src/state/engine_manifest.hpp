#pragma once
// What a build of the engine consists of, as its own manifest says: DATA/engine/ENGINE_MANIFEST.json. Only the build
// writes it, and a small engine has none. Any thread may call.

#include <filesystem>
#include <map>
#include <optional>
#include <string>

namespace state {

struct ArtifactShas {
    std::optional<std::string> source;             // the commit that it was built from
    std::map<std::string, std::string> artifacts;  // by their paths, "sha256:" and the digest
};

ArtifactShas read_artifact_shas(const std::filesystem::path& manifest);

}  // namespace state
