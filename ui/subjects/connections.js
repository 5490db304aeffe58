import { button, field, group, row } from "../elements.js";

const title = "Your agent must be let in again";

export const asks = { reenrolment: () => wyf.invoke("reenroll_current_state") };

export const events = { "reenroll-state": () => {} };

export async function notice() {
  if ((await asks.reenrolment())?.status === "pending") return title;
}

const cancel = () => wyf.invoke("connect_code_handoff_cancel");

async function add(name, tell) {
  tell({ words: "Your browser is open. Go on there.", cancel });
  try {
    const { server, warning } = await wyf.invoke("connect_code_handoff", { server: name });
    return warning ? `${server} was added, but ${warning}.` : `Your agent is connected to ${server}.`;
  } catch (problem) {
    if (problem === "cancelled") return false;
    throw problem;
  }
}

const copy = (text) => wyf.invoke("plugin:clipboard-manager|write_text", { text }).then(() => "Copied.");

const showReenrolment = ({ relink_code: code, concierge_mxid: concierge }) =>
  row(title, {
    text: `Its chat server no longer knows this computer. Send the code ${code} to ${concierge} there.`,
    actions: [button("Copy the code", () => copy(code))],
  });

export const show = ({ reenrolment: { value } }) =>
  group(
    "Where your agent can be reached",
    value?.status === "pending" && showReenrolment(value),
    field("Chat server", { text: "You confirm it in your browser.", hint: "chat.example.org", does: "Add" }, add),
  );
