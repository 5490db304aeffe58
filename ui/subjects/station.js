import { button, group, h, note, row, showChange, when } from "../elements.js";
import { PageTerminal, wayOut, whenShown } from "../page_terminal.js";

export const asks = { key: () => wyf.invoke("cloud_ssh_public_key") };

export const events = { "cloud-terminal-exit": () => (isConnected = false) };

const copy = (text) => wyf.invoke("plugin:clipboard-manager|write_text", { text }).then(() => "Copied.");

// What the person says of his station, by the names of the program.
const inputs = {
  baseUrl: ["Address of its cloud", { type: "url", pattern: "https?://.+", placeholder: "https://cloud.example.org" }],
  slug: ["Name", { pattern: "[a-z0-9\\-]+", title: "Small letters, digits and hyphens" }],
  token: ["Token", { type: "password" }],
  hostPublicKey: ["Its own key", { placeholder: "ssh-ed25519 …" }],
};
let said = {};
let isOpen = false;
let isConnected = false;
let problem; // why the terminal could not open
let terminal;

function open(event) {
  event.preventDefault();
  said = Object.fromEntries(new FormData(event.currentTarget));
  isOpen = true;
  problem = undefined;
  showChange();
}

async function connect() {
  await wyf.invoke("cloud_terminal_detach"); // what an earlier page may have left
  isConnected = true;
  terminal.focus();
  try {
    await wyf.invoke("cloud_terminal_attach", { ...terminal.begin(), ...said });
  } catch (reason) {
    problem = String(reason);
    isOpen = isConnected = false;
  }
  showChange();
}

async function close() {
  isOpen = false;
  await wyf.invoke("cloud_terminal_detach");
}

function openTerminal(element) {
  if (!element) return terminal?.close();
  whenShown(element, () => {
    terminal = new PageTerminal(element, {
      write: (data) => wyf.invoke("cloud_terminal_write", { data }),
      resize: ({ rows, cols }) => wyf.invoke("cloud_terminal_resize", { rows, cols }),
      showProblem: () => {}, // it has ended, and says so
      pageKeys: [],
      scrollback: 0, // tmux has it
    });
    connect();
  });
}

// The output stopped with the old connection to the program.
addEventListener("wyf-reconnected", () => (isConnected = false));

const needed = { required: true, "aria-invalid": "false" }; // nothing is wrong before anything is typed
const showInput = ([name, [words, about]]) =>
  h("label", {}, words, h("input", { name, "aria-label": words, ...needed, defaultValue: said[name], ...about }));

const showForm = () =>
  row(
    "Open its terminal",
    {},
    h("form", { class: "lines", onSubmit: open }, Object.entries(inputs).map(showInput), h("button", {}, "Open")),
    problem && h("p", { class: "wide problem", role: "alert" }, problem),
  );

const showTerminal = () =>
  row(
    said.slug,
    {
      text: isConnected ? wayOut : "The connection has ended.",
      actions: [...(isConnected ? [] : [button("Connect again", connect, { main: true })]), button("Close", close)],
    },
    h("div", { class: "wide screen large", ref: openTerminal }),
  );

export const show = ({ key }) =>
  group(
    "Your station in the cloud",
    when(key, (text) =>
      row("This computer's key", {
        text: "Add it to the station, or you are not let in.",
        actions: [button("Copy", () => copy(text))],
      }),
    ),
    isOpen ? showTerminal() : showForm(),
    note("A station keeps the account with which it was first opened, also after you sign out on this computer."),
  );
