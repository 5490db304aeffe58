import { button, group, row, when } from "../elements.js";

export const asks = { held: () => wyf.invoke("get_held_hotkeys") };

const tryAgain = button("Try again", () => wyf.invoke("retry_hotkeys").then(() => {}));

export const show = ({ held }) =>
  group(
    "Wherever you are",
    row("Your agent at a glance", {
      text: "Alt+Shift+Space shows and hides it, except on a Wayland desktop.",
      actions: [button("Show", () => wyf.invoke("show_glance"))],
    }),
    row("Show your agent something", {
      text:
        "Alt+Shift+C hands it the text that you have selected, or else a part of the screen that you frame. " +
        "Alt+Shift+S hands it the whole screen. Alt+Shift+R films the screen until you press it again. " +
        "None of them works on a Wayland desktop. Keys that your hotkeys.json names take their place.",
    }),
    held.value?.length > 0 &&
      when(held, (keys) =>
        row(keys.join(", "), {
          key: "held",
          text: "Another program holds these keys. They work here once it lets them go.",
          actions: [tryAgain],
        }),
      ),
  );
