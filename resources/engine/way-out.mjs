// How the engine's own scripts reach a server: through the proxies that the environment names, of which Node.js itself
// knows nothing.

import { readFileSync } from "node:fs";
import { EnvHttpProxyAgent } from "undici";

// Codex has them, but gives them to none of the tools that it starts.
function readParentsEnvironment() {
    try {
        const entries = readFileSync(`/proc/${process.ppid}/environ`, "utf8").split("\0");
        return Object.fromEntries(entries.map((entry) => entry.split(/=(.*)/s)));
    } catch {
        return {}; // it has gone
    }
}

const environment = { ...readParentsEnvironment(), ...process.env };
const variable = (name) => environment[name] || environment[name.toLowerCase()] || "";
const ways = {};

// What undici's fetch and WebSocket take as their dispatcher. `tls` are its settings, the same for each call.
export function wayTo(url, tls) {
    const name = /^(https|wss):/.test(url) ? "HTTPS_PROXY" : "HTTP_PROXY";
    if (ways[name]) return ways[name];
    const address = variable(name);
    const proxy = !address || address.includes("://") ? address : `http://${address}`;
    const noProxy = `${variable("NO_PROXY")},localhost,127.0.0.1,[::1]`;
    process.removeAllListeners("warning"); // or it tells the person that it is experimental
    // Given for both, for one would stand in where the other is missing.
    return (ways[name] = new EnvHttpProxyAgent({ httpProxy: proxy, httpsProxy: proxy, noProxy, connect: tls }));
}
