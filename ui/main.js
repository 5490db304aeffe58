import { describeAgent, listFacts } from "./agent_state.js";
import { AgentTerminal } from "./terminal.js";

const element = (id) => document.getElementById(id);
const pollingPause = 3_000;
const choiceKey = "quill.runtime"; // remembers that the agent has been set up

let terminal; // once the agent has run
let lastSeen = performance.now(); // the agent running, or told to start
let shown; // as text
let asking;

// By the names that agent_state.js gives them: what the button says, and what it does.
const actions = {
  "set up": ["Set it up", setUp],
  "set up again": ["Try again", setUp],
  start: ["Start it", start],
  "start again": ["Try again", start],
  "sign in": ["Show the sign-in", () => wyf.invoke("core_send_login").then(() => terminal.focus())],
};

async function setUp() {
  const runtime = document.querySelector("[name=runtime]:checked").value;
  await wyf.invoke("set_core_runtime", { runtime });
  localStorage.setItem(choiceKey, runtime);
  await start();
}

async function start() {
  await wyf.invoke("retry_engine_start", { reason: "asked for in the window" });
  lastSeen = performance.now();
}

function show(id, text) {
  element(id).textContent = text ?? "";
  element(id).hidden = !text;
}

// Problems are told in the words of the program, which are written for its user.
const showProblem = (problem) => show("problem", String(problem));

function showWords(agent, facts) {
  const words = JSON.stringify([agent, facts]);
  if (words === shown) return; // the reader may have selected some of them
  shown = words;
  show("problem");
  show("state", agent.title);
  show("advice", agent.advice);
  show("detail", agent.detail);
  show("next-step", actions[agent.action]?.[0]);
  element("next-step").value = agent.action;
  element("runtimes").hidden = !agent.runtime;
  if (agent.runtime) element(agent.runtime).checked = true;
  element("facts").replaceChildren(
    ...facts.flat().map((text, place) => {
      const part = document.createElement(place % 2 ? "dd" : "dt");
      part.textContent = text;
      return part;
    }),
  );
}

async function showAgent() {
  const status = await wyf.invoke("console_status");
  const isRunning = status.core_running;
  if (isRunning) lastSeen = performance.now();
  const hasChosen = localStorage.getItem(choiceKey) !== null;
  showWords(describeAgent(status, performance.now() - lastSeen, hasChosen), listFacts(status));

  element("agent").hidden = !isRunning;
  element("restart").hidden = !isRunning || status.core_kind !== "bundled";
  if (isRunning) terminal ??= new AgentTerminal(element("terminal"), showProblem);
  terminal?.follow(status);
  if (isRunning && document.activeElement === document.body) terminal.focus();
}

function refresh() {
  if (document.hidden) return;
  asking ??= showAgent()
    .catch((problem) => showWords({ title: "Your agent can't be seen just now", advice: String(problem) }, []))
    .finally(() => (asking = undefined));
}

// Does one thing at a time for the user.
async function act(button, action) {
  if (document.querySelector("[aria-busy]")) return;
  button.setAttribute("aria-busy", true);
  show("problem");
  await action().catch(showProblem);
  button.removeAttribute("aria-busy");
  refresh();
}

async function showProgram() {
  const [version, log] = await Promise.all([wyf.invoke("plugin:app|version"), wyf.invoke("logs_info")]);
  element("version").textContent = `Version ${version}`;
  element("log-file").textContent = log ? `Its log: ${log.file}` : "It has no log folder.";
  element("show-log").hidden = !log;
}

// The terminal takes all other keys.
function changeSides(event) {
  if (event.key !== "F6" || !event.ctrlKey) return;
  event.preventDefault();
  if (element("agent").contains(document.activeElement))
    document.querySelector(":is(button, summary):not([hidden])").focus();
  else terminal?.focus();
}

if (window.wyf) {
  wyf.invoke("webview_log", { kind: "boot" }).catch(() => {});
  element("next-step").addEventListener("click", ({ target }) => act(target, actions[target.value][1]));
  element("restart").addEventListener("click", ({ target }) => act(target, () => wyf.invoke("restart_core")));
  element("show-log").addEventListener("click", () => wyf.invoke("open_log_folder").catch(showProblem));
  document.addEventListener("keydown", changeSides);
  document.addEventListener("visibilitychange", refresh);
  for (const event of ["core-no-agent", "core-recover-exhausted", "core-recovered", "core-terminal-exit"])
    wyf.listen(event, refresh);
  setInterval(refresh, pollingPause);
  refresh();
  showProgram().catch(showProblem);
} else {
  showProblem("This page works only in the program's own window.");
}
