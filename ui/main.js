const element = (id) => document.getElementById(id);

// Shows what went wrong in the words of the program, which are written for its user.
function showProblem(problem) {
  element("problem").textContent = String(problem);
  element("problem").hidden = false;
}

async function showProgram() {
  const [version, log] = await Promise.all([wyf.invoke("plugin:app|version"), wyf.invoke("logs_info")]);
  element("version").textContent = version;
  element("log-file").textContent = log ? log.file : "There is no log folder.";
  element("show-log").hidden = !log;
}

element("show-log").addEventListener("click", () => wyf.invoke("open_log_folder").catch(showProblem));

if (window.wyf) {
  wyf.invoke("webview_log", { kind: "boot" }).catch(() => {});
  showProgram().catch(showProblem);
} else {
  showProblem("This page works only in the program's own window.");
}
