#pragma once
// The voice agent's key and what is done with it, in the order in which the services need one another. Any thread may
// use them.

#include "accounts/accounts.hpp"
#include "common/watch.hpp"
#include "voice/managed_key.hpp"
#include "voice/own_key.hpp"
#include "voice/room_key.hpp"
#include "voice/vision_control.hpp"

namespace voice {

struct Voice {
    Voice(engine::Engine& engine, accounts::Accounts& accounts, cloud::Cloud& cloud);

    void add_commands(commands::Table& table);
    void follow(cloud::Session& session);  // fetches a key for whoever signs in, which may take seconds
    void start();

    engine::Engine& engine;
    Operations operations;
    ManagedKey managed_key;
    OwnKey own_key;
    VisionControl vision{engine};
    common::Watch rounds;

private:
    void look(std::stop_token stop);
    bool revoke(const std::filesystem::path& workspace, const state::OutboxRecord& revocation, std::stop_token stop);

    bool has_recovered_ = false;  // what the last run of the program has left half done
};

}  // namespace voice
