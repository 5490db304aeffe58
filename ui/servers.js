// The chat servers to which the agent is connected.

const makersServer = "wayfarer.example"; // that of the primary lane

// "two_dexample" is two.example.
const letters = { _d: ".", _h: "-", _u: "_" };
const nameServer = (lane) => (lane === "primary" ? makersServer : lane.replace(/_[dhu]/g, (code) => letters[code]));

export const addressOf = (server) => `https://${server}`;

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
  return servers.filter((_, place) => answers[place].account_bound);
}
