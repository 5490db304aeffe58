import { button, group, row, when } from "../elements.js";

export const asks = {
  runtime: () => wyf.invoke("get_active_runtime"),
  found: () => wyf.invoke("detect_oss_core"),
};

const use = (path) => wyf.invoke("set_active_core_path", { path }).then(() => {});

async function choose() {
  const options = { directory: true, title: "The engine's folder" };
  const path = await wyf.invoke("plugin:dialog|open", { options });
  if (path) await use(path);
}

const showRuntime = ({ core_path: path }) =>
  path
    ? row("Your own", { text: path, actions: [button("Use Tessel's", () => use(null))] })
    : row("Tessel's", {
        text: "It is started and kept running for you.",
        actions: [button("Use one of your own…", choose)],
      });

export const show = ({ runtime, found }) =>
  group(
    "The agent's engine",
    when(runtime, showRuntime),
    found.value &&
      found.value.checkout !== runtime.value?.core_path &&
      row("One that you have started", {
        text: found.value.checkout,
        actions: [button("Use it", () => use(found.value.checkout))],
      }),
  );
