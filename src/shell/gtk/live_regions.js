// Says what changes in the live regions of a window's own page, since WebKit hands none of them on to a screen reader. The
// program runs this for as long as there is one. The page sees that in `hasScreenReader`, and hears "wyf-screen-reader"
// when it changes.
(() => {
  "use strict";
  if (window.hasScreenReader) return; // it came while the page began
  const fetch = window.fetch.bind(window);

  const messages = ":is([role=alert], [role=status], output)"; // said as a whole
  const logs = `:is([role=log], [aria-live]):not(${messages})`; // only what is new there
  const begins = 3_000; // milliseconds that a screen reader takes
  const settled = 250; // a page changes several things at once
  const written = 1_200; // what still grows isn't said
  const forgotten = 5_000; // what is drawn anew isn't said again

  const said = new WeakMap(); // by region
  const isHeard = (region) =>
    region.ariaLive !== "off" && region.checkVisibility() && !region.parentElement.closest(`${messages}, ${logs}`);

  function readMessage(region) {
    const text = region.innerText.trim();
    if (text === said.get(region)) return [];
    said.set(region, text);
    return text ? [text] : [];
  }

  // The frames and signs that a terminal's program draws are no words.
  const linesOf = (element) =>
    element.innerText.split("\n").map((line) => line.replace(/[\u2500-\u25ff\u2722-\u274b]+/g, "").trim());

  // What stands there at first is old. Then a line is said once it is finished, and its sentence with it.
  function readLog(region) {
    const now = performance.now();
    const isOld = !said.has(region);
    const known = said.get(region) ?? new Map();
    const lines = new Map();
    const counts = new Map();
    // In a menu, the chosen line has a mark. One that has only lost it is no news, and will be when it is chosen again.
    const chosen = new Map();
    const shown = linesOf(region);
    for (const [name, { words }] of known)
      if (/^[❯›]/.test(words) && !shown.includes(words)) chosen.set(words.slice(1).trim(), name);
    const silent = [...region.querySelectorAll("[aria-live=off]")].flatMap(linesOf);
    for (const words of shown) {
      const count = (counts.get(words) ?? 0) + 1; // there may be several of it
      counts.set(words, count);
      const name = `${count} ${words}`;
      const wasChosen = known.delete(chosen.get(words));
      const isSaid = isOld || wasChosen || silent.includes(words) || !/[\p{L}\p{N}\p{Extended_Pictographic}]/u.test(words);
      lines.set(name, { since: now, isSaid, ...known.get(name), words, seen: now });
    }
    const news = [];
    let goesOn = false;
    for (const line of [...lines.values()].reverse()) {
      goesOn = !line.isSaid && (now - line.since < written || (goesOn && !/[.!?:]\W*$/.test(line.words)));
      if (goesOn) look();
      if (goesOn || line.isSaid) continue;
      line.isSaid = true;
      news.unshift(line.words);
    }
    for (const [name, line] of known) if (!lines.has(name) && now - line.seen < forgotten) lines.set(name, line);
    said.set(region, lines);
    return news;
  }

  const read = (regions, words) => [...document.querySelectorAll(regions)].filter(isHeard).flatMap(words);
  const readNews = () => [...read(messages, readMessage), ...read(logs, readLog)].join("\n");

  let timer;
  function look() {
    timer ??= setTimeout(() => {
      timer = undefined;
      const news = readNews();
      if (news) fetch("ipc://localhost/page/say", { method: "POST", body: news }).catch(() => {});
    }, settled);
  }

  const changes = new MutationObserver(() => {
    // The same problem may come once more.
    for (const region of document.querySelectorAll(messages)) if (!region.textContent) said.delete(region);
    look();
  });
  changes.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });

  function tell(runs) {
    window.hasScreenReader = runs;
    dispatchEvent(new Event("wyf-screen-reader"));
  }
  function end() {
    changes.disconnect();
    clearTimeout(timer);
    tell(false);
  }
  addEventListener("wyf-screen-reader-gone", end, { once: true });
  tell(true);
  readNews(); // of what stands there already, the person knows or finds it

  // A screen reader that has just begun doesn't know where the keyboard is, and would take what is typed for its own.
  const tellFocus = () => {
    const control = document.activeElement;
    const { display } = control.style;
    // Orca says nothing of a text field that it knows. One that was away for a moment is new to it.
    if (control.matches("input, textarea")) control.style.display = "none";
    control.getBoundingClientRect();
    control.style.display = display;
    control.blur();
    control.focus();
  };
  if (document.readyState === "complete") setTimeout(tellFocus, begins);
})();
