#pragma once
// A short run of Codex, for only its maker knows whether a sign-in or a key still counts. Any thread may call; without
// a network it takes a minute.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

namespace engine {
struct Engine;
}

namespace accounts {

struct CodexProbe {
    std::string output;  // also what it wrote to standard error
    bool success;
    std::optional<int> exit_code;
};

// With the sign-in or key in that settings folder alone. None when it gives no answer within 60 s.
std::optional<CodexProbe> probe_codex_api_key(engine::Engine& engine, const std::filesystem::path& codex,
                                              const std::filesystem::path& codex_home, std::stop_token stop);

}  // namespace accounts
