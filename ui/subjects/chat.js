import { button, field, group, h, row } from "../elements.js";
import { closeRoomApp, openRoomApp, RoomApp } from "../room_app.js";

let opened; // the one that is shown

export const asks = { app: async () => opened };

async function open(address) {
  const wanted = await openRoomApp(address);
  if (opened && opened.prefix !== wanted.prefix) await closeRoomApp(opened);
  opened = { address, ...wanted };
}

async function close() {
  await closeRoomApp(opened);
  opened = undefined;
}

const showApp = ({ address, ...app }) =>
  row(address, { key: "app", actions: [button("Close", close)] }, h(RoomApp, { key: app.source, ...app }));

export const show = ({ app }) =>
  group(
    "Room apps",
    field("Open a room app", { text: "Its requests stand beside it.", hint: "https://…/app/…", does: "Open" }, open),
    app.value && showApp(app.value),
  );
