"""The gateway: keeps an eye on the relay that connects the agent with its chat server, and serves the local API.

It tells what it sees in WORKSPACE/state/gateway-status.json, and again when it gets SIGUSR1, which shows that it is
alive. It carries no messages. Where no relay is set up there is nothing to wait for, which counts as connected. Relay
and token are read when it starts.

The API listens on 127.0.0.1, port 7843 or KESTREL_API_PORT (0: a free one; the status names it), and wants the token in
WORKSPACE/state/agent-api.token. It lists the connections and adds one by its code, "https://SERVER/…|SECRET", which
then runs as long as the gateway does. Beside it stands the page of dashboard.py.
"""

import hmac
import http.client
import json
import os
import re
import secrets
import signal
import socket
import sys
import threading
import time
import urllib.error
import urllib.request
from contextlib import suppress
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path
from urllib.parse import urlsplit

sys.path.insert(0, str(Path(__file__).absolute().parents[1]))
from src import dashboard  # noqa: E402
from src.kestrel_config import data_dir, read_json, resolve_workspace  # noqa: E402
from src.service import become_the_only_one, tell, write_private  # noqa: E402

STATE = resolve_workspace() / "state"
CONNECTIONS = STATE / "connections.json"
CHECK_SECONDS = 30


def read_relay():
    """URL and token of the primary lane; none when it is not set up."""
    path = Path(os.environ.get("WYF_DEVICE_ENV") or data_dir() / "channels/wayfarer/.env")
    try:
        text = path.read_text()
    except FileNotFoundError:
        return None
    values = dict(re.findall(r"^(?:export )?(\w+)='?([^'\n]*)'?$", text, re.MULTILINE))
    url, _, token = (values.get("REMOTE_TASK_TOKEN") or values.get("WYF_REMOTE_TOKEN", "")).rpartition("|")
    url = values.get("REMOTE_TASK_URL") or values.get("WYF_REMOTE_URL") or url
    return (url.rstrip("/"), token) if url and token else None


class NoRedirects(urllib.request.HTTPRedirectHandler):
    """The token is for the relay alone."""

    def redirect_request(self, *_):
        return None


def check(relay):
    """What is wrong with the connection; none when all is well."""
    if not relay:
        return None
    url, token = relay
    headers = {"Authorization": "Bearer " + token}
    try:
        request = urllib.request.Request(url + "/v1/tasks?wait=0", method="HEAD", headers=headers)
        urllib.request.build_opener(NoRedirects).open(request, timeout=10).close()
        return None
    except urllib.error.HTTPError as error:
        refused = error.code in (401, 403)
        return f"auth rejected: HTTP {error.code}" if refused else f"the relay answered HTTP {error.code}"
    except (OSError, ValueError, http.client.HTTPException) as error:
        return f"the relay cannot be reached: {error}"


def server_of(relay):
    """None where there is no relay, or its address is none."""
    with suppress(ValueError):
        return urlsplit(relay[0]).hostname if relay else None


def read_connections():
    """Those that were added by a code, by their servers."""
    return {each["server"]: each for each in (read_json(CONNECTIONS) or {"connections": []})["connections"]}


class Api(BaseHTTPRequestHandler):
    token = secrets.token_urlsafe(32)
    relay = []  # its connection
    adding = threading.Lock()

    def do_GET(self):
        self.answer({"/api/v1/connections": lambda: (200, {"connections": self.list_connections()})})

    def do_POST(self):
        size = int(self.headers.get("Content-Length") or 0)
        body = self.rfile.read(max(0, min(size, 64 * 1024)))
        self.answer({"/api/v1/connections": lambda: self.connect(json.loads(body))})

    def list_connections(self):
        """The first is the primary one."""
        added = [{"server": each["server"], "running": True} for each in read_connections().values()]
        return [
            {**each, "instance": each["server"].replace(":", "_"), "primary": number == 0}
            for number, each in enumerate(self.relay + added)
        ]

    def connect(self, request):
        """Says whose code it is. Once that is confirmed, it takes the place of the server's earlier one."""
        code = request["token"]
        parts = re.fullmatch(r"https://([a-z0-9.-]+(:\d+)?)([/?#][^|]*)?\|.+", code, re.IGNORECASE)
        if not parts:
            return 400, {"error": "this is no connect code"}
        server = parts[1].lower()
        if request["confirm"] is not True:
            return 200, {"preview": {"server": server}}
        if request.get("expected_server", server) != server:
            return 409, {"error": f"the code is for {server}"}
        with self.adding:
            connections = read_connections()
            connections[server] = {"server": server, "token": code}
            write_private(CONNECTIONS, json.dumps({"connections": list(connections.values())}))
        return 201, {"connection": next(each for each in self.list_connections() if each["server"] == server)}

    def answer(self, documents):
        path = urlsplit(self.path).path
        given = self.headers.get("Authorization", "").encode()
        if not path.startswith("/api/"):
            status, document = 404, {"error": "there is no such page"}
        elif not hmac.compare_digest(given, b"Bearer " + self.token.encode()):
            status, document = 401, {"error": "the token is missing or wrong"}
        elif path not in documents:
            status, document = 404, {"error": "this engine cannot do that"}
        else:
            try:
                status, document = documents[path]()
            except Exception as error:
                status, document = 500, {"error": f"{type(error).__name__}: {error}"}
        body = json.dumps(document).encode()
        self.send_response(status)
        self.send_header("Content-Type", "application/json")
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *_):
        pass


class Server(ThreadingHTTPServer):
    """Whoever works on this machine may open connections: a new one ends the oldest of 32, and none lives for longer than
    10 s.
    """

    daemon_threads = True

    def __init__(self, *arguments):
        self.opened = {}  # connection: when
        super().__init__(*arguments)

    def process_request(self, request, client_address):
        self.opened[request] = time.monotonic()
        super().process_request(request, client_address)

    def service_actions(self):  # after every new connection, and twice a second
        connections = list(self.opened.items())
        for number, (request, opened) in enumerate(reversed(connections)):
            if number >= 32 or time.monotonic() - opened > 10:
                with suppress(OSError):
                    request.shutdown(socket.SHUT_RDWR)

    def shutdown_request(self, request):
        self.opened.pop(request, None)
        super().shutdown_request(request)

    def handle_error(self, *_):
        if not isinstance(sys.exc_info()[1], OSError):  # the other side has gone
            super().handle_error(*_)


def serve(what, port, handler):
    """The port; none while another program has it."""
    try:
        server = Server(("127.0.0.1", port), handler)
    except OSError as error:
        tell(f"no {what}: {error}")
        return None
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_port


def main():
    signal.signal(signal.SIGTERM, lambda *_: sys.exit())
    signal.pthread_sigmask(signal.SIG_BLOCK, {signal.SIGUSR1})  # we wait for it
    lock = become_the_only_one(data_dir() / "run/gateway.pid")  # noqa: F841, held until the end
    relay = read_relay()
    port, dashboard_port, last_ok, next_check = None, None, 0, 0
    while True:
        port = port or serve("local API", int(os.environ.get("KESTREL_API_PORT") or 7843), Api)
        dashboard_port = dashboard_port or serve("dashboard", dashboard.PORT, dashboard.Dashboard)
        if time.monotonic() >= next_check:
            error = check(relay)
            last_ok = last_ok if error else int(time.time())
            next_check = time.monotonic() + CHECK_SECONDS
        state = "connected" if not error else "auth_rejected" if error.startswith("auth") else "reconnecting"
        if server := server_of(relay):
            Api.relay = [{"server": server, "running": True, "state": state}]
        status = {"connected": not error, "error": error or "", "last_ok_ts": last_ok, "state": state, "api_port": port}
        status["dashboard_port"] = dashboard_port
        pause = max(0, next_check - time.monotonic())
        try:
            if port:
                write_private(STATE / "agent-api.token", Api.token + "\n")
            for folder in (STATE, data_dir() / "run"):  # for the program, and for kestrel-ctl.sh
                write_private(folder / "gateway-status.json", json.dumps(status))
        except OSError as failure:
            tell(f"the status cannot be written, and is tried again: {failure}")
            pause = min(pause, 5)
        signal.sigtimedwait({signal.SIGUSR1}, pause)


main()
