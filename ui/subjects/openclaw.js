import { button, field, group, row } from "../elements.js";

let plan; // the agent that OpenClaw is to be, and what the program has said of it

export const asks = { current: async () => plan }; // it is shown anew with every answer

const reasons = {
  openclaw_missing: "There is no OpenClaw on this computer. Install it first.",
  engine_unavailable: "Your agent's engine isn't there yet. Try again when your agent runs.",
  already_installed_elsewhere: "This agent was connected here by hand. Remove it there first.",
  already_installed_here: "This agent is set up here already, and not with OpenClaw. Remove it first.",
  reservation_invalid: "That was too late. Try again now.",
  busy: "Another one is just being connected. Try again in a minute.",
  server_unavailable: "Your chat server takes no such agents.",
  server_mismatch: "You have changed to another chat server. Begin anew.",
  bad_request: "A name begins with @, and a code with acp. or rot.",
  registry_invalid: "The list of your agents is damaged, so nothing was changed.",
  unreachable: "Your chat server can't be reached.",
  pending: "Your chat server isn't ready for it yet.",
  not_confirmed: "You haven't confirmed it on your chat server.",
  agent_revoked: "This agent was removed from your chat server.",
  code_used_or_expired: "The code was used before, or is too old.",
  wrong_agent: "The code belongs to another agent.",
  write_failed: "The disk may be full.",
};
const explain = (reason) => reasons[reason] ?? "Your chat server gave no answer that can be used.";

async function check(agentId) {
  const found = await wyf.invoke("openclaw_local_preflight", { request: { agentId } });
  if (!found.ok) throw found.detail ?? explain(found.reason);
  plan = { agentId, ...found };
}

async function connect(connectCode, tell) {
  tell({ words: "Connecting. Your chat server may ask you to confirm it." });
  const { agentId, reservation, apiBase } = plan;
  const request = { reservation, agentId, connectCode, apiBase: apiBase ?? "", name: "OpenClaw" };
  const { status, reason, codeSpent, retrySameCode } = await wyf.invoke("openclaw_local_install", { request });
  if (status === "installed") return void (plan = undefined);
  await check(agentId).catch(() => {}); // one check is good for one attempt
  const advice = codeSpent
    ? "The code is used up. Get a new one."
    : retrySameCode
      ? "You can use the same code again."
      : "The code was not used.";
  throw `${reason === "busy" ? "Your chat server is busy. Try again in a minute." : explain(reason)} ${advice}`;
}

const cancel = button("Cancel", async () => void (plan = undefined));

export const show = () =>
  group(
    "Your own OpenClaw",
    plan
      ? [
          row(plan.agentId, { text: "Get a code for it from your chat server.", actions: [cancel] }),
          field("Its code", { secret: true, does: "Connect" }, connect),
        ]
      : field(
          "Connect your OpenClaw",
          { text: "By its name on your chat server.", hint: "@name:server", does: "Check" },
          check,
        ),
  );
