"""Independent WYF recovery runtime, using the existing managed Gemini gateway.

With --jsonl it reads a request a line, {"message": "…", "allow_repair": false}, and writes lines of progress and one with
the reply. The program that starts it fills in SETTINGS.
"""

import argparse
import concurrent.futures
import fcntl
import json
import os
import re
import shutil
import subprocess
import sys
import tempfile
import threading
import time
import urllib.error
import urllib.request
from http.client import HTTPException
from pathlib import Path
from urllib.parse import urlsplit

import skill_loader
from diagnostics import Redaction, Workspace
from history import Outbox
from installation_tools import Installations
from provider_tools import Provider, run

SETTINGS = json.loads(r"""@SETTINGS@""")

TURN_SECONDS, MODEL_CALLS = 600, 100
BUDGET_LOW = {
    "status": "budget_low",
    "instruction": "The budget of this turn is nearly spent. Reply now with your best diagnosis, the evidence, what is "
    "uncertain and the next step. Say if a repair or undo was left unfinished. A new message gets a fresh budget.",
}
GATEWAY_ERRORS = {
    401: "Cloud login expired",
    402: "Cloud account has insufficient credits",
    403: "Managed Gemini access denied",
    429: "Gemini rate or quota limit reached",
}
LAUNCH_FAILURES = [
    (3, "launch-kestrel: python3 not found", "missing_python"),
    (4, "launch-kestrel: Claude Code CLI not found", "missing_claude_cli"),
    (4, "launch-kestrel: Codex CLI not found", "missing_codex_cli"),
    (5, "launch-kestrel: tmux not found", "missing_tmux"),
    (7, "launch-kestrel: fswatch not found", "missing_fswatch"),
    (8, "launch-kestrel: Codex CLI is not authenticated", "codex_sign_in_required"),
]
# What a progress line may say of a result.
SHOWN_WORDS = """available missing failed running stopped reachable login_required access_denied rate_limited http_error timeout
connection_failed homeserver_unknown present unavailable authenticated signed_out blocked no_action restored repaired
budget_low unchanged""".split()


class AgentError(Exception):
    """A sentence for the person."""


class NoRedirects(urllib.request.HTTPRedirectHandler):
    def redirect_request(self, *_):
        return None


web = urllib.request.build_opener(NoRedirects)


class Cloud:
    def __init__(self, origin, token):
        self.origin, self.token = origin, token

    def open(self, path, seconds, document=None, headers=None):
        body = None if document is None else json.dumps(document).encode()
        headers = {"Authorization": "Bearer " + self.token, "Content-Type": "application/json", **(headers or {})}
        return web.open(urllib.request.Request(self.origin + path, body, headers), timeout=seconds)

    def get(self, path, seconds, most):
        with self.open(path, seconds) as answer:
            return answer.status, answer.read(most)

    def post(self, path, document, seconds):
        try:
            with self.open(path, seconds, document) as answer:
                return answer.status, json.loads(answer.read(65536))
        except urllib.error.HTTPError as error:
            return error.code, {}
        except (OSError, ValueError, HTTPException):
            return None, {}

    def ask_model(self, model, request, seconds):
        """The parts of its answer, as they come."""
        if seconds <= 0:
            raise TimeoutError
        path = f"/api/gateway/llm/v1beta/models/{model}:streamGenerateContent?alt=sse"
        try:
            with self.open(path, min(seconds, 90), request, {"X-Kestrel-Kind": "recovery.gemini"}) as answer:
                for line in answer:
                    if line.startswith(b"data: "):
                        for candidate in json.loads(line[6:]).get("candidates", []):
                            yield from candidate.get("content", {}).get("parts", [])
        except urllib.error.HTTPError as error:
            raise AgentError(GATEWAY_ERRORS.get(error.code, f"Cloud model unavailable (HTTP {error.code})")) from None


def read_secret(names):
    """The first of the vault's entries that is there; None when none is."""
    for name in names:
        code, output = run([SETTINGS["python"], SETTINGS["vault"], "get", name], 10)
        if code == 0:
            return output.strip()
        if code is None or "not found" not in output:
            raise AgentError("Desktop cloud credential store unavailable")
    return None


def probe(url, token=None):
    headers = {"Authorization": "Bearer " + token} if token else {}
    try:
        with web.open(urllib.request.Request(url, headers=headers), timeout=5):
            return "reachable"
    except urllib.error.HTTPError as error:
        return {401: "login_required", 403: "access_denied", 429: "rate_limited"}.get(error.code, "http_error")
    except TimeoutError:
        return "timeout"
    except (OSError, ValueError, HTTPException) as error:
        return "timeout" if isinstance(getattr(error, "reason", None), TimeoutError) else "connection_failed"


class Tools:
    """What the model may do. Their names, what the person sees of them, and their arguments are in TOOLS."""

    def __init__(self, options, cloud):
        self.data, self.engine = Path(options.app_support), Path(options.engine_dir)
        self.matrix, self.cloud = options.matrix_base, cloud
        self.may_repair, self.may_repair_installation = options.allow_repair, options.allow_installation_repair
        self.repairs = 0
        self.redact = Redaction(SETTINGS["token_prefix"])
        logs = Path(SETTINGS["logs"])
        roots = {"engine": self.engine, "desktop_logs": logs, "legacy_desktop_logs": self.data / "logs",
                 "runtime_state": self.data / "run", "configuration": self.data / "channels"}  # fmt: skip
        self.files = Workspace(roots, self.redact)
        self.provider = Provider(self.engine, self.data, self.redact)
        self.installations = Installations(self.data / "recovery/moved-launcher.json")

    def inspect_first_pass(self):
        names = ("runtime", "prerequisites", "desktop_errors", "connectivity", "desktop_session")
        with concurrent.futures.ThreadPoolExecutor() as helpers:
            checks = {name: helpers.submit(getattr(self, "inspect_" + name)) for name in names}
            return {name: check.result() for name, check in checks.items()}

    def inspect_runtime(self):
        code, output = run(["bash", self.engine / "kestrel-ctl.sh", "status"], 15)
        seen = dict(line.split("=", 1) for line in output.splitlines() if "=" in line)
        if code or "core_pid" not in seen:
            return {"core": "unavailable", "gateway": "unavailable"}
        state = {name: "running" if seen.get(name + "_pid") else "stopped" for name in ("core", "gateway", "watcher")}
        return {**state, "gateway_state": seen.get("gateway_state"), "availability": seen.get("availability")}

    def inspect_prerequisites(self):
        found = {name: "available" if shutil.which(name) else "missing" for name in ("bash", "python3", "node", "tmux")}
        found["engine"] = "available" if (self.engine / "kestrel-ctl.sh").exists() else "missing"
        found["provider"] = self.provider.configured()[0] or "missing"
        return found

    def inspect_desktop_errors(self):
        try:
            lines = (self.files.roots["desktop_logs"] / "host.log").read_bytes()[-262144:].decode(errors="replace").splitlines()
        except OSError:
            return {"status": "unavailable"}
        words = re.compile(r"fail|error|refus|crash|denied|timed out|missing", re.IGNORECASE)
        return {"lines": [self.redact(line)[:400] for line in lines if words.search(line)][-40:]}

    def inspect_connectivity(self):
        paths = ("/api/me", "/api/recovery/messages", "/api/team")
        with concurrent.futures.ThreadPoolExecutor() as helpers:
            checks = {path: helpers.submit(probe, self.cloud.origin + path, self.cloud.token) for path in paths}
            if self.matrix:
                checks["chat"] = helpers.submit(probe, self.matrix + "/_matrix/client/versions")
            found = {name: check.result() for name, check in checks.items()}
        return {"chat": "homeserver_unknown", **found}

    def inspect_desktop_session(self):
        try:
            return {"status": "present" if read_secret(SETTINGS["user_names"]) else "missing"}
        except AgentError:
            return {"status": "unavailable"}

    def inspect_system(self):
        disk = shutil.disk_usage(self.data)
        memory = dict(re.findall(r"(\w+):\s+(\d+) kB", Path("/proc/meminfo").read_text()))
        return {
            "disk_free_mb": disk.free // 2**20,
            "memory_free_mb": int(memory.get("MemAvailable", 0)) // 1024,
            "load": round(os.getloadavg()[0], 1),
            "processors": os.cpu_count(),
            "kernel": os.uname().release,
        }

    def ensure_runtime(self):
        return self.repair("ensure", ["launch-kestrel.sh"])

    def restart_runtime(self):
        return self.repair("restart", ["kestrel-ctl.sh", "restart-all"])

    def repair(self, action, script):
        if not self.may_repair:
            reason = "Repairs disabled. In the CLI type /repairs on; in the chat UI enable repairs before asking again."
            return {"status": "blocked", "reason": reason}
        if self.repairs >= 2:
            return {"status": "blocked", "reason": "Session repair budget exhausted"}
        with self.lock() as is_free:
            if not is_free:
                return {"status": "blocked", "reason": "Another recovery is repairing this installation"}
            state = self.inspect_runtime()
            if "stopped" not in (state["core"], state["gateway"]):
                return {"status": "no_action", "reason": "No confirmed missing component", "runtime": state}
            is_codex = self.provider.configured()[0] == "codex"
            cli = self.provider.inspect() if is_codex else {}
            if is_codex and cli.get("authentication") != "authenticated":
                return {"status": "blocked", "reason": "Provider CLI needs attention before repair", "provider": cli}
            self.repairs += 1
            code, output = self.launch(script)
            if is_codex and code == 0:
                time.sleep(3)
            state = self.inspect_runtime()
        is_restored = code == 0 and state["core"] == state["gateway"] == "running"
        known = (reason for exit_code, text, reason in LAUNCH_FAILURES if code == exit_code and text in output)
        return {
            "status": "restored" if is_restored else "failed",
            "action": action,
            "launch": next(known, "launcher_returned" if code == 0 else "unclassified_launch_failure"),
            "runtime": state,
            "functional_recovery_verified": False,
        }

    def launch(self, script):
        """It goes on when we end: it has a session of its own, and writes to a file."""
        with tempfile.TemporaryFile() as output:
            command = ["bash", self.engine / script[0], *script[1:]]
            child = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=output, stderr=output, start_new_session=True)
            try:
                code = child.wait(120)
            except subprocess.TimeoutExpired:
                child.kill()  # not what it has started
                code = None
            output.seek(max(output.seek(0, os.SEEK_END) - 8192, 0))
            return code, output.read().decode(errors="replace")

    def lock(self):
        return Lock(self.data / "run/recovery.lock")

    def change_installation(self, change):
        if not self.may_repair_installation:
            return {"status": "blocked", "reason": "Enable Allow repairs (CLI: /installation-repairs on)"}
        if self.provider.configured()[0] != "codex":
            return {"status": "blocked", "reason": "Codex installations only"}
        with self.lock() as is_free:
            return change() if is_free else {"status": "blocked", "reason": "Another recovery operation is active"}

    def test_provider_startup(self):
        if not self.may_repair:
            return {"status": "blocked", "reason": "Repairs disabled"}
        return self.provider.test_startup()


class Lock:
    """Of this installation; the system takes it back when its holder dies."""

    def __init__(self, path):
        path.parent.mkdir(parents=True, exist_ok=True)
        self.file = open(path, "a")  # noqa: SIM115, closed at the end

    def __enter__(self):
        try:
            fcntl.flock(self.file, fcntl.LOCK_EX | fcntl.LOCK_NB)
            return True
        except BlockingIOError:
            return False

    def __exit__(self, *_):
        self.file.close()


ROOT = {"root": "engine, desktop_logs, legacy_desktop_logs, runtime_state or configuration"}
FILE = {**ROOT, "path": "relative to the root"}
# Its label, what the model reads of it, its arguments, and what it does.
TOOLS = {
    "inspect_first_pass": ("Running first-pass diagnostics", "The five checks that tell most, at once", {}, Tools.inspect_first_pass),
    "inspect_provider_installations": ("Checking provider installations", "Every Codex on the PATH", {}, lambda tools: tools.installations.inspect()),
    "repair_provider_installation": ("Repairing CLI installation selection", "Moves an old npm Codex aside that hides a newer one", {}, lambda tools: tools.change_installation(tools.installations.repair)),
    "undo_provider_installation_repair": ("Restoring the backed-up CLI launcher", "Undoes that", {}, lambda tools: tools.change_installation(tools.installations.undo)),
    "inspect_runtime": ("Checking runtime status", "Whether core and gateway run", {}, Tools.inspect_runtime),
    "inspect_prerequisites": ("Checking startup requirements", "Whether the programs are there that the agent needs", {}, Tools.inspect_prerequisites),
    "inspect_desktop_errors": ("Checking recent desktop errors", "The last problems in the program's log", {}, Tools.inspect_desktop_errors),
    "inspect_connectivity": ("Checking service connectivity", "Whether cloud and chat server answer", {}, Tools.inspect_connectivity),
    "inspect_desktop_session": ("Checking desktop sign-in", "Whether the program knows its user", {}, Tools.inspect_desktop_session),
    "diagnostic_access": ("Discovering available diagnostics", "The folders that may be read", {}, lambda tools: tools.files.access()),
    "list_diagnostic_files": ("Locating diagnostic files", "A folder's entries", {**FILE, "offset": 0}, lambda tools, **given: tools.files.list_files(**given)),
    "read_diagnostic_file": ("Reading diagnostic evidence", "A part of a file, at most 16384 bytes", {**FILE, "offset": 0, "size": 0}, lambda tools, **given: tools.files.read(**given)),
    "search_diagnostic_file": ("Searching diagnostic evidence", "Lines with a text, in a file or folder", {**FILE, "text": "what to find"}, lambda tools, **given: tools.files.search(**given)),
    "inspect_system": ("Checking system state", "Disk, memory and load", {}, Tools.inspect_system),
    "test_tmux_isolated": ("Testing the terminal runtime", "Whether tmux works", {}, lambda tools: tools.provider.test_tmux()),
    "inspect_provider_cli": ("Checking provider CLI and sign-in", "The core's coding CLI", {}, lambda tools: tools.provider.inspect()),
    "test_provider_startup": ("Capturing provider startup failure", "What the CLI shows when it starts", {}, Tools.test_provider_startup),
    "ensure_runtime": ("Restoring missing components", "Starts what does not run; never restarts a live core", {}, Tools.ensure_runtime),
    "restart_runtime": ("Restarting the runtime", "Restarts everything, which may interrupt work", {}, Tools.restart_runtime),
}  # fmt: skip


def declare(name):
    _, description, arguments, _ = TOOLS[name]
    properties = {
        key: {"type": "INTEGER"} if value == 0 else {"type": "STRING", "description": value} for key, value in arguments.items()
    }
    declaration = {"name": name, "description": description}
    return {**declaration, "parameters": {"type": "OBJECT", "properties": properties}} if properties else declaration


def outcome_of(result):
    """Nothing but words that are known, and numbers: output and texts of errors may hold anything."""
    found = []

    def look(name, value):
        if isinstance(value, dict):
            for each in value.items():
                look(*each)
        elif isinstance(value, (int, float)) and not isinstance(value, bool):
            found.append(f"{name.replace('_', ' ')} {value}")
        elif value in SHOWN_WORDS and value not in found:
            found.append(value)

    look("", result)
    return "; ".join(found[:6]) or "check completed"


class Conversation:
    def __init__(self, options, cloud, tell):
        self.model, self.cloud, self.tell_page = options.model, cloud, tell
        self.tools = Tools(options, cloud)
        self.outbox = Outbox(self.tools.data / "recovery/history", cloud.origin, cloud.token, cloud.post)
        self.instructions, self.contents = None, []
        self.may_improve = False

    def tell(self, message, is_detail=False):
        self.tell_page({"type": "progress", "message": message, **({"detail": True} if is_detail else {})})
        if is_detail:
            self.outbox.add("progress", message, self.may_improve)

    def handle(self, request):
        if request == {"operation": "disable_repairs"}:
            self.tools.may_repair = self.tools.may_repair_installation = False
            return {"repairs_enabled": False}
        if not isinstance(request, dict) or not isinstance(request.get("message"), str):
            return {"error": 'Expected {"message": "..."}'}
        self.tools.may_repair_installation = request.get("allow_installation_repair") is True
        self.may_improve = request.get("allow_improvement") is True
        if isinstance(request.get("allow_repair"), bool):
            self.tools.may_repair = request["allow_repair"]
        if not request["message"].strip() or len(request["message"]) > 16000:
            return {"error": "Message must contain 1–16000 characters"}
        with self.outbox.syncing():
            return self.answer(request["message"])

    def answer(self, message):
        self.outbox.add("user", message, self.may_improve)
        before, seen = list(self.contents), dict(self.tools.files.seen)
        left = "Recovery turn interrupted."
        try:
            reply = self.take_turn(message)
            self.outbox.add("assistant", reply, self.may_improve)
            left = None
            return {"reply": reply}
        except Exception as error:
            left = "Recovery turn failed or timed out."
            if isinstance(error, AgentError):
                return {"error": str(error)}
            is_late = isinstance(error, TimeoutError) or isinstance(getattr(error, "reason", None), TimeoutError)
            # Its text may hold anything.
            return {
                "error": "Recovery timed out; inspect before retrying" if is_late else "Recovery request failed; no automatic retry"
            }
        finally:
            if left:
                self.contents, self.tools.files.seen = before, seen
                self.outbox.add("error", left, self.may_improve)
            self.outbox.flush()

    def take_turn(self, message):
        start, calls = time.monotonic(), 0
        if not self.instructions:
            copies = self.tools.data / "recovery/skills"
            self.instructions, revision, source = skill_loader.load(self.cloud.get, copies)
            self.tell(f"Recovery instructions: {revision} ({source})", is_detail=True)
        self.contents.append({"role": "user", "parts": [{"text": message}]})
        while True:
            calls += 1
            if calls > MODEL_CALLS:
                raise AgentError("Recovery model-call budget reached")
            self.tell(f"Reviewing evidence · model call {calls}")
            parts = []
            for part in self.cloud.ask_model(self.model, self.request(), start + TURN_SECONDS - time.monotonic()):
                if time.monotonic() - start > TURN_SECONDS:
                    raise TimeoutError
                parts.append(part)
            self.contents.append({"role": "model", "parts": parts or [{"text": ""}]})
            wishes = [part["functionCall"] for part in parts if "functionCall" in part]
            if not wishes:
                reply = "".join(part.get("text", "") for part in parts if not part.get("thought"))
                if not reply.strip():
                    raise ValueError("The model has said nothing")
                return reply
            results = []
            for wish in wishes:
                used = max((time.monotonic() - start) / TURN_SECONDS, calls / MODEL_CALLS)
                result = BUDGET_LOW if used > 0.8 else self.use(wish["name"], wish.get("args") or {})
                results.append({"functionResponse": {"name": wish["name"], "response": result}})
            self.contents.append({"role": "user", "parts": results})

    def request(self):
        return {
            "systemInstruction": {"parts": [{"text": self.instructions}]},
            "contents": self.contents,
            "tools": [{"functionDeclarations": [declare(name) for name in TOOLS]}],
            "generationConfig": {"maxOutputTokens": 8192, "thinkingConfig": {"thinkingLevel": "medium"}},
        }

    def use(self, name, arguments):
        label, _, known, act = TOOLS.get(name, ("Running diagnostic check", "", {}, None))
        self.tell(label + "…")
        try:
            if not act or not arguments.keys() <= known.keys():
                raise ValueError("There is no such check")
            result = act(self.tools, **arguments)
            self.tell(f"{label} — {outcome_of(result)}", is_detail=True)
            return result
        except (OSError, TypeError, ValueError) as error:
            self.tell(f"{label} — check failed", is_detail=True)
            return {"status": "failed", "reason": self.tools.redact(str(error))[:400]}
        except BaseException:
            self.tell(f"{label} interrupted", is_detail=True)
            raise


def matrix_base(text):
    url = urlsplit(text)
    if url.scheme != "https" and not (url.scheme == "http" and url.hostname in ("localhost", "127.0.0.1", "::1")):
        raise argparse.ArgumentTypeError("matrix base must be https")
    if not url.hostname or url.username or url.password or url.path not in ("", "/") or url.query or url.fragment:
        raise argparse.ArgumentTypeError("matrix base must be a plain origin")
    return text.rstrip("/")


def model_name(text):
    if not re.fullmatch(r"[\w.-]+", text, re.ASCII):
        raise argparse.ArgumentTypeError("Unsupported model operation")
    return text


def read_options():
    parser = argparse.ArgumentParser()
    parser.add_argument("--origin", choices=SETTINGS["origins"], default=SETTINGS["origins"][0])
    parser.add_argument("--matrix-base", type=matrix_base)
    parser.add_argument("--model", type=model_name, default="gemini-3.8-flash")
    parser.add_argument("--app-support", required=True)
    parser.add_argument("--engine-dir")
    parser.add_argument("--allow-repair", action="store_true")
    parser.add_argument("--allow-installation-repair", action="store_true")
    way = parser.add_mutually_exclusive_group()
    way.add_argument("--interactive", action="store_true")
    way.add_argument("--jsonl", action="store_true")
    options = parser.parse_args()
    options.engine_dir = options.engine_dir or os.path.join(options.app_support, "engine")
    return options


writing = threading.Lock()


def write(document):
    with writing:
        print(json.dumps(document, ensure_ascii=False), flush=True)


def read_line():
    """Nothing at the end of the input."""
    try:
        return input("> ")
    except EOFError:
        return ""


def talk(conversation):
    """In a terminal, for whoever looks into a computer without a screen."""
    switches = {"/repairs": "may_repair", "/installation-repairs": "may_repair_installation"}
    while message := read_line():
        name, _, value = message.partition(" ")
        if name in switches:
            setattr(conversation.tools, switches[name], value == "on")
            continue
        asked = {"message": message, "allow_installation_repair": conversation.tools.may_repair_installation}
        answer = conversation.handle(asked)
        print(answer.get("reply") or answer.get("error"))


def main():
    options = read_options()
    is_protocol = options.jsonl or not (options.interactive or sys.stdin.isatty())
    try:
        token = read_secret(SETTINGS["token_names"])
        if not token or token == SETTINGS["signed_out"]:
            raise AgentError("Sign in to the desktop cloud account first")
    except AgentError as error:
        write({"error": str(error)})
        sys.exit(1)
    tell = write if is_protocol else lambda line: print(line["message"])
    conversation = Conversation(options, Cloud(options.origin, token), tell)
    conversation.outbox.flush()
    if not is_protocol:
        return talk(conversation)
    for line in sys.stdin:
        try:
            request = json.loads(line)
        except ValueError:
            request = None
        write({**conversation.handle(request), "sync_status": conversation.outbox.status()})


if __name__ == "__main__":
    main()
