import { button, group, h, row, when } from "../elements.js";
import { closeSignIn, finishSignIn, openTerminal, signIn, signingIn } from "../sign_in.js";

const names = { claude: "Claude Code", codex: "Codex" };

export const asks = { agent: () => wyf.invoke("console_status") };

export const events = { "core-login-result": finishSignIn, "core-recovered": () => {} };

const showSignIn = (runtime) =>
  row(
    `Signing in to ${names[runtime]}`,
    {
      text: "Go on in your browser. If it has not opened, click the address.",
      actions: [button("Close", closeSignIn)],
    },
    h("div", { class: "wide screen", ref: openTerminal }),
  );

function showAccount({ core_runtime: runtime, claude_authed: isSignedIn, claude_account: account }) {
  const words = { true: account ?? "Signed in", false: "Signed out" };
  const label = isSignedIn ? "Use another account" : "Sign in";
  return row(
    names[runtime],
    {
      text: words[isSignedIn],
      actions: [button(label, () => void signIn(runtime), { main: isSignedIn === false })],
    },
    signingIn.problem && h("p", { class: "wide problem", role: "alert" }, signingIn.problem),
  );
}

export const show = ({ agent }) =>
  group("Your agent's account", signingIn.runtime ? showSignIn(signingIn.runtime) : when(agent, showAccount));
