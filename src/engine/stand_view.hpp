#pragma once
// Whom the engine stands for in chats, and over which channels. Only the engine knows. What it says of another agent
// than the one that this computer has enrolled is not passed on. Any thread may call; a call lasts as long as the
// engine's tool, a quarter of a minute at most.

#include <optional>
#include <string>
#include <vector>

#include "commands/table.hpp"

namespace engine {

struct Engine;

struct StandChannel {
    std::optional<std::string> display_name;
    std::optional<std::string> identity_id;
    std::string provider;
    std::optional<std::string> status;
    std::optional<std::string> subject_evidence;

    static constexpr auto members() {
        return common::members("StandChannel", common::member("display_name", &StandChannel::display_name),
                               common::member("identity_id", &StandChannel::identity_id),
                               common::member("provider", &StandChannel::provider),
                               common::member("status", &StandChannel::status),
                               common::member("subject_evidence", &StandChannel::subject_evidence));
    }
};

struct StandView {
    std::vector<StandChannel> channels;
    std::optional<std::string> stand_id;

    static constexpr auto members() {
        return common::members("StandView", common::member("channels", &StandView::channels),
                               common::member("stand_id", &StandView::stand_id));
    }
};

// None when the engine tells nothing that can be passed on; the log says why.
std::optional<StandView> read_stand_view(Engine& engine, std::stop_token stop);

void add_stand_commands(commands::Table& table, Engine& engine);

}  // namespace engine
