import { button, group, h, row, when } from "../elements.js";
import { explain } from "../problems.js";
import { keepPromise } from "../start.js";

export const asks = { account: () => wyf.invoke("cloud_session_status") };

export const events = { "cloud-login-complete": () => {}, "cloud-logout-complete": () => {} };

// Whoever has closed his browser can begin anew while the earlier sign-in still waits for it.
let newest, problem;

function signIn() {
  const mine = (newest = wyf.invoke("cloud_login_start"));
  problem = undefined;
  const end = (reason) => {
    if (newest !== mine) return;
    newest = undefined;
    problem = reason && explain(reason);
    document.dispatchEvent(new CustomEvent("acted", { detail: {} }));
  };
  mine.then(keepPromise).then(() => end(), end);
}

let staying; // the account of whoever could not be signed out, while nobody can tell who is signed in

async function signOut(account) {
  staying = account;
  await wyf.invoke("cloud_logout");
  staying = undefined;
}

const showAccount = (account = staying) =>
  account
    ? row("Signed in", { text: account, actions: [button("Sign out", () => signOut(account))] })
    : row(
        "Signed out",
        {
          text: "Your agent works without an account, too. With one it can use the cloud's services.",
          working: newest && { words: "Your browser is open. Sign in there." },
          actions: [button(newest ? "Open it again" : "Sign in", signIn)],
        },
        problem && h("p", { class: "wide problem", role: "alert" }, problem),
      );

export const show = ({ account }) => group("The cloud", when(account, (account) => showAccount(account ?? undefined)));
