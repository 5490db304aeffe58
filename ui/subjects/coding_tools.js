import { names } from "../agent_state.js";
import { button, group, h, row } from "../elements.js";
import { finishInstallation, install, installing, openTerminal, stopInstallation } from "../install.js";
import { askAccount, signIn } from "../sign_in.js";

const runtimes = Object.keys(names);

// Whether one is signed in takes seconds, so that is asked apart.
const askEach = (command) =>
  runtimes.map((runtime) => [`${command} ${runtime}`, () => wyf.invoke(command, { runtime })]);

export const asks = {
  current: () => wyf.invoke("get_core_runtime"),
  agent: askAccount,
  status: () => wyf.invoke("console_status"),
  ...Object.fromEntries([...askEach("claude_install_check"), ...askEach("claude_auth_check")]),
};

export const events = { "claude-install-exit": finishInstallation };
export const followsAgent = true; // which may be installing one

const showInstallation = (runtime) =>
  row(
    `Installing ${names[runtime]}`,
    {
      key: installing.attempt, // each has a terminal of its own
      text: "This takes a few minutes.",
      actions: [button("Stop", stopInstallation)],
    },
    h("div", { class: "wide screen low", ref: openTerminal }),
  );

const numberOf = (version) => version.match(/\d+(\.\d+)+/)?.[0] ?? version; // "codex-cli 0.167.2"

// A key is the agent's, and its coding assistant doesn't tell of it.
function describeAccount(known, agent) {
  if (known?.authed !== false) return known?.account ?? (known?.authed && "signed in");
  if (agent?.usingApiKey) return "with an API key";
  return agent && "signed out";
}

// What is so, and the one thing to do next.
function describe(runtime, tool, account, isCurrent, isComing) {
  const step = (label, action) => [button(label, action, { main: isCurrent })];
  const setUp = (label) =>
    installing.runtime ? [] : step(installing.failed === runtime ? "Try again" : label, () => void install(runtime));
  if (!tool) return { text: "Looking…" };
  if (!tool.installed && isComing) return { text: "Being installed. This takes a few minutes." };
  if (!tool.installed) return { text: "Not installed", actions: setUp("Install") };
  if (!tool.version) return { text: "Installed, but it does not start", actions: setUp("Repair") };
  return {
    text: [numberOf(tool.version), account].filter(Boolean).join(" · "),
    actions: account === "signed out" ? step("Sign in", () => void signIn(runtime)) : [],
  };
}

export const show = ({ current, agent, status, ...facts }) =>
  group(
    "On this computer",
    runtimes.map((runtime) => {
      if (installing.runtime === runtime) return showInstallation(runtime);
      const [tool, account] = ["claude_install_check", "claude_auth_check"].map(
        (command) => facts[`${command} ${runtime}`].value,
      );
      const isAgents = runtime === (agent.value?.coreRuntime ?? runtime); // else it has no key
      const words = describeAccount(account, isAgents ? agent.value : {});
      const problem = installing.failed === runtime && installing.problem;
      return row(
        names[runtime],
        describe(runtime, tool, words, runtime === current.value, runtime === status.value?.installing),
        problem && h("p", { class: "wide problem", role: "alert" }, problem),
      );
    }),
  );
