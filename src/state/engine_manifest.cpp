#include "state/engine_manifest.hpp"

#include "platform/files.hpp"

namespace state {

ArtifactShas read_artifact_shas(const std::filesystem::path& manifest) {
    const common::Json document = platform::read_json(manifest);
    ArtifactShas shas;
    if (const std::string* source = document["sha"].as_text()) shas.source = *source;
    if (const common::Json::Object* artifacts = document["artifacts"].as_object())
        for (const common::Json::Member& artifact : artifacts->members())
            if (const std::string* sha = artifact.value["sha256"].as_text()) shas.artifacts[artifact.name] = *sha;
    return shas;
}

}  // namespace state
