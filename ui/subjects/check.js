import { button, describeSize, group, note, row, when } from "../elements.js";
import { unlessInstalling } from "../problems.js";

// What each check is about.
const parts = {
  reachability: "The internet",
  disk: "The disk",
  ports: "The agent's ports",
  "stray-kestrel": "The agent's services",
  bundle: "The agent's files",
  "download-host": "The coding assistant's download",
  "browser-launch": "The browser",
  clock: "The clock",
  "cloud-session": "The cloud",
  relay: "The chat server",
};

const run = (checks) => wyf.invoke("onboarding_preflight", { stage: "core", checks });
const isBusy = ({ facts }) => facts.outcome === "still-running";
const pause = (seconds) => new Promise((resolve) => setTimeout(resolve, seconds * 1000));

let isElsewhere = false; // the agent still has the proxies of another network
const hasMoved = "Your network has changed. Restart your agent when it suits you.";

export const events = { "network-changed": (is) => (isElsewhere = is) };

export async function notice() {
  if (isElsewhere) return hasMoved;
}

// A chat server that the person doesn't use is not looked at. What somebody else is just checking is asked for again.
async function look() {
  const lanes = await wyf.invoke("sign_in_lanes");
  let found = await run(Object.keys(parts).filter((id) => id !== "relay" || lanes?.active));
  for (let tries = 0; tries < 5 && found.some(isBusy); ++tries) {
    await pause(1);
    const again = await run(found.filter(isBusy).map(({ id }) => id));
    found = found.map((old) => again.find(({ id }) => id === old.id) ?? old);
  }
  return found;
}

let asked; // by the button; the page then shows what came of it

export const asks = {
  found: () => {
    const answer = asked ?? look();
    asked = undefined;
    return answer;
  },
};

const signIn = "It may want you to sign in: open any page in your browser and do so, then check again.";
const isOnline = "See whether this computer reaches the internet, then check again.";

const noProxy =
  "If your browser reaches the internet, your system finds its proxy by itself, which your agent can't. " +
  "Enter the proxy in the system's settings, then check again.";

const inNetwork = {
  "no-internet": () => "This computer doesn't reach the internet. Connect it, then check again.",
  "wyf-blocked": (server, hasProxy) =>
    hasProxy
      ? `Your proxy doesn't let you through to ${server}. If it wants a name and a password, enter them in the ` +
        "system's settings, then check again."
      : `This network doesn't let you through to ${server}. Try another one, then check again.`,
  "wyf-down": (server) => `${server} is out of order. Check again in a few minutes.`,
  intercepted: (server) => `This network answers in the place of ${server}. ${signIn}`,
};

const inCloud = {
  expired: "Your sign-in has expired. Sign out and in again under Cloud.",
  "other-account": "Another account is signed in. Sign out and in again under Cloud.",
  refused: "It refuses your account. Sign out and in again under Cloud.",
  "cloud-down": "It is out of order. Check again in a few minutes.",
  unreachable: `It doesn't answer. ${isOnline}`,
  intercepted: inNetwork.intercepted("the cloud"),
};

const inDownload = {
  unreachable: ({ host }) => `${host} doesn't answer. ${isOnline}`,
  "login page": ({ host }) => inNetwork.intercepted(host),
  "proxy auth": () => "Your proxy wants a name and a password. Enter them in the system's settings, then check again.",
};

// What is wrong and the one thing to do about it; nothing where it doesn't matter to the agent.
const words = {
  reachability: ({ reason, pac }) => reason === "no-internet" && (pac ? noProxy : inNetwork[reason]()),
  disk: ({ free_bytes: free, need_bytes: need }) =>
    `${describeSize(free)} are free, and your agent needs ${describeSize(need)}. Make room, then check again.`,
  ports: ({ holder, port }) =>
    `${holder ? `The program ${holder}` : "A program of another user"} uses port ${port}. End it, then check again.`,
  "stray-kestrel": ({ pid }) => `Another copy of them runs as process ${pid}. End it, then check again.`,
  bundle: unlessInstalling("Some are missing. Restart Tessel, which brings them, then check again."),
  "download-host": (facts) => inDownload[facts.reason](facts),
  "browser-launch": () => "None is set to open links. Choose one in the system's settings, then check again.",
  clock: ({ skew_secs: skew }) => `It is ${Math.round(Math.abs(skew) / 60)} minutes off. Set it, then check again.`,
  "cloud-session": ({ reason }) => inCloud[reason],
  relay: ({ reason, relay, proxy }) => inNetwork[reason](relay, proxy),
};

function describe({ id, verdict, facts }) {
  if (verdict === "pass") return undefined;
  if (facts.reason === "no-session") return undefined; // the agent works without an account
  const isUnknown = facts.timeout_ms || (facts.outcome && id !== "browser-launch") || facts.reason === "vault-error";
  return isUnknown ? "This could not be checked." : words[id](facts);
}

// Without the internet, nobody there can be reached.
const hidesBehind = (found, { id, facts }) =>
  id !== "reachability" &&
  ["unreachable", "no-internet"].includes(facts.reason) &&
  found.some(({ id, facts }) => id === "reachability" && facts.reason === "no-internet");

function listProblems(found) {
  const shown = found.filter((record) => !hidesBehind(found, record));
  return shown.map((record) => [parts[record.id], describe(record)]).filter(([, text]) => text);
}

async function checkAgain() {
  const { length: count } = listProblems(await (asked = look()));
  return count > 1 ? `${count} things need you.` : count ? "One thing needs you." : "Nothing needs you.";
}

function showFound(found) {
  const problems = listProblems(found);
  const again = button("Check again", checkAgain, { main: problems.length > 0 });
  return [
    problems.map(([title, text]) => row(title, { text })),
    row(problems.length > 0 ? "All else is in order" : "All is in order", { key: "again", actions: [again] }),
  ].flat();
}

export const show = ({ found }) => group("Check this computer", isElsewhere && note(hasMoved), when(found, showFound));
