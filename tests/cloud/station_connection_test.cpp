/*
 * Checks what a StationConnection hands to ssh and its proxy, and how long the token's file lives.
 * A small script in place of the proxy writes down the address, token and trust it was given. The
 * file is there while a connection is in use, is shared by those that run side by side, and goes
 * with the last one or when a new StationConnection starts.
 */
#include "cloud/station_connection.hpp"

#include <thread>

#include "../engine/engine_fixture.hpp"

namespace cloud {
namespace {

using namespace std::chrono_literals;

class StationConnectionTest : public engine::EngineTest {
protected:
    // Quote, backticks, spaces and $ would change or split a command line in which the paths
    // aren't quoted.
    StationConnectionTest() { host.environment.set("XDG_DATA_HOME", folder / "it's `a` $HOME"); }

    static StationTarget target(const std::string& base_url) {
        return {base_url, "s1", common::Secret("T1"), "ssh-ed25519 A"};
    }

    std::string token() const { return read(engine.layout.data_dir() / "cloud-ssh/token.s1.test"); }

    StationConnection station{engine};
};

TEST_F(StationConnectionTest, TakesTheAddressToTheProxyAsItIs) {
    write(folder / "resources/engine/ws-proxy.mjs", R"(
        import fs from "fs";
        const [address, token] = process.argv.slice(2);
        const trust = process.env.WYF_WS_INSECURE ? " insecure" : "";
        fs.writeFileSync(process.env.HOME + "/seen", address + " " + fs.readFileSync(token) + trust);)");
    // The script creates its file but not the folder.
    std::filesystem::create_directories(folder / "home");
    const std::pair<std::string, std::string> cases[] = {
        {" http://localhost:8080/$(touch x)/%20/it's/`id`/ ",
         "ws://localhost:8080/$(touch%20x)/%20/it's/%60id%60/app/kestrel/s1/ssh T1"},
        {"https://Example.org.:443", "wss://example.org/app/kestrel/s1/ssh T1"},
        {"https://127.0.0.2:8443", "wss://127.0.0.2:8443/app/kestrel/s1/ssh T1 insecure"},
        {"https://127.0.0.2.example.org", "wss://127.0.0.2.example.org/app/kestrel/s1/ssh T1"},
        {"https://me@example.org", "ssh: WYF origin must not carry credentials"},
    };
    StationTarget careless = target("https://example.org");
    // In a known_hosts file the second line would accept key B for any host.
    careless.host_public_key += "\n* ssh-ed25519 B";
    EXPECT_EQ(station.run(careless, {"test", "true", 30s}, {}).error().text, "invalid host key");
    for (const auto& [base_url, seen] : cases) {
        // Otherwise a proxy that never ran would seem to have reported the case before.
        std::filesystem::remove(folder / "home/seen");
        const auto output = station.run(target(base_url), {"test", "true", 30s}, {});
        if (output)
            EXPECT_EQ(read(folder / "home/seen"), seen) << output->error;
        else
            EXPECT_EQ("ssh: " + output.error().text, seen);
        EXPECT_EQ(token(), "");
    }
}

TEST_F(StationConnectionTest, SharesKeyAndToken) {
    write(folder / "resources/engine/ws-proxy.mjs", "");
    // They start as failures, so a slot that no thread fills is noticed.
    std::vector<common::Result<StationConnection::Ssh>> users(8, common::fail(""));
    {
        // The threads are joined at the end of this block, before users is read.
        std::vector<std::jthread> threads;
        for (auto& user : users)
            threads.emplace_back([&] { user = station.ssh(target("https://example.org"), "test", {}, {}); });
    }
    // Users leave one at a time, and the token must stay until the eighth has gone.
    while (!users.empty()) {
        EXPECT_TRUE(users.back()) << users.back().error().text;
        EXPECT_EQ(token(), "T1");
        users.pop_back();
    }
    EXPECT_EQ(token(), "");
}

TEST_F(StationConnectionTest, RemovesTokensThatAKilledProgramHasLeft) {
    write(engine.layout.data_dir() / "cloud-ssh/token.s1.test", "T1");
    // The fixture's own station was built before the file was written, so it is this one that
    // removes it.
    const StationConnection next(engine);
    EXPECT_EQ(token(), "");
}

}  // namespace
}  // namespace cloud
