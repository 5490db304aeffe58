import { button, describeSize, group, row, showChange, when } from "../elements.js";

const pause = 5_000;
let isQueued = false; // the agent has been asked, and has not begun yet
let timer;

// Tells how far the agent is as long as somebody looks.
async function follow() {
  const status = await wyf.invoke("claude_import_status");
  isQueued &&= !status;
  clearTimeout(timer);
  if (isQueued || isUnderWay(status)) timer = setTimeout(showChange, pause);
  return status;
}

export const asks = {
  history: () => wyf.invoke("claude_import_scan"),
  reading: follow,
  claude: () => wyf.invoke("claude_install_check", { runtime: "claude" }),
};

const isUnderWay = (status) => status && status.summarized < status.sessions;
const count = (number, one) => `${number.toLocaleString("en")} ${one}${number === 1 ? "" : "s"}`;

async function handOver() {
  await wyf.invoke("claude_import_queue", { consentAt: new Date().toISOString() });
  isQueued = true;
  return "Your agent begins in its terminal when it has time, and asks you there what it may do.";
}

function describeReading(status) {
  if (!status) return {};
  const { summarized, sessions } = status;
  if (isUnderWay(status))
    return { working: { words: `${summarized} of ${count(sessions, "session")} read`, share: summarized / sessions } };
  return { note: `Your agent has read ${count(summarized, "session")}.` };
}

// The sessions are those of now, and those that were there when the agent read last.
function nextStep(sessions, status) {
  if (!status) return "Let it read them";
  if (isUnderWay(status)) return "Go on"; // it may have been interrupted, and reads nothing twice
  return sessions > status.sessions && "Read the new ones";
}

export const show = ({ history, reading, claude }) =>
  !(history.value?.sessions === 0 && claude.value?.installed === false) && // who only has Codex knows nothing of it
    group(
      "History",
      when(
        history,
        ({ sessions, projects, bytes }) => {
          if (!sessions) return [];
          const { working, note } = describeReading(reading.value);
          const amount = `${count(sessions, "session")} in ${count(projects, "project")}, ${describeSize(bytes)}.`;
          const offer = "Your agent can read them, and keeps a summary.";
          const step = nextStep(sessions, reading.value);
          return row("What you have done with Claude Code", {
            text: `${amount} ${note ?? offer}`,
            actions: step ? [button(step, handOver)] : [],
            working,
          });
        },
        "You have not worked with Claude Code outside Tessel on this computer.",
      ),
    );
