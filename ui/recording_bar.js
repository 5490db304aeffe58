// Stands there while the agent sees the screen: says so, and for how long. It can be dragged out of the way.

import { beginKey } from "./seeing.js";

export function showRecordingBar() {
  const begin = Number(localStorage[beginKey] ?? Date.now());
  const [bar, words, time, stop] = ["div", "span", "span", "button"].map((tag) => document.createElement(tag));
  bar.id = "recording-bar";
  words.role = "status";
  words.textContent = "Agent sees this";
  bar.append(words, time, stop);
  document.body.replaceChildren(bar);
  const showTime = () => {
    const seconds = Math.floor((Date.now() - begin) / 1000);
    time.textContent = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
  };
  stop.textContent = "Stop";
  stop.addEventListener("click", () => wyf.emit("recording-bar-stop")); // the main window's page does it
  bar.addEventListener("mousedown", ({ target }) => target !== stop && wyf.invoke("plugin:window|start_dragging"));
  setInterval(showTime, 1000);
  showTime();
  // The window stays as it is where the desktop's text is larger.
  const fit = () => (document.documentElement.style.zoom = innerWidth / 260);
  addEventListener("resize", fit);
  fit();
}
