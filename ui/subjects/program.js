import { button, group, row, when } from "../elements.js";

export const asks = {
  version: () => wyf.invoke("plugin:app|version"),
  log: () => wyf.invoke("logs_info"),
};

const showLog = ({ file }) =>
  row("Log", { text: file, actions: [button("Show in folder", () => wyf.invoke("open_log_folder"))] });

export const show = ({ version, log }) =>
  group(
    "Tessel",
    when(version, (version) => row(`Version ${version}`, { key: "version" })),
    when(log, showLog),
  );
