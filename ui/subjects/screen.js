import { group, onOff, when } from "../elements.js";
import { letSee, readSeeing } from "../seeing.js";

export const asks = { seeing: readSeeing };

const about = "While it does, a small bar says so and lets you stop it.";

async function change(isOn) {
  if (isOn && !(await wyf.invoke("console_status")).core_running)
    throw "Your agent isn't running, so it can't see anything. Start it first.";
  return letSee(isOn);
}

export const show = ({ seeing }) =>
  group(
    "What your agent sees",
    when(seeing, ({ active, error, note }) =>
      onOff("Let the agent see my screen", error ?? note ?? about, active, change),
    ),
  );
