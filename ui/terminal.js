// The agent's terminal. It attaches whenever the agent runs, and again after a restart of either.

import { ClipboardAddon } from "./modules/addon-clipboard.mjs";
import { FitAddon } from "./modules/addon-fit.mjs";
import { UnicodeGraphemesAddon } from "./modules/addon-unicode-graphemes.mjs";
import { WebLinksAddon } from "./modules/addon-web-links.mjs";
import { WebglAddon } from "./modules/addon-webgl.mjs";
import { Terminal } from "./modules/xterm.mjs";

const session = "kestrel-core";
const shortestPause = 250;
const longestPause = 10_000;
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
const copy = (text) => wyf.invoke("plugin:clipboard-manager|write_text", { text });

export class AgentTerminal {
  #terminal = new Terminal({
    allowProposedApi: true, // for the widths of characters
    drawBoldTextInBrightColors: false,
    fontFamily: "monospace",
    fontSize: 14,
    minimumContrastRatio: 4.5, // the agent may take our page for a dark one
    rescaleOverlappingGlyphs: true,
    scrollback: 0, // tmux has it
    theme: isDark.matches ? darkTheme : lightTheme,
  });
  #fit = new FitAddon();
  #isRunning = false; // the agent
  #isFollowing = false;
  #onEnd = () => {};

  constructor(element) {
    const terminal = this.#terminal;
    terminal.loadAddon(this.#fit);
    terminal.loadAddon(new UnicodeGraphemesAddon());
    terminal.loadAddon(new ClipboardAddon(undefined, { writeText: (_, text) => void copy(text), readText: () => "" }));
    terminal.loadAddon(
      new WebLinksAddon((event, url) => event.ctrlKey && wyf.invoke("plugin:opener|open_url", { url }), {
        hover: () => (element.title = "Ctrl+click opens this address"),
        leave: () => element.removeAttribute("title"),
      }),
    );
    terminal.attachCustomKeyEventHandler((event) => this.#isForAgent(event));
    terminal.onData((data) => wyf.invoke("core_terminal_write", { data }).catch(() => {}));
    terminal.onResize(({ rows, cols }) => wyf.invoke("core_terminal_resize", { rows, cols }).catch(() => {}));
    terminal.open(element);
    this.#drawFast();

    new ResizeObserver(() => element.clientHeight > 0 && this.#fit.fit()).observe(element);
    isDark.addEventListener("change", () => (terminal.options.theme = isDark.matches ? darkTheme : lightTheme));
    // A right click is the agent's, too.
    element.addEventListener("contextmenu", (event) => {
      if (terminal.modes.mouseTrackingMode !== "none" && !event.shiftKey) event.preventDefault();
    });
    wyf.listen("core-terminal-exit", ({ payload }) => payload === session && this.#onEnd());
  }

  focus() {
    this.#terminal.focus();
  }

  // To be told again and again whether the agent runs.
  async follow(isRunning) {
    this.#isRunning = isRunning;
    if (!isRunning || this.#isFollowing) return;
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
    const terminal = this.#terminal;
    const end = new Promise((resolve) => (this.#onEnd = resolve));
    terminal.write("\x1bc"); // forgets what the last one has set
    const show = (bytes) => new Promise((resolve) => terminal.write(Uint8Array.from(bytes), resolve));
    const { rows, cols } = terminal;
    const onOutput = new wyf.Channel(show);
    const sessionId = await wyf.invoke("core_terminal_attach", { onOutput, rows, cols });
    await end;
    await wyf.invoke("core_terminal_detach", { sessionId }); // the end may have been that of an older one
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
    const isOurs = event.ctrlKey && !event.altKey && !event.metaKey;
    const key = event.key.toLowerCase();
    if (!isOurs) return true;
    if (key === "f6") return false; // main.js takes it
    const copies = key === "c" && (event.shiftKey || this.#terminal.hasSelection());
    const pastes = key === "v" && event.shiftKey;
    if (!copies && !pastes) return true;
    event.preventDefault();
    if (event.type === "keydown" && copies) this.#copySelection();
    if (event.type === "keydown" && pastes) this.#paste();
    return false;
  }

  #copySelection() {
    if (!this.#terminal.hasSelection()) return;
    copy(this.#terminal.getSelection());
    this.#terminal.clearSelection(); // so that the next Ctrl+C reaches the agent
  }

  async #paste() {
    this.#terminal.paste(await wyf.invoke("plugin:clipboard-manager|read_text"));
  }
}
