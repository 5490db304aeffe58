import { describeRefusal } from "../agent_state.js";
import { ask, button, group, note, row, when } from "../elements.js";

export const asks = { health: () => wyf.invoke("agent_health"), runtime: () => wyf.invoke("get_core_runtime") };

export const events = {
  "agent-health://changed": () => {},
  "agent-health://open-status": () => (location.hash = "#/health"),
};

// Why a repair failed, and what to do about it.
const failures = {
  timeout: "It takes longer than usual. Look again in a minute.",
  "not-bundled": "Its engine is not installed yet. Restart Tessel, which installs it.",
};

function explain(reason, runtime) {
  if (!reason) return "It did not say why. Restart Tessel, or send the report below to whoever helps you.";
  const { title, advice } = describeRefusal(reason, { core_runtime: runtime });
  return failures[reason] ?? `${title}. ${advice}`;
}

async function repair(isRunning, runtime) {
  const text = "It stops what it is doing, and begins a new conversation.";
  if (isRunning && !(await ask("Restart the agent?", text, "Restart", "Not now"))) return false;
  const command = isRunning ? "core_restart" : "retry_engine_start";
  const { result, reason } = await wyf.invoke("agent_fix_run", { command });
  if (result !== "ok") throw explain(reason, runtime);
  return isRunning ? "It was restarted." : "It runs again.";
}

const conditions = { healthy: "All is well.", abnormal: "It needs attention." };
const motions = { busy: "It is working." };

function describe({ starting, alive, condition, motion }) {
  if (starting) return "It is starting.";
  if (alive === false) return "It is not running.";
  return (condition === "healthy" && motions[motion]) || (conditions[condition] ?? "Nothing is known of it just now.");
}

const silent = { starting: "It has not answered yet.", down: "It has not answered for minutes." };

const showCore = (text, isRunning, runtime) =>
  row("Your agent", { text, actions: [button("Repair", () => repair(isRunning, runtime))] });

function showAgents({ source, agents }, runtime) {
  if (silent[source]) return [showCore(silent[source], source === "down", runtime)];
  return agents.map((agent) =>
    agent.role === "core"
      ? showCore(describe(agent), agent.alive !== false, runtime)
      : row(agent.label ?? agent.id, { key: agent.id, text: describe(agent) }),
  );
}

const showWaiting = ({ agent_id: id, display_name: name, waiting_input_count: count }) =>
  count > 0 && note(`${name ?? id} waits for your answer in the chat.`);

export const show = ({ health, runtime }) =>
  group(
    "Agents",
    when(health, (health) => [...showAgents(health, runtime.value), ...(health.activity ?? []).map(showWaiting)]),
  );
