// Watches the engine's services and publishes how they are, in WORKSPACE/state: supervisor-status.json every 5 s,
// services-status.json every 15 s.
//
// The program starts one whenever it wants to talk to it: a line on the standard input says who is signed in to the
// cloud. The newest one that is talked to replaces all others. It outlives the program, and ends at SIGTERM.

import { mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import { probeServices, replaceFile, runScript, servicesDocument, supervisorDocument } from "./backend-supervisor.mjs";

const dataHome = process.env.XDG_DATA_HOME || join(homedir(), ".local/share");
const data = process.env.KESTREL_APP_SUPPORT || join(dataHome, "tessel.wyf.app");
const state = join(process.env.KESTREL_WORKSPACE_DIR || join(data, "workspace"), "state");
const pidFile = join(data, "workspace/state/backend-supervisor.pid");
const talkedTo = process.env.WYF_CLOUD_SESSION_STDIN === "1";
let signedIn = false;

// The other supervisor that the pid file names, if it is alive.
function otherSupervisor() {
    try {
        const pid = Number(readFileSync(pidFile, "utf8"));
        const command = readFileSync(`/proc/${pid}/cmdline`, "utf8");
        return pid !== process.pid && command.includes(process.argv[1]) ? pid : undefined;
    } catch {
        return undefined;
    }
}

async function becomeTheOnlyOne() {
    if (!talkedTo) await sleep(1000); // one that the program is starting goes first
    for (let attempt = 0, other; (other = otherSupervisor()); ++attempt) {
        if (!talkedTo) process.exit(0);
        process.kill(other, attempt < 50 ? "SIGTERM" : "SIGKILL");
        await sleep(100);
    }
    replaceFile(pidFile + ".json", JSON.stringify({ v: 1, pid: process.pid, entry: process.argv[1] }));
    replaceFile(pidFile, `${process.pid}\n`);
}

function listen() {
    createInterface({ input: process.stdin }).on("line", (line) => {
        try {
            const message = JSON.parse(line);
            if (message.type !== "cloud-session") return;
            signedIn = message.session !== null;
            console.log(`cloud session: ${signedIn ? "signed in" : "signed out"}`);
        } catch {
            console.log("a line on the standard input is no message");
        }
    });
}

async function every(seconds, work) {
    for (;;) {
        await work();
        await sleep(seconds * 1000);
    }
}

let services = [];

async function watchServices() {
    services = await probeServices();
    replaceFile(join(state, "services-status.json"), JSON.stringify(servicesDocument(services, Date.now())));
    if (services.some(({ id, pid }) => id === "gateway" && !pid)) await runScript("kestrel-ctl.sh", "start-gateway");
}

function beat() {
    if (otherSupervisor()) process.exit(0);
    const document = supervisorDocument(services, Date.now(), signedIn);
    replaceFile(join(state, "supervisor-status.json"), JSON.stringify(document));
}

process.on("SIGTERM", () => process.exit(0));
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {}); // the program has gone
for (const folder of [state, dirname(pidFile)]) mkdirSync(folder, { recursive: true });
if (talkedTo) listen();
await becomeTheOnlyOne();
if (process.env.KESTREL_NO_CORE === "0") runScript("launch-kestrel.sh");
await Promise.all([every(15, watchServices), every(5, beat)]);
