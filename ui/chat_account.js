// The person's account on a chat server. Its token lies only here, and is gone with the page.

// Once somebody is signed in: the server by its name as `home`, the address of its chat as `base`, `user` and `token`.
// After that perhaps how it ended, as `end`.
export const account = {};
export const link = {}; // where the browser was sent as `url`, and whether it `isNeeded`: none has opened

const makersServer = "wayfarer.example"; // which signs people in to the cloud as well

function forget(end) {
  for (const name of Object.keys(account)) delete account[name];
  account.end = end;
}

const signedOut = "You were signed out elsewhere. Sign in again.";

// What the server says, or its own words why not.
export async function askServer(path, body, { base, token } = account) {
  const options = { headers: token ? { Authorization: `Bearer ${token}` } : {}, signal: AbortSignal.timeout(30_000) };
  if (body) Object.assign(options, { method: "POST", body: JSON.stringify(body) });
  const response = await fetch(`${base}/_matrix/client/v3/${path}`, options).catch(() => {
    throw `${new URL(base).host} can't be reached. Look at its name again, and whether this computer is online.`;
  });
  const answer = await response.json().catch(() => ({}));
  if (token && token === account.token && answer.errcode === "M_UNKNOWN_TOKEN") {
    forget(signedOut);
    throw signedOut;
  }
  if (!response.ok) throw answer.error ?? `The chat server refused (${response.status}).`;
  return answer;
}

// How the server signs people in: [{ id, name }].
export async function findWays(server) {
  const address = URL.parse(server.includes("://") ? server : `https://${server}`);
  if (!address) throw "This is no name of a server.";
  const home = address.href.replace(/\/+$/, "");
  const base = await findChat(home);
  const { flows = [] } = await askServer("login", undefined, { base });
  const ways = flows.flatMap(({ identity_providers: providers }) => providers ?? []);
  if (ways.length === 0) throw "This server signs nobody in through the browser.";
  return { home, base, ways };
}

// A server's chat may have an address of its own, which only the server knows.
async function findChat(home) {
  try {
    const document = await (await fetch(`${home}/.well-known/matrix/client`)).json();
    return new URL(document["m.homeserver"].base_url).href.replace(/\/+$/, "");
  } catch {
    return home;
  }
}

const problems = {
  "sign-in timed out — no login token arrived": "The browser has not come back within 15 minutes. Sign in again.",
  "sign-in completed through a browser link": "You are signed in to the cloud now. Sign in to the chat once more.",
};

export async function signIn({ home, base }, { id }, tell) {
  link.isNeeded = false;
  tell({ words: "Your browser is open. Go on there.", cancel: () => wyf.invoke("matrix_sso_cancel") });
  const { host } = new URL(home);
  const serverName = host === makersServer ? host : undefined;
  try {
    const token = await wyf.invoke("matrix_sso_login", { homeserverBaseUrl: base, idpId: id, serverName });
    const login = { type: "m.login.token", token, initial_device_display_name: "Tessel" };
    const { access_token, user_id } = await askServer("login", login, { base });
    Object.assign(account, { home, base, token: access_token, user: user_id, end: undefined });
  } catch (problem) {
    if (problem === "sign-in cancelled") return false;
    throw problems[problem] ?? problem;
  } finally {
    link.isNeeded = false;
  }
}

// Whatever the server says, the account is gone here.
export async function signOut() {
  const problem = await askServer("logout", {}).then(() => undefined, String);
  const isTold = !problem || problem === signedOut;
  forget(isTold ? undefined : "You are signed out here. The server could not be told.");
}
