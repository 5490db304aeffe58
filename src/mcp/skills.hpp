#pragma once
// The skills of the agent: folders with a SKILL.md below the settings of the core's Claude Code, which finds them by
// itself. Those that the engine brings are links there. Any thread may call.

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace mcp {

struct SkillEntry {
    std::string id;  // its folder's name
    bool disabled = false;
    std::optional<std::string> version = {};

    static constexpr auto members() {
        return common::members("SkillEntry", common::member("id", &SkillEntry::id),
                               common::member("disabled", &SkillEntry::disabled),
                               common::member("version", &SkillEntry::version));
    }
};

common::Result<std::filesystem::path> resolve_skills_dir(engine::Engine& engine);
common::Result<> validate_skill_id(const std::string& id);  // nothing that leads elsewhere
common::Result<std::filesystem::path> local_skill_dir(engine::Engine& engine, const std::string& id);
bool is_file(const std::filesystem::path& path);  // or a link to one

// The files below a folder, those of each folder sorted by name, links followed; a folder that lies within itself is
// not entered. Fails when there are too many folders. `takes` is asked for the name of everything, `visit` gets "a/b"
// and returns false for the end.
struct SkillWalk {
    std::function<bool(const std::string& name)> takes;
    std::function<common::Result<bool>(const std::string& path)> visit;
    bool needs_all = false;  // a folder that cannot be read is a failure
};
common::Result<> walk_skill(const std::filesystem::path& skill, const SkillWalk& walk);

void add_skill_commands(commands::Table& table, engine::Engine& engine);

}  // namespace mcp
