import { describeTime, names } from "../agent_state.js";
import { bar, button, group, note, row, when } from "../elements.js";
import { install } from "../install.js";
import { known } from "../local_agents.js";
import { askAccount, signIn } from "../sign_in.js";

let usage; // the latest that is known
let asked; // once the program has been asked to keep it up to date

// An answer may come later than a newer event.
function keep(told) {
  const isOlder = Date.parse(told?.fetched_at) < Date.parse(usage?.fetched_at);
  if (told?.providers && !isOlder) usage = told;
  return usage;
}

const look = () => wyf.invoke("refresh_usage_snapshot").then(keep);
const recall = () => wyf.invoke("read_usage_snapshot").then((told) => keep(told) ?? asked);

const isInstalled = async (runtime) => (await wyf.invoke("claude_install_check", { runtime })).installed;

// What the other agents on this computer have used, and when each was asked.
let others = [];

async function lookAtOthers() {
  const ask = async ([id, runtime]) => {
    const last = others.find((other) => other.id === id && other.provider === runtime);
    const isNew = last && last.status !== "not_logged_in" && Date.now() - last.time < 300_000;
    return isNew ? last : { id, time: Date.now(), ...(await wyf.invoke("agent_usage", { agentId: id, runtime })) };
  };
  return (others = await Promise.all(Object.entries(known).map(ask)));
}

export const asks = {
  others: lookAtOthers,
  async usage() {
    asked ??= look();
    return usage ?? Promise.race([recall(), asked]);
  },
  claude: () => isInstalled("claude"),
  codex: () => isInstalled("codex"),
  account: askAccount,
};

export const events = {
  "usage-snapshot": keep,
  "core-login-result": () => asked && look(),
};

const offline = "Its provider can't be reached. This computer may be offline.";
const unreadable = "Its saved sign-in can't be read. Sign in again.";
const problems = {
  "core account unavailable": "Nothing is known before your agent is set up.",
  "usage: timed out": "Its provider did not answer in time.",
  "usage: could not connect": offline,
  "usage: request failed": offline,
  "credential file unreadable": unreadable,
  "credential parse": unreadable,
  "This agent uses a Gemini API key, so its usage isn't shown here.":
    "It works with an API key. Its provider tells what that has used.",
};

const describe = (date) => describeTime(Date.parse(date) / 1000);

const sizes = { day: 86400, hour: 3600, minute: 60, second: 1 };

// "session_5h", "window_7200s", "model:NAME:weekly_7d"; one without a length lasts a week.
function describeWindow(kind) {
  const [, number, letter] = kind.match(/_(\d+)([dhs])$/) ?? [kind, 7, "d"];
  const seconds = number * { d: 86400, h: 3600, s: 1 }[letter];
  const unit = Object.keys(sizes).find((unit) => seconds % sizes[unit] === 0);
  const words = new Intl.NumberFormat("en", { style: "unit", unit, unitDisplay: "long" });
  const model = kind.match(/^model:(.*?)(:[a-z]+_\d+[dhs])?$/)?.[1];
  return words.format(seconds / sizes[unit]) + (model ? ` of ${model}` : "");
}

function showWindow({ kind, used_pct: used, resets_at: reset }) {
  const isPast = Date.parse(reset) < Date.now();
  const text = reset && (isPast ? "Has started anew since" : `Starts anew ${describe(reset)}`);
  return bar(describeWindow(kind), used / 100, text);
}

// How old the figures are, or why there are no newer ones.
function describeAge({ status, source, error, as_of: time, windows }, fetched) {
  if (source) return `Its provider can't be reached. Your agent heard this ${describe(time)}.`;
  if (status === "ok") return `${windows.length ? "" : "Its provider names no limits. "}Asked ${describe(fetched)}.`;
  const reason = {
    token_expired:
      "Its sign-in has run out. Come back once your agent has worked; if that doesn't help, sign in again.",
    throttled: "Its provider wants a pause before it tells more.",
    error: problems[error] ?? "Its provider gave no figures.",
  }[status];
  if (!windows.length) return reason;
  return `${reason} These figures ${time ? `were told ${describe(time)}` : "are older"}.`;
}

function showSignedOut(runtime, { account: { value: account }, [runtime]: { value: isInstalled } }) {
  if (account?.usingApiKey && account.coreRuntime === runtime)
    return note("Your agent works with an API key. Its provider tells what that has used.");
  if (isInstalled === false)
    return row(`${names[runtime]} is not installed`, { actions: [button("Install", () => void install(runtime))] });
  return row(`${names[runtime]} is signed out`, { actions: [button("Sign in", () => void signIn(runtime))] });
}

const showProvider = (told, fetched, facts) =>
  group(
    names[told.provider],
    told.windows.map(showWindow),
    told.status === "not_logged_in" ? showSignedOut(told.provider, facts) : note(describeAge(told, fetched)),
  );

// Whether Antigravity CLI is signed in, nobody can see here.
const describeSignedOut = ({ provider }) =>
  provider === "antigravity"
    ? "Tessel can't see what Antigravity CLI has used."
    : "Signed out. Set it up again under “Other agents”.";

const showOther = (told) =>
  group(
    told.id,
    told.windows.map(showWindow),
    note(
      told.status === "not_logged_in"
        ? describeSignedOut(told)
        : describeAge(told, new Date(told.time).toISOString()),
    ),
  );

const lookNow = row("Tessel asks every five minutes", {
  actions: [button("Ask now", () => look().then(() => {}))],
});

export const show = ({ usage, others: other, ...facts }) => [
  usage.value
    ? [
        usage.value.providers.map((told) => showProvider(told, usage.value.fetched_at, facts)),
        group("Newer figures", lookNow),
      ]
    : group(
        "Your agent",
        when(usage, () => []),
      ),
  other.value?.map(showOther),
];
