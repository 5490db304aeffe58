// The agent's terminal. It attaches whenever the agent runs, and again after a restart of either.

import { PageTerminal } from "./page_terminal.js";

const session = "kestrel-core";
const shortestPause = 250;
const longestPause = 4_000;

// A program that has just started finds the agent's session only after a moment.
const problems = { "core is not running": "Connecting…" };

const sleep = (time) => new Promise((resolve) => setTimeout(resolve, time));

export class AgentTerminal {
  #terminal;
  #isRunning = false; // the agent
  #isUsersOwn = false; // started by its user, outside the program
  #isFollowing = false;
  #onEnd = () => {};
  #listening = wyf.listen("core-terminal-exit", ({ payload }) => payload === session && this.#onEnd());

  constructor(element, showProblem) {
    this.#terminal = new PageTerminal(element, {
      write: (data) => wyf.invoke("core_terminal_write", { data }),
      resize: ({ rows, cols }) => wyf.invoke("core_terminal_resize", { rows, cols }),
      showProblem: (problem) => problem !== "not attached" && showProblem(problem),
      pageKeys: ["Ctrl+,", "f10"], // frame.js takes the first, the window's menu the other
      scrollback: 0, // tmux has it
    });
    addEventListener("wyf-reconnected", () => this.#onEnd()); // the output stopped with the old connection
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
      await this.#attach().catch((problem) => this.#terminal.write(problems[problem] ?? String(problem)));
      if (performance.now() - start > longestPause) pause = shortestPause;
      await sleep(pause);
    }
    this.#isFollowing = false;
  }

  // Comes back when the terminal has ended.
  async #attach() {
    await this.#listening;
    const end = new Promise((resolve) => (this.#onEnd = resolve));
    const options = { ...this.#terminal.begin(), preferExternal: this.#isUsersOwn };
    const sessionId = await wyf.invoke("core_terminal_attach", options);
    await end;
    await wyf.invoke("core_terminal_detach", { sessionId }); // the end may have been that of an older one
  }
}
