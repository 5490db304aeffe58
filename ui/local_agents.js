// The agents on this computer beside the core, as the page remembers them: nobody else lists them.

const place = "local-agents";

export const names = { codex: "Codex", claude: "Claude Code", antigravity: "Antigravity CLI" };

// The CLI of each, by the agents' ids.
export const known = JSON.parse(localStorage.getItem(place) ?? "{}");

export function remember(id, runtime) {
  if (runtime) known[id] = runtime;
  else delete known[id];
  localStorage.setItem(place, JSON.stringify(known));
}
