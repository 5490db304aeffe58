/*
 * Checks how the entry for an MCP server is put into the settings of command-line agents, which
 * are JSON for one and TOML for the other. Each test writes a settings file, registers the entry
 * through the fixture's add, and compares the file with what should have come of it. A second add
 * must then find nothing to do.
 */
#include "mcp/cli_entry.hpp"

#include "../common/host_test.hpp"

namespace mcp {
namespace {

using common::Json;
using state::CodingCli;

class CliEntryTest : public HostTest {
protected:
    std::string add(CodingCli cli) {
        const CliEntry entry{
            cli, folder.path(), "/node", "/e/engine/wyf-mcp-proxy.mjs", {{"WYF_MCP_DESCRIPTOR", "/d"}}};
        const auto changed = register_agent_mcp_servers(entry, host.clock, {});
        // `changed` holds a value on success even if nothing had to be written, so the entry must
        // be current after "changed" and "unchanged" alike, and not after an error.
        EXPECT_EQ(agent_mcp_entry_current(entry), bool(changed));
        return !changed ? changed.error().text : *changed ? "changed" : "unchanged";
    }
};

TEST_F(CliEntryTest, TakesTheFormerOnesPlaceAndNothingElse) {
    const std::string former =
        R"({"command":"n","args":["C:\\engine\\wyf-mcp-proxy.mjs"],"env":{"WYF_MCP_DESCRIPTOR":""}})";
    // Unlike the former entry, this one has a relative path and a further argument, so it belongs
    // to the user and must stay beside the new one.
    const std::string mine =
        R"({"command":"n","args":["engine/wyf-mcp-proxy.mjs","-v"],"env":{"WYF_MCP_DESCRIPTOR":""}})";
    const std::string ours =
        R"({"args":["/e/engine/wyf-mcp-proxy.mjs"],"command":"/node","env":{"WYF_MCP_DESCRIPTOR":"/d"},"type":"stdio"})";
    const std::filesystem::path file = folder / ".claude.json";
    for (const auto& [entry, kept] : {std::pair(former, std::string()), std::pair(mine, ",\"wayfarer\":" + mine)}) {
        write(file, R"({"mcpServers":{"wayfarer":)" + entry + "}}");
        EXPECT_EQ(add(CodingCli::claude), "changed");
        EXPECT_EQ(platform::read_json(file), *common::parse_json(R"({"mcpServers":{"tessel":)" + ours + kept + "}}"));
        EXPECT_EQ(add(CodingCli::claude), "unchanged");
    }
    // A null is refused like any other value that is not an object, instead of being replaced.
    write(file, R"({"mcpServers":null})");
    EXPECT_EQ(add(CodingCli::claude), file.native() + ": mcpServers is not an object");
}

TEST_F(CliEntryTest, KeepsEveryValueOfCodexsSettings) {
    const std::filesystem::path file = folder / "config.toml";
    write(file, R"(a = 1
b = 1.0
c = 2020-01-02T03:04:05.678901Z
d = [[1, "x"], { y = "q\"\u0001é" }]
[mcp_servers.mine]
"odd key" = true
[mcp_servers.wayfarer]
command = "n"
args = ["/engine/wyf-mcp-proxy.mjs"]
env = { WYF_MCP_DESCRIPTOR = "" }
)");
    EXPECT_EQ(add(CodingCli::codex), "changed");
    // The file is written anew, so quotes, spacing and blank lines may change, but 1.0 must stay a
    // float, the time must keep its microseconds, and the control character must stay escaped.
    EXPECT_EQ(read(file), R"(a = 1
b = 1.0
c = 2020-01-02T03:04:05.678901Z
d = [ [ 1, 'x' ], { y = "q\"\u0001é" } ]

[mcp_servers.mine]
'odd key' = true

[mcp_servers.tessel]
args = [ '/e/engine/wyf-mcp-proxy.mjs' ]
command = '/node'

    [mcp_servers.tessel.env]
    WYF_MCP_DESCRIPTOR = '/d'
)");
    EXPECT_EQ(add(CodingCli::codex), "unchanged");
    write(file, "mcp_servers = 1");
    EXPECT_EQ(add(CodingCli::codex), file.native() + ": mcp_servers is not a table");
    // A missing file is no error: it is created with the entry.
    std::filesystem::remove(file);
    EXPECT_EQ(add(CodingCli::codex), "changed");
}

}  // namespace
}  // namespace mcp
