import { field, group } from "../elements.js";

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

export const show = () =>
  group(
    "Where your agent can be reached",
    field("Chat server", { text: "You confirm it in your browser.", hint: "chat.example.org", does: "Add" }, add),
  );
