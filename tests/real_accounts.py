#!/usr/bin/env python3
"""Changes between accounts of the real coding CLIs, whose makers are played here.

    real_accounts.py PROGRAM STORE

PROGRAM is a quill-headless, STORE a folder "cli" in which quill has installed Claude Code and Codex. Each token of Claude
Code is good for one renewal, so that whoever comes back with an old one is signed out.
"""
import http.server
import json
import os
import pathlib
import secrets
import shutil
import signal
import ssl
import subprocess
import sys
import tempfile
import threading
import time
import urllib.parse
import urllib.request

program_path, store = (pathlib.Path(path).resolve() for path in sys.argv[1:])
home = pathlib.Path(tempfile.mkdtemp(prefix="quill-accounts."))
data = home / ".local/share/tessel.wyf.app"
live = data / "workspace/.claude-kestrel"
claude, codex = (data / "cli" / kind / "bin" / kind for kind in ("claude", "codex"))


class Maker(http.server.BaseHTTPRequestHandler):
    """Every server that Claude Code asks, behind a proxy."""
    protocol_version = "HTTP/1.1"
    people, renewals, asked = {}, {}, []  # by their tokens; who has asked the model
    lock, is_silent = threading.Lock(), False

    def do_CONNECT(self):
        self.send_response(200)
        self.end_headers()
        try:
            Maker(certificate.wrap_socket(self.connection, server_side=True), self.client_address, self.server)
        except OSError:
            pass  # it has gone
        self.close_connection = True

    def answer(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        path = self.path.partition("?")[0]
        if path == "/api/oauth/profile" and Maker.is_silent:
            time.sleep(15)
        with Maker.lock:
            status, answer = self.find_answer(path, body)
        answer = (answer if isinstance(answer, str) else json.dumps(answer)).encode()
        self.send_response(status)
        self.send_header("Content-Type", "text/event-stream" if path == "/v1/messages" and status == 200 else "application/json")
        self.send_header("Content-Length", str(len(answer)))
        self.end_headers()
        try:
            self.wfile.write(answer)
        except OSError:
            pass  # nobody waits for it any longer

    do_GET = do_POST = do_PUT = answer

    def find_answer(self, path, body):
        person = Maker.people.get(self.headers.get("Authorization", "").removeprefix("Bearer "))
        if path == "/v1/oauth/token":
            request = json.loads(body)
            person = request.get("code") or Maker.renewals.pop(request.get("refresh_token"), None)
            if not person:
                return 400, {"error": "invalid_grant"}
            access, refresh = secrets.token_hex(8), secrets.token_hex(8)
            Maker.people[access] = Maker.renewals[refresh] = person
            return 200, {"access_token": access, "refresh_token": refresh, "expires_in": 28800, "token_type": "Bearer",
                         "scope": "user:inference user:profile"} | self.account(person, "email_address")
        if not person:
            return 401, {"type": "error", "error": {"type": "authentication_error", "message": "no"}}
        if path == "/api/oauth/profile":
            return 200, self.account(person, "email")
        if path != "/v1/messages":
            return 404, {}
        Maker.asked.append(person)
        message = {"id": "m", "type": "message", "role": "assistant", "model": "haiku", "content": [],
                   "usage": {"input_tokens": 1, "output_tokens": 1}}
        events = [{"type": "message_start", "message": message},
                  {"type": "content_block_start", "index": 0, "content_block": {"type": "text", "text": ""}},
                  {"type": "content_block_delta", "index": 0, "delta": {"type": "text_delta", "text": "OK."}},
                  {"type": "content_block_stop", "index": 0},
                  {"type": "message_delta", "delta": {"stop_reason": "end_turn"}, "usage": {"output_tokens": 1}},
                  {"type": "message_stop"}]
        return 200, "".join(f"event: {event['type']}\ndata: {json.dumps(event)}\n\n" for event in events)

    @staticmethod
    def account(person, email):
        return {"account": {"uuid": person, email: f"{person}@example.org"}, "organization": {"uuid": f"{person}'s"}}

    def log_message(self, *_):
        pass


class Keyring:
    """A desktop's, on a bus of its own. Nobody answers its questions."""

    def __init__(self):
        (home / "bus.conf").write_text(f"<busconfig><type>session</type><listen>unix:dir={home}</listen><policy "
                                       "context='default'><allow eavesdrop='true'/><allow send_destination='*'/><allow own='*'/></policy></busconfig>")
        self.bus = subprocess.Popen(["dbus-daemon", f"--config-file={home}/bus.conf", "--print-address", "--nofork"],
                                    stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        self.environment = {"PATH": os.environ["PATH"], "HOME": str(home), "XDG_RUNTIME_DIR": str(home),
                            "DBUS_SESSION_BUS_ADDRESS": self.bus.stdout.readline().strip()}
        self.daemon = None
        self.start("--unlock")

    def start(self, *options):
        self.end()
        self.daemon = subprocess.Popen(["gnome-keyring-daemon", "--foreground", "--components=secrets", *options],
                                       env=self.environment, stdin=subprocess.PIPE, stdout=subprocess.DEVNULL,
                                       stderr=subprocess.DEVNULL)
        self.daemon.stdin.write(b"password")
        self.daemon.stdin.close()
        until(self.answers)

    def answers(self):
        name = ["dbus-send", "--session", "--print-reply", "--dest=org.freedesktop.DBus", "/",
                "org.freedesktop.DBus.GetNameOwner", "string:org.freedesktop.secrets"]
        return subprocess.run(name, env=self.environment, capture_output=True).returncode == 0

    def end(self):
        if self.daemon:
            self.daemon.kill()
            self.daemon.wait()
            until(lambda: not self.answers())  # the bus learns of it a moment later


class Program:
    def __init__(self):
        log = home / ".local/state/Tessel/Logs/host.log"
        starts = lambda: log.read_text().count("engine outcome") if log.exists() else 0
        before = starts()
        self.process = subprocess.Popen([program_path, "--settings", home / "settings.json"], env=environment, text=True,
                                        bufsize=1, stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.lines, self.calls = [], 0
        threading.Thread(target=lambda: self.lines.extend(iter(self.read, None)), daemon=True).start()
        until(lambda: self.find("ready"))
        until(lambda: starts() > before)

    def read(self):
        line = self.process.stdout.readline()
        return json.loads(line) if line else None

    def find(self, name, value=None):
        return next((line for line in self.lines if name in line and value in (None, line[name])), None)

    def call(self, command, **arguments):
        self.calls += 1
        self.process.stdin.write(json.dumps({"id": self.calls, "invoke": command, "args": arguments}) + "\n")
        answer = until(lambda: self.find("id", self.calls))
        return answer.get("result", answer.get("error"))

    def begin_sign_in(self):
        """Up to the browser. Gives the address to which it comes back."""
        self.lines.clear()
        assert self.call("core_login_start", onOutput="channel:1", rows=24, cols=80, coreRuntime="claude") is None
        page = urllib.parse.urlsplit(until(lambda: self.find("desktop", "open_url"))["url"])
        query = dict(urllib.parse.parse_qsl(page.query))
        return f"{query['redirect_uri']}?state={query['state']}&code="

    def sign_in(self, person, meanwhile=lambda: None):
        back = self.begin_sign_in()
        meanwhile()
        come_back(back + person)
        return until(lambda: self.find("event", "core-login-result"))["payload"]

    def accounts(self):
        return {account["label"].partition("@")[0]: account["id"] for account in self.call("agent_account_saved", **core)}

    def use(self, person):
        return self.call("agent_account_use", id=self.accounts()[person], evenIfLimited=False, **core)

    def kill(self):
        self.process.send_signal(signal.SIGKILL)
        self.process.wait()

    def quit(self):
        self.process.stdin.close()
        self.process.wait()


def until(condition, pause=0.05):
    end = time.monotonic() + 60
    while time.monotonic() < end:
        if found := condition():
            return found
        time.sleep(pause)
    raise AssertionError("it has not happened within a minute")


def come_back(address):
    try:
        urllib.request.build_opener(urllib.request.ProxyHandler({})).open(address, timeout=10).read()
    except OSError:
        pass  # the page behind it is not here


def edit_sign_in(change):
    file = live / ".credentials.json"
    sign_in = json.loads(file.read_text())
    change(sign_in)
    file.write_text(json.dumps(sign_in))


def ask():
    """Who is it that the CLI works as?"""
    Maker.asked.clear()
    subprocess.run([claude, "-p", "Reply with OK.", "--model", "haiku", "--max-turns", "1"], cwd=home,
                   env=environment | {"CLAUDE_CONFIG_DIR": live}, stdin=subprocess.DEVNULL, capture_output=True, timeout=60)
    return Maker.asked[-1] if Maker.asked else None


def renew():
    """Ann's tokens, and her sign-in to an MCP server."""
    def spend(sign_in):
        sign_in["claudeAiOauth"]["expiresAt"] = 1000
        sign_in["mcpOAuth"] = {"server|1": {"serverName": "server", "accessToken": secrets.token_hex(8)}}
        renew.newest = sign_in["mcpOAuth"]
    edit_sign_in(spend)
    check("her tokens are renewed", ask(), "ann")


def check(what, found, wanted):
    print("ok      " if found == wanted else "FAILED  ", what, "" if found == wanted else f"({found!r}, not {wanted!r})", flush=True)
    check.failures += found != wanted


def check_both(program):
    for person in ("bob", "ann"):
        answer = program.use(person)
        check(f"{person} can be chosen ({answer})", ask(), person)
    check("the MCP sign-in is the newest", json.loads((live / ".credentials.json").read_text()).get("mcpOAuth"), renew.newest)


check.failures = 0
core = {"agentId": "@core:localhost", "runtime": "kestrel"}
subprocess.run("""openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=maker -keyout key.pem \
    -out maker.pem -addext subjectAltName=DNS:*.anthropic.com,DNS:*.claude.com,DNS:claude.ai""", shell=True, cwd=home, check=True,
               capture_output=True)
certificate = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
certificate.load_cert_chain(home / "maker.pem", home / "key.pem")
maker = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Maker)
threading.Thread(target=maker.serve_forever, daemon=True).start()
address = f"http://127.0.0.1:{maker.server_port}"
keyring = Keyring()
environment = keyring.environment | {"TMPDIR": str(home), "HTTPS_PROXY": address, "NO_PROXY": "127.0.0.1,localhost",
                                     "NODE_EXTRA_CA_CERTS": str(home / "maker.pem")}
(home / "settings.json").write_text(json.dumps({
    "usage_hosts": {"claude": address}, "update_endpoints": [], "engine_api_port": 0, "dashboard_port": 0,
    "shared_tmux_socket": str(home / "shared.sock")}))
shutil.copytree(store, data / "cli", symlinks=True)

try:
    program = Program()
    check("Ann signs in", program.sign_in("ann"), {"runtime": "claude", "outcome": "completed", "account": "ann@example.org"})
    until(lambda: "ann" in program.accounts())

    print("Bob signs in while the keyring is locked")
    keyring.start()
    result = program.sign_in("bob", renew)
    check(f"he reads why not ({result.get('reason')})", result["outcome"], "failed")
    check("Ann goes on", ask(), "ann")
    keyring.start("--unlock")
    program.quit()
    program = Program()
    until(lambda: "bob" in program.accounts())
    check_both(program)

    print("Bob signs in while the profile address is silent")
    Maker.is_silent = True
    check("Bob signs in", program.sign_in("bob", renew)["outcome"], "completed")
    check("and works", ask(), "bob")
    Maker.is_silent = False
    check_both(program)

    new = live.with_name(live.name + ".sign-in")
    for moment, has_come in {"signed in": (new / ".credentials.json").exists,
                             "begun to take Ann's place": live.with_name(live.name + ".lock").exists,
                             "taken Ann's place": lambda: (live / ".credentials.json").read_bytes() != anns}.items():
        print(f"the program is killed when Bob has {moment}")
        back = program.begin_sign_in()
        renew()
        anns = (live / ".credentials.json").read_bytes()
        threading.Thread(target=come_back, args=[back + "bob"]).start()
        until(has_come, 0.0001)
        program.kill()
        program = Program()
        until(lambda: not new.exists())
        check_both(program)

    print("an agent's Codex works with a key")
    agent, keys = {"agentId": "@a:b", "runtime": "codex"}, [f"sk-test-{secrets.token_hex(12)}" for _ in range(2)]
    for key in keys:
        check("it is set", program.call("agent_api_key_set", key=key, **agent), None)
    program.call("agent_account_saved", **agent)
    check("it is forgotten", program.call("agent_api_key_forget", **agent), None)
    program.quit()
    found = [str(path) for path in home.rglob("*") if path.is_file() and not path.is_relative_to(data / "cli")
             and any(key.encode() in path.read_bytes() for key in keys)]
    check("and stands in no file", found, [])
finally:
    program.process.kill()
    subprocess.run(["bash", data / "engine/kestrel-ctl.sh", "stop"], env=environment, capture_output=True)
    keyring.end()
    keyring.bus.kill()
    shutil.rmtree(home, ignore_errors=True)
sys.exit(check.failures > 0)
