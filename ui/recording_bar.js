// Stands there while the agent records the screen: says so, and for how long. It can be dragged out of the way.

export function showRecordingBar() {
  const begin = Date.now();
  const bar = document.createElement("div");
  bar.id = "recording-bar";
  document.body.replaceChildren(bar);
  const showTime = () => {
    const seconds = Math.floor((Date.now() - begin) / 1000);
    bar.textContent = `Recording ${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
  };
  bar.addEventListener("mousedown", () => wyf.invoke("plugin:window|start_dragging"));
  setInterval(showTime, 1000);
  showTime();
}
