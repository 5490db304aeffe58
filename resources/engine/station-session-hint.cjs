// Runs whenever a session of Claude Code begins, from a copy beside its settings. What it prints, the agent reads.

const { readFileSync } = require("node:fs");
const { join } = require("node:path");

let settings = {};
try {
    settings = JSON.parse(readFileSync(join(__dirname, ".claude.json"), "utf8"));
} catch {
    // it has none
}
if (settings.mcpServers?.["kestrel-station"])
    console.log(
        'The MCP server "kestrel-station" has the tools of your owner\'s cloud account. ' +
            "Search for them when a task needs something that lies in the cloud.",
    );
