import { account, findWays, link, signIn, signOut } from "../chat_account.js";
import { button, field, group, h, note, onOff, row, showChange, when } from "../elements.js";
import { addRoom, areResting, readRooms, setAgent, wakeAgents } from "../room_agents.js";
import { closeRoomApp, openRoomApp, RoomApp } from "../room_app.js";
import { keepPromise } from "../start.js";

let choice; // of ways to sign in, where the server has several
let app; // the one that is shown

export const asks = { rooms: readRooms };

export const events = {
  "cloud-login-complete": () => account.user && wakeAgents().then(showChange, showChange),
  "cloud-logout-complete": () => {},
  "matrix-sso://login-url": ({ url }) => Object.assign(link, { url }),
  "matrix-sso://open-failed": () => Object.assign(link, { isNeeded: true }),
};

async function enter(server, way, tell) {
  if ((await signIn(server, way, tell)) === false) return false;
  choice = undefined;
  await keepPromise();
  await wakeAgents().catch(() => {
    throw "You are signed in, but the agents in your rooms still rest. Sign out and in again to wake them.";
  });
}

async function begin(name, tell) {
  const server = await findWays(name);
  if (server.ways.length === 1) return enter(server, server.ways[0], tell);
  choice = server;
}

const copyLink = () => wyf.invoke("plugin:clipboard-manager|write_text", { text: link.url }).then(() => "Copied.");

const showSignIn = () => [
  account.end && note(account.end),
  field("Chat server", { text: "You sign in with your browser.", hint: "chat.example.org", does: "Sign in" }, begin),
  link.isNeeded &&
    row("No browser has opened", {
      text: "Open the link in one yourself. It must run on this computer.",
      actions: [button("Copy the link", copyLink)],
    }),
  choice?.ways.map((way) =>
    row(way.name, { key: way.id, actions: [button("Sign in", (tell) => enter(choice, way, tell))] }),
  ),
];

const showAccount = () =>
  row(account.user, {
    text: "Signed in until Tessel quits.",
    actions: [button("Sign out", signOut)],
  });

// Where there are any, as far as is known here.
const showRest = (rooms) =>
  areResting() &&
  rooms.some(({ hasAgent }) => hasAgent) &&
  (account.user
    ? row("The agents in your rooms rest", { actions: [button("Wake them", wakeAgents)] })
    : note("The agents in your rooms rest. Sign in to wake them."));

async function openApp(address) {
  const wanted = await openRoomApp(address);
  if (app && app.prefix !== wanted.prefix) await closeRoomApp(app);
  app = { address, ...wanted };
}

async function closeApp() {
  await closeRoomApp(app);
  app = undefined;
}

const showApp = ({ address, ...properties }) =>
  row(
    address,
    { key: "app", actions: [button("Close", closeApp)] },
    h(RoomApp, { key: properties.source, ...properties }),
  );

export const show = ({ rooms }) => [
  group("Your chat account", showRest(rooms.value ?? []), account.user ? showAccount() : showSignIn()),
  account.user &&
    group(
      "Rooms with an agent of their own",
      when(rooms, (list) => list.map((room) => onOff(room.name, undefined, room.hasAgent, (on) => setAgent(room, on)))),
      field("Show a room", { text: "By its address or id.", hint: "#room:example.org", does: "Show" }, addRoom),
    ),
  group(
    "Room apps",
    field(
      "Open a room app",
      { text: "What it asks its server for stands beside it.", hint: "https://…/app/…", does: "Open" },
      openApp,
    ),
    app && showApp(app),
  ),
];
