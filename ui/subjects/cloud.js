import { findRefusal } from "../cloud_refusal.js";
import { button, group, h, row, showChange, when } from "../elements.js";
import { explain } from "../problems.js";
import { noteRest } from "../room_agents.js";
import { keepPromise } from "../start.js";

export const asks = { account: () => wyf.invoke("cloud_session_status"), refusal: findRefusal };

export const events = { "cloud-login-complete": () => {}, "cloud-logout-complete": noteRest };

// Whoever has closed his browser can begin anew while the earlier sign-in still waits for it.
let newest, problem;

function signIn() {
  const mine = (newest = wyf.invoke("cloud_login_start"));
  problem = undefined;
  const end = (reason) => {
    if (newest !== mine) return;
    newest = undefined;
    problem = reason && explain(reason);
    showChange();
  };
  mine.then(keepPromise).then(() => end(), end);
}

let staying; // the account of whoever could not be signed out, while nobody can tell who is signed in

async function signOut(account) {
  staying = account;
  await wyf.invoke("cloud_logout");
  staying = undefined;
  const [chat, cloud] = await Promise.all([wyf.invoke("agent_mcp_status"), wyf.invoke("station_mcp_status")]);
  if (chat?.core_alive && cloud?.core_loaded)
    return "Your agent can use your cloud account until it restarts.";
}

// Both rows are one, so that what came of signing out stays.
const showAccount = (account = staying, refusal) =>
  account
    ? row(
        "Signed in",
        { key: "account", text: account, actions: [button("Sign out", () => signOut(account))] },
        refusal && h("p", { class: "wide problem" }, refusal),
      )
    : row(
        "Signed out",
        {
          key: "account",
          text: "Your agent works without an account, too. With one it can use the cloud's services.",
          working: newest && { words: "Your browser is open. Sign in there." },
          actions: [button(newest ? "Open it again" : "Sign in", signIn)],
        },
        problem && h("p", { class: "wide problem", role: "alert" }, problem),
      );

export const show = ({ account, refusal }) =>
  group(
    "The cloud",
    when(account, (account) => showAccount(account ?? undefined, refusal.value)),
  );
