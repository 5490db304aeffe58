// Runs in the main window before the page's own scripts. It reports errors to the program's log, so that a page that fails
// to start leaves a trace, and passes on the user's choice about crash reports. It never throws into the page.
(() => {
  if (window !== window.top || window.__WYF_WEBVIEW_DIAG__) return;
  window.__WYF_WEBVIEW_DIAG__ = true;

  // The page's own, redacting reporter has taken over.
  const handedOver = () => window.__WYF_DIAG_APP__ === true;

  const reportWindow = 60_000;
  const reportsPerWindow = 20;
  let windowStart = 0;
  let reports = 0;
  let sending = false;

  function report(kind, message, detail = "") {
    if (sending || !window.wyf) return;
    const now = Date.now();
    if (now - windowStart >= reportWindow) [windowStart, reports] = [now, 0];
    if (reports++ >= reportsPerWindow) return;
    sending = true;
    try {
      const [beginning] = /^.{0,400}/su.exec(message); // whole characters
      wyf.invoke("webview_log", { kind, message: beginning, detail }).catch(() => {});
    } finally {
      sending = false;
    }
  }

  const isError = (value) =>
    typeof value === "object" && value !== null && typeof value.name === "string" && typeof value.message === "string";

  function describe(value, position) {
    if (isError(value)) return `${value.name}: ${value.message}`;
    if (typeof value === "string") return position === 0 ? value : `[string:${value.length}]`;
    if (value === null || typeof value !== "object") return typeof value === "function" ? "[Function]" : String(value);
    return `[${className(value)}]`;
  }
  const className = (value) => Object.prototype.toString.call(value).slice(8, -1);

  // Where an error comes from, without anything that the page's users wrote.
  function frame(error) {
    if (!isError(error) || typeof error.stack !== "string") return "";
    for (const line of error.stack.split("\n").slice(0, 6)) {
      const place = /^\s*at (.*?) ?\((.*):(\d+):(\d+)\)$/.exec(line) || /^(.*?)@(.*):(\d+):(\d+)$/.exec(line);
      if (place) return source(place[1].replace(/[^A-Za-z0-9_$.<>-]/g, ""), place[2], place[3], place[4]);
    }
    return "";
  }
  const source = (name, address, line, column) =>
    `src=${name}@${String(address).split(/[?#]/)[0].split("/").pop()}:${line}:${column}`;

  function quietly(action) {
    try {
      action();
    } catch {
      // A report that fails must not become the page's problem.
    }
  }

  const consoleError = console.error;
  console.error = function (...values) {
    quietly(() => {
      if (!handedOver()) {
        const message = values.slice(0, 3).map(describe).join(" ");
        report("console", message, frame(values[0]) || frame(values[1]));
        return;
      }
      const telling = values.slice(0, 2).find((value) => isError(value) || (typeof value === "object" && value !== null));
      if (telling === undefined) return;
      const shape = isError(telling) ? telling.name.replace(/[^A-Za-z0-9_$.]/g, "") : className(telling);
      report("console", shape, frame(telling));
    });
    return consoleError.apply(this, values);
  };

  addEventListener("error", (event) =>
    quietly(() => {
      if (handedOver() || !(event instanceof ErrorEvent)) return;
      const where = frame(event.error) || source("", event.filename, event.lineno, event.colno);
      report("boot-error", event.error ? describe(event.error, 0) : event.message, where);
    }),
  );
  addEventListener("unhandledrejection", (event) =>
    quietly(() => {
      if (!handedOver()) report("boot-rejection", describe(event.reason, 0), frame(event.reason));
    }),
  );

  // The choice lives in the page's storage. The program is told of each change until it has confirmed it.
  const choiceKey = "wyf.rum.optOut";
  const firstPause = 1_000;
  const longestPause = 60_000;
  let confirmed;
  let underWay;
  let pause = firstPause;

  function passChoiceOn() {
    quietly(() => {
      if (!window.wyf) return;
      const optOut = localStorage.getItem(choiceKey) === "1";
      if (optOut === confirmed || optOut === underWay) return;
      underWay = optOut;
      wyf.invoke("native_crash_opt_out", { optOut }).then(
        () => {
          [confirmed, underWay, pause] = [optOut, undefined, firstPause];
          passChoiceOn();
        },
        () => {
          [confirmed, underWay] = [undefined, undefined];
          setTimeout(passChoiceOn, pause);
          pause = Math.min(pause * 2, longestPause);
        },
      );
    });
  }
  const passChoiceOnSoon = () => setTimeout(passChoiceOn, 0);

  for (const name of ["setItem", "removeItem", "clear"]) {
    const original = Storage.prototype[name];
    Storage.prototype[name] = function (...values) {
      const result = original.apply(this, values);
      quietly(() => this === localStorage && passChoiceOnSoon());
      return result;
    };
  }
  addEventListener("storage", (event) => {
    if (event.key === choiceKey || event.key === null) passChoiceOnSoon();
  });
  passChoiceOnSoon();
})();
