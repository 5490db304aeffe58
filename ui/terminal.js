// The agent's terminal. It attaches whenever the agent runs, and again after a restart of either.

import { AddressFinder } from "./addresses.js";
import { ClipboardAddon } from "./modules/addon-clipboard.mjs";
import { FitAddon } from "./modules/addon-fit.mjs";
import { Unicode11Addon } from "./modules/addon-unicode11.mjs";
import { WebglAddon } from "./modules/addon-webgl.mjs";
import { Terminal } from "./modules/xterm.mjs";

const session = "kestrel-core";
const shortestPause = 250;
const longestPause = 4_000;
const isDark = matchMedia("(prefers-color-scheme: dark)");

const darkTheme = {
  background: "#191919",
  foreground: "#ebe9e4",
  cursor: "#8cc9b6",
  selectionBackground: "#8cc9b655",
  black: "#2c2b29",
  red: "#f0806e",
  green: "#7fc99a",
  yellow: "#e5c07b",
  blue: "#7fb2f0",
  magenta: "#d39be8",
  cyan: "#6fcfd0",
  white: "#d6d3cc",
  brightBlack: "#8a877f",
  brightRed: "#ff9d8c",
  brightGreen: "#9fe0b4",
  brightYellow: "#f3d795",
  brightBlue: "#a3cafb",
  brightMagenta: "#e6b8f5",
  brightCyan: "#95e4e4",
  brightWhite: "#ffffff",
};
const lightTheme = {
  background: "#ffffff",
  foreground: "#24231f",
  cursor: "#2f6f5e",
  selectionBackground: "#2f6f5e44",
  black: "#24231f",
  red: "#b5392a",
  green: "#2b7a3f",
  yellow: "#8a6100",
  blue: "#2561b0",
  magenta: "#8a3fa0",
  cyan: "#0f737a",
  white: "#e2e0da",
  brightBlack: "#6b6860",
  brightRed: "#c9402f",
  brightGreen: "#2f8746",
  brightYellow: "#996c00",
  brightBlue: "#2f6fc4",
  brightMagenta: "#9a4ab1",
  brightCyan: "#147f86",
  brightWhite: "#f6f5f2",
};

const sleep = (time) => new Promise((resolve) => setTimeout(resolve, time));

export class AgentTerminal {
  #terminal = new Terminal({
    allowProposedApi: true, // for the widths of characters
    drawBoldTextInBrightColors: false,
    fontFamily: "monospace",
    fontSize: 14,
    minimumContrastRatio: 4.5, // the agent may take our page for a dark one
    scrollback: 0, // tmux has it
    theme: isDark.matches ? darkTheme : lightTheme,
  });
  #fit = new FitAddon();
  #isRunning = false; // the agent
  #isUsersOwn = false; // started by its user, outside the program
  #isFollowing = false;
  #onEnd = () => {};
  #listening = wyf.listen("core-terminal-exit", ({ payload }) => payload === session && this.#onEnd());

  constructor(element, showProblem) {
    const terminal = this.#terminal;
    terminal.loadAddon(this.#fit);
    terminal.loadAddon(new Unicode11Addon());
    terminal.unicode.activeVersion = "11"; // as wide as tmux takes them
    terminal.loadAddon(new ClipboardAddon(undefined, { writeText: (_, text) => this.#copy(text), readText: () => "" }));
    const open = (url) => wyf.invoke("plugin:opener|open_url", { url }).catch(showProblem);
    terminal.registerLinkProvider(new AddressFinder(terminal, open));
    terminal.attachCustomKeyEventHandler((event) => this.#isForAgent(event));
    const showUnlessGone = (problem) => problem !== "not attached" && showProblem(problem);
    terminal.onData((data) => wyf.invoke("core_terminal_write", { data }).catch(showUnlessGone));
    terminal.onResize(({ rows, cols }) => wyf.invoke("core_terminal_resize", { rows, cols }).catch(showUnlessGone));
    terminal.open(element);
    this.#takeTyping(element);
    this.#drawFast();

    this.#fit.fit();
    new ResizeObserver(() => element.clientHeight > 0 && this.#fit.fit()).observe(element);
    addEventListener("wyf-reconnected", () => this.#onEnd()); // the output stopped with the old connection
    isDark.addEventListener("change", () => (terminal.options.theme = isDark.matches ? darkTheme : lightTheme));
    // A right click is the agent's, too.
    element.addEventListener("contextmenu", (event) => {
      if (terminal.modes.mouseTrackingMode !== "none" && !event.shiftKey) event.preventDefault();
    });
  }

  focus() {
    this.#terminal.focus();
  }

  // To be called with every status of the agent.
  async follow(status) {
    this.#isRunning = status.core_running;
    this.#isUsersOwn = status.core_kind === "external" && !status.ported;
    if (!this.#isRunning || this.#isFollowing) return;
    this.#isFollowing = true;
    for (let pause = shortestPause; this.#isRunning; pause = Math.min(2 * pause, longestPause)) {
      const start = performance.now();
      await this.#attach().catch((problem) => this.#terminal.write(String(problem)));
      if (performance.now() - start > longestPause) pause = shortestPause;
      await sleep(pause);
    }
    this.#isFollowing = false;
  }

  // Comes back when the terminal has ended.
  async #attach() {
    await this.#listening;
    const terminal = this.#terminal;
    const end = new Promise((resolve) => (this.#onEnd = resolve));
    terminal.write("\x1bc"); // forgets what the last one has set
    const show = (bytes) => new Promise((resolve) => terminal.write(Uint8Array.from(bytes), resolve));
    const { rows, cols } = terminal;
    const onOutput = new wyf.Channel(show);
    const options = { onOutput, rows, cols, preferExternal: this.#isUsersOwn };
    const sessionId = await wyf.invoke("core_terminal_attach", options);
    await end;
    await wyf.invoke("core_terminal_detach", { sessionId }); // the end may have been that of an older one
  }

  // The keyboard and the mouse write into a hidden text field, from which the terminal reads.
  #takeTyping(element) {
    const field = this.#terminal.textarea;
    field.style.whiteSpace = "pre"; // else a selection loses its lines
    // What it still holds would be typed again with the next accent.
    element.addEventListener("keydown", (event) => event.isComposing || (field.value = ""), true);
    // A middle click pastes what is selected, though the event of it tells of the clipboard.
    element.addEventListener("paste", (event) => event.stopPropagation(), true);
    field.addEventListener("beforeinput", (event) => {
      if (event.inputType !== "insertFromPaste") return;
      event.preventDefault();
      this.#terminal.paste(event.data);
    });
  }

  #drawFast() {
    try {
      const graphics = new WebglAddon();
      graphics.onContextLoss(() => graphics.dispose()); // then it draws without
      this.#terminal.loadAddon(graphics);
    } catch {
      // This computer has no WebGL.
    }
  }

  #isForAgent(event) {
    const modifiers = ["Ctrl", "Alt", "Shift", "Meta"].filter((name) => event[`${name.toLowerCase()}Key`]);
    const actions = {
      "Ctrl+f6": () => {}, // main.js takes it
      "Ctrl+,": () => {}, // frame.js does
      "Ctrl+c": this.#terminal.hasSelection() && (() => this.#copySelection()),
      "Ctrl+Shift+c": () => this.#copySelection(),
      "Ctrl+Shift+v": () => this.#paste(),
    };
    const action = actions[[...modifiers, event.key.toLowerCase()].join("+")];
    if (!action) return true;
    event.preventDefault();
    if (event.type === "keydown") action();
    return false;
  }

  // For Ctrl+V, and for a middle click.
  #copy(text) {
    wyf.invoke("plugin:clipboard-manager|write_text", { text });
    this.#terminal.textarea.value = text;
    this.#terminal.textarea.select();
  }

  #copySelection() {
    if (!this.#terminal.hasSelection()) return;
    this.#copy(this.#terminal.getSelection());
    this.#terminal.clearSelection(); // so that the next Ctrl+C reaches the agent
  }

  async #paste() {
    this.#terminal.paste(await wyf.invoke("plugin:clipboard-manager|read_text"));
  }
}
