import { ask, button, field, group, note, row, when } from "../elements.js";
import { addressOf, leaving, readServers, rememberServer } from "../servers.js";
import { keepPromise } from "../start.js";

const title = "Your agent must be let in again";

// A messenger's keys, by the names of its variables.
const messengers = {
  discord: { DISCORD_BOT_TOKEN: "Discord bot" },
  telegram: { TELEGRAM_BOT_TOKEN: "Telegram bot" },
  slack: { SLACK_BOT_TOKEN: "Slack bot", SLACK_APP_TOKEN: "Slack app" },
};

async function readKeys() {
  const read = (channel) => wyf.invoke("channel_env_status", { channel });
  return Object.assign({}, ...(await Promise.all(Object.keys(messengers).map(read))));
}

export const asks = {
  reenrolment: () => wyf.invoke("reenroll_current_state"),
  offer: () => wyf.invoke("core_connect_offer"),
  servers: readServers,
  keys: readKeys,
  stand: () => wyf.invoke("agent_stand_view"),
  agent: () => wyf.invoke("console_status"),
};

export const followsAgent = true;

export const events = {
  "connect-code-added": ({ server }) => rememberServer(server),
  "reenroll-state": () => {},
  "core-connect-offer": () => {},
};

const nameOffer = ({ server }) => `May your agent join ${server}?`;

export async function notice() {
  if ((await asks.reenrolment())?.status === "pending") return title;
  const offer = await asks.offer();
  if (offer) return nameOffer(offer);
}

const cancel = () => wyf.invoke("connect_code_handoff_cancel");

// The agent itself takes the code that the browser sends.
async function add(name, tell) {
  if (await keepPromise()) throw "Your agent had stopped, and starts now. Add the server once it runs.";
  tell({ words: "Your browser is open. Go on there.", cancel });
  try {
    const { server, warning } = await wyf.invoke("connect_code_handoff", { server: name });
    rememberServer(server);
    return warning
      ? `${server} was added, but ${warning.replace("Kestrel", "your agent")}.`
      : `Your agent is connected to ${server}.`;
  } catch (problem) {
    if (problem === "cancelled") return false;
    throw problem;
  }
}

const copy = (text) => wyf.invoke("plugin:clipboard-manager|write_text", { text }).then(() => "Copied.");

const showReenrolment = ({ relink_code: code, concierge_mxid: concierge }) =>
  row(title, {
    text: `Its chat server no longer knows this computer. Send the code ${code} to ${concierge} there.`,
    actions: [button("Copy the code", () => copy(code))],
  });

let joined; // what came of the last offer, whose row is gone by then

// Only whoever runs his agent himself is asked.
const describeOffer = ({ current, unreachable }) =>
  unreachable ?? `You run it yourself. It is on ${current.join(", ") || "no server"} now.`;

async function decide(offer) {
  joined = undefined;
  if (await ask(nameOffer(offer), describeOffer(offer), "Connect", "Not now"))
    joined = await wyf.invoke("core_connect_accept");
  else await wyf.invoke("core_connect_decline");
  return joined !== undefined;
}

const showOffer = (offer) =>
  row(nameOffer(offer), {
    text: describeOffer(offer),
    actions: [button("Answer", () => decide(offer), { main: true })],
  });

const moveTo = (homeserver) => wyf.invoke("note_active_homeserver", { homeserver });

async function write(code, homeserver) {
  try {
    return await wyf.invoke("write_connect_env", { envLine: code, homeserver });
  } catch (problem) {
    // Once a chat has begun a session on this computer, only chats may connect it.
    throw problem.startsWith("obsolete_operation") ? "Your chat connects this computer now. Do it there." : problem;
  }
}

// Its gateway asks the server once it has started, which may take a few seconds.
async function joinServer(server) {
  let state;
  for (let tries = 0; tries < 20; ++tries) {
    ({ gateway_state: state } = await wyf.invoke("console_status"));
    if (state === "connected") return `Your agent has joined ${server}.`;
    if (state === "auth_rejected") throw `This code doesn't count at ${server}. Get a new one there.`;
    await new Promise((resolve) => setTimeout(resolve, 1_000));
  }
  throw state === "reconnecting"
    ? `Your agent can't reach ${server}. Check the address in the code. It goes on trying.`
    : `Your agent has not reached ${server} yet. It goes on trying.`;
}

async function connect(code, tell) {
  const [, homeserver] = /^(https?:\/\/[^\s|]+)\|\S+$/.exec(code) ?? [];
  if (!URL.canParse(homeserver)) throw "This is no connect code. One begins with the address of its chat server.";
  tell({ words: "Connecting…" });
  const outcome = await write(code, homeserver);
  await keepPromise();
  const server = new URL(homeserver).host;
  const offer = await asks.offer();
  if (offer?.server === server) return decide(offer);
  const { core_kind: kind } = await wyf.invoke("console_status");
  if (kind === "external") return outcome;
  // Either may have restarted the gateway, and without that the agent isn't there.
  const outcomes = [outcome, await moveTo(homeserver)];
  return outcomes.some((text) => text.includes("gateway restarting")) ? joinServer(server) : outcome;
}

// A connection is all that the agent has to do with a server, so without it the agent starts over there.
const remove = (server) =>
  button("Remove", async () => {
    leaving.server = server;
    location.hash = "#/this-program";
  });

// Also of a server that it has reached before.
const troubles = {
  reconnecting: "Your agent can't reach it just now. It goes on trying.",
  auth_rejected: "It refuses your agent. Get a new code there.",
};

function describeActive({ core_running: isRunning, gateway_state: state } = {}) {
  if (isRunning === false) return "Your agent is here when it runs.";
  return troubles[state] ?? "Your agent is here.";
}

function showServer({ lane, name, isActive, isAdded, isKept }, agent) {
  if (isAdded) return row(name, { text: "You have added it in your browser.", actions: [remove(name)] });
  if (isActive) return row(name, { text: describeActive(agent), actions: [remove(name)] });
  const kept = agent?.core_running === false ? "Runs when your agent does." : "Keeps running.";
  const keep = button("Keep running", () => wyf.invoke("start_sign_in_lane", { lane }).then(() => {}));
  return row(name, {
    text: isKept ? kept : "Rests while your agent is elsewhere.",
    actions: [
      !isKept && keep,
      button("Switch", () => moveTo(addressOf(name)).then(() => {})),
      remove(name),
    ].filter(Boolean),
  });
}

const showKey = (channel, key, name, isSet) =>
  field(name, { text: isSet ? "Set. Another one takes its place." : "Not set", secret: true }, (value) =>
    wyf.invoke("write_channel_env", { channel, entries: { [key]: value } }).then(() => {}),
  );

export const show = ({ reenrolment, offer, servers, keys, stand, agent }) => [
  group(
    "Where your agent can be reached",
    reenrolment.value?.status === "pending" && showReenrolment(reenrolment.value),
    offer.value ? showOffer(offer.value) : joined && note(joined),
    when(servers, (servers) => servers.map((server) => showServer(server, agent.value))),
    stand.value?.stand_id && note(`People there know it as ${stand.value.stand_id}.`),
    field("Chat server", { text: "You confirm it in your browser.", hint: "chat.example.org", does: "Add" }, add),
    field("Connect code", { text: "Where the server gave you one.", secret: true, does: "Connect" }, connect),
  ),
  group(
    "Keys for other messengers",
    when(keys, (isSet) =>
      Object.entries(messengers).flatMap(([channel, names]) =>
        Object.entries(names).map(([key, name]) => showKey(channel, key, name, isSet[key])),
      ),
    ),
  ),
];
