import { ask, choice, field, group, note, when } from "../elements.js";

const names = { claude: "Claude Code", codex: "Codex" };
const models = { default: "Claude Code's own choice", opus: "Opus", sonnet: "Sonnet", haiku: "Haiku", fable: "Fable" };

export const asks = {
  assistant: () => wyf.invoke("get_core_runtime"),
  agent: () => wyf.invoke("console_status"),
};

export const events = { "core-recovered": () => {} }; // perhaps with another one

async function change(runtime, agent, tell) {
  const text = "The agent begins a new conversation. What is missing is installed first, which takes a few minutes.";
  if (agent?.core_running && !(await ask(`Restart with ${names[runtime]}?`, text, "Restart", "Not now"))) return false;
  const before = await wyf.invoke("get_core_runtime");
  await wyf.invoke("set_core_runtime", { runtime });
  if (!agent?.core_running) return;
  tell({ words: `Restarting with ${names[runtime]}…` });
  try {
    await wyf.invoke("core_restart", { reason: "another coding assistant" });
  } catch (problem) {
    await wyf.invoke("set_core_runtime", { runtime: before });
    throw problem;
  }
}

const switchModel = (alias) => wyf.invoke("model_switch", { alias });

export function show({ assistant, agent }) {
  if (agent.value?.core_kind === "external")
    return group("Your agent works with", note("You run your agent yourself, so its own settings say that."));
  return [
    group(
      "Your agent works with",
      when(assistant, (current) =>
        choice("Coding assistant", names, current, (runtime, tell) => change(runtime, agent.value, tell)),
      ),
    ),
    group(
      "How it thinks",
      when(agent, ({ core_runtime: runtime, model_alias: model }) =>
        runtime === "codex"
          ? field("Model", { hint: "Its name" }, switchModel)
          : choice("Model", models, model, switchModel),
      ),
    ),
  ];
}
