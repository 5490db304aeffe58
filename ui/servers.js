// The chat servers to which the agent is connected.

const makersServer = "wayfarer.example"; // that of the primary lane

// "two_dexample" is two.example.
const letters = { _d: ".", _h: "-", _u: "_" };
const nameServer = (lane) => (lane === "primary" ? makersServer : lane.replace(/_[dhu]/g, (code) => letters[code]));

// The `server` that the person wants to remove, until subjects/start_over.js shows what goes with it.
export const leaving = {};

export const addressOf = (server) => `https://${server}`;

// Those that were added in the browser. The agent's engine looks after them, and the program lists only its own.
const key = "quill.servers";
const readAdded = () => JSON.parse(localStorage.getItem(key) ?? "[]");
const keepAdded = (names) => localStorage.setItem(key, JSON.stringify(names));
export const forgetServer = (name) => keepAdded(readAdded().filter((other) => other !== name));
export const rememberServer = (name) => keepAdded([...new Set(readAdded()).add(name)]);

// The one that the person works with comes first. A lane may be remembered longer than its connection lasts.
export async function readServers() {
  const { active, parked, user_started: kept } = await wyf.invoke("sign_in_lanes");
  const lanes = [...new Set([active, ...kept, ...parked])].filter((lane) => lane && lane !== "all");
  const servers = lanes.map((lane) => {
    const name = nameServer(lane);
    return { lane, name, isActive: lane === active, isKept: kept.includes(lane) };
  });
  const ask = ({ name }) => wyf.invoke("lane_status", { homeserver: addressOf(name) });
  const answers = await Promise.all(servers.map(ask));
  const connected = servers.filter((_, place) => answers[place].account_bound);
  const others = readAdded().filter((name) => !connected.some((server) => server.name === name));
  return [...connected, ...others.map((name) => ({ name, isAdded: true }))];
}
