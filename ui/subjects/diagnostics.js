import { names } from "../agent_state.js";
import { button, describeSize, group, note, onOff, row, when } from "../elements.js";
import { askAccount } from "../sign_in.js";

const look = () => wyf.invoke("diagnostics_report", { journeyId: "", stage: "core" });

export const asks = { report: look, choices: () => wyf.invoke("get_feedback_prefs"), account: askAccount };

// What each part of the report is about. One that did not answer in time is missing there.
const parts = {
  app: "Tessel itself",
  os: "the system",
  engine: "the agent's engine",
  core: "the coding assistant",
  auth: "its sign-in",
  permissions: "permissions",
  supervisor: "the agent's services",
  network: "the proxy",
  disk: "the disk",
  clock: "the clock",
  browser: "the browser",
  chrome: "the browser's extension",
  config_dirs: "the assistant's settings",
  install_lock: "installations",
  preflight: "the checks",
  log_slice: "the log",
};

function describeAssistant({ core, auth, account }) {
  if (core?.present === false) return "Not installed";
  if (!auth) return undefined;
  if (auth.authed === null) return "Does not say whether it is signed in";
  if (!auth.authed && account?.usingApiKey) return "Works with an API key";
  if (!auth.authed) return "Signed out";
  return auth.account?.startsWith("@") ? `Signed in as …${auth.account}` : "Signed in";
}

function describeInstallation({ held, holder_alive: isAlive }) {
  if (!held) return undefined;
  return isAlive === false ? "An installation broke off" : "Something is being installed";
}

const describeProxy = ({ proxy }) => Object.values(proxy).includes(true) && "Reached through a proxy";

function describeClock({ utc, timezone }) {
  const time = new Date(utc).toLocaleString("en-GB", { dateStyle: "medium", timeStyle: "short" });
  return timezone ? `${time}, ${timezone}` : time;
}

const fact = (title, part, describe) => {
  const text = part && describe(part);
  return text && row(title, { text });
};

const showAgent = ({ core, auth, supervisor, install_lock: lock }, account) => [
  fact(names[core?.runtime] ?? "Coding assistant", { core, auth, account }, describeAssistant),
  fact("Services", supervisor, ({ supervisorAlive }) => (supervisorAlive ? "Running" : "Not running")),
  fact("Installation", lock, describeInstallation),
];

const showComputer = ({ disk, os, clock, network, browser }) => [
  fact("Disk", disk, ({ free_bytes: free }) => free !== null && `${describeSize(free)} free`),
  fact("System", os, ({ product_version: name, build }) => name ?? `Linux ${build}`),
  fact("Clock", clock, describeClock),
  fact("Internet", network, describeProxy),
  fact("Browser", browser, ({ default_https: id }) => id?.replace(".desktop", "") ?? "None is set to open links"),
];

// Asks anew: what the person has just left out must not go along.
async function copy() {
  const text = JSON.stringify(await look(), null, 2);
  await wyf.invoke("plugin:clipboard-manager|write_text", { text });
  return "Copied.";
}

const showLogChoice = ({ autoReport, sendLogs, workspaceReady }) =>
  workspaceReady
    ? onOff("Include parts of the log", "Without names and keys.", sendLogs, (isOn) =>
        wyf.invoke("set_feedback_prefs", { autoReport, sendLogs: isOn }).then(() => {}),
      )
    : row("Parts of the log", { text: "They can go along once your agent is set up." });

export const show = ({ report, choices, account }) => [
  group(
    "Your agent",
    when(report, (report) => showAgent(report, account.value)),
  ),
  group("This computer", when(report, showComputer)),
  group(
    "For whoever helps you",
    row("Report", {
      text: "All of this and more, but neither your name nor your keys.",
      actions: [button("Copy", copy)],
    }),
    report.value?.partial &&
      note(`Did not answer in time: ${report.value.timed_out.map((name) => parts[name]).join(", ")}.`),
    when(choices, showLogChoice),
  ),
];
