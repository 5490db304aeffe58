#pragma once
// The conversations that the person has had with his own Claude Code and Codex on this computer, so that an agent can
// go on with one. They lie where these CLIs keep them, and stay as they are: the agent gets a copy. Those of the core
// and of the agents here are not among them. Any thread may call.

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "common/wait.hpp"
#include "state/coding_cli.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

struct ConversationQuery {
    std::optional<std::string> folder = {};
    std::optional<std::string> query = {};  // stands in the folder's or the last message's text
    std::optional<uint32_t> limit = {};     // 50 without it, 500 at most

    static constexpr auto members() {
        return common::members("SessionAsk", common::member("folder", &ConversationQuery::folder),
                               common::member("query", &ConversationQuery::query),
                               common::member("limit", &ConversationQuery::limit));
    }
};

struct Conversation {
    std::string id;
    std::string folder;     // "~/repos/x"
    std::string cwd;        // the same, as the CLI has written it
    std::string last_line;  // the beginning of the last message
    uint64_t updated_ms = 0;
    uint64_t bytes = 0;
    bool clones = false;  // never: an agent gets a copy
    bool in_use = false;  // by a CLI that runs just now

    static constexpr auto members() {
        return common::members(
            "LocalSession", common::member("id", &Conversation::id), common::member("folder", &Conversation::folder),
            common::member("cwd", &Conversation::cwd), common::member("lastLine", &Conversation::last_line),
            common::member("updatedMs", &Conversation::updated_ms), common::member("bytes", &Conversation::bytes),
            common::member("clones", &Conversation::clones), common::member("inUse", &Conversation::in_use));
    }
};

struct ConversationFolder {
    std::string folder;
    std::string cwd;
    uint64_t conversations = 0;
    uint64_t updated_ms = 0;

    static constexpr auto members() {
        return common::members("SessionFolder", common::member("folder", &ConversationFolder::folder),
                               common::member("cwd", &ConversationFolder::cwd),
                               common::member("conversations", &ConversationFolder::conversations),
                               common::member("updatedMs", &ConversationFolder::updated_ms));
    }
};

// What the CLIs that run now have to do with conversations, apart from the program's own.
struct RunningClis {
    std::set<std::string> open_files;
    std::vector<std::string> commands;
    std::set<std::string> claude_folders;  // in which a Claude Code works
};

class OwnConversations {
public:
    explicit OwnConversations(engine::Engine& engine);

    // Newest first.
    common::Result<std::vector<Conversation>> list(state::CodingCli cli, const ConversationQuery& query);
    common::Result<std::vector<ConversationFolder>> list_folders(state::CodingCli cli);
    // Puts a copy where the agent's CLI finds it. True when one is there already.
    common::Result<bool> take(state::CodingCli cli, const std::string& agent, const std::string& id, bool allow_copy,
                              std::stop_token stop);

    void add_commands(commands::Table& table);

private:
    engine::Engine& engine_;
    common::Cached<RunningClis> running_;
    common::FairMutex taking_;
};

}  // namespace runtimes
