#pragma once
// A chat room may have an agent of its own, its host. The cloud lends the room an identity, the engine's vault keeps
// what that signs in with, and the engine's signal host works under it; files in WORKSPACE/state/control/signal-host/
// tell the signal host what to do. Nobody but these two ever sees a token. Any thread may call; each call starts the
// vault's script a few times.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "chat/owner_profile.hpp"
#include "cloud/connect_client.hpp"
#include "commands/table.hpp"

namespace chat {

class RoomHosts {
public:
    RoomHosts(engine::Engine& engine, cloud::ConnectClient& cloud) : engine_(engine), cloud_(cloud), owner_(engine) {}

    void add_commands(commands::Table& table);

    OwnerProfile& owner() { return owner_; }

private:
    using Answer = common::Result<common::Json>;  // an object, which the page reads

    // What the vault keeps for a room. Without a value, or with one that is damaged or can't be read, it still counts.
    struct Credential {
        std::string vault_name;
        std::optional<std::string> key;
        common::Result<common::Json> value;
    };

    // The page sends the cloud's address, and the token of the chat's user.
    Answer mint(const std::string& base, const std::string& token, const std::string& room_id,
                const std::string& room_name, const std::optional<std::string>& label, std::stop_token stop);
    Answer resume(const std::string& base, const std::string& token, std::stop_token stop);
    Answer release(const std::string& base, const std::string& token, const std::string& room_id, std::stop_token stop);
    Answer teardown(const std::string& base, const std::string& token, const std::string& room_id,
                    std::stop_token stop);
    Answer status(const std::string& room_id, std::stop_token stop);
    Answer bind(const std::string& room_id, const std::string& host_id, std::stop_token stop);
    Answer produce(const std::string& room_id, std::stop_token stop);
    Answer schedule(const std::string& room_id, std::stop_token stop);

    common::Result<common::Json> read(const std::string& vault_name, std::stop_token stop);
    common::Result<std::vector<Credential>> find(const std::string& room_id, std::stop_token stop);
    common::Result<Credential> find_held(const std::string& room_id, std::stop_token stop);
    common::Result<std::filesystem::path> request(const std::string& kind, const std::string& key,
                                                  const std::string& room_id, const std::string& vault_name = "");
    common::Result<common::Json::Object> remove_schedule(const std::string& key, std::stop_token stop);

    engine::Engine& engine_;
    cloud::ConnectClient& cloud_;
    OwnerProfile owner_;
};

}  // namespace chat
