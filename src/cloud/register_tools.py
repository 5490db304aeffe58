# Runs on a cloud station, with the folder of its core's settings and the workspace as arguments: gives the core the
# cloud's tools, which the standard input describes. Prints "present" when it had them, else "pushed".
import sys

sys.path = [folder for folder in sys.path if folder]  # without the home, which may have a json.py of its own
import datetime, json, os, shlex, shutil, time

sys.excepthook = lambda kind, problem, trace: print(problem, file=sys.stderr)
folder, workspace = sys.argv[1:]
entry = json.load(sys.stdin.buffer)
account_file, settings_file, record_file, hint_file = (
    os.path.join(folder, name)
    for name in (".claude.json", "settings.json", "kestrel-station-entry.json", "kestrel-station-session-hint.cjs")
)


def read(path):
    refusal = path + ": not a JSON object, refusing to touch it"
    try:
        with open(path, "rb") as file:
            document = json.load(file)
    except FileNotFoundError:
        return {}
    except ValueError:
        sys.exit(refusal)
    return document if isinstance(document, dict) else sys.exit(refusal)


def write(path, text, mode):
    new = "%s.%d.tmp" % (path, os.getpid())
    if os.path.exists(path):
        mode &= os.stat(path).st_mode
    try:
        with open(os.open(new, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), "w", encoding="utf-8") as file:
            file.write(text)
            file.flush()
            os.fsync(file.fileno())
            os.fchmod(file.fileno(), mode)
        os.replace(new, path)
    finally:
        if os.path.exists(new):
            os.remove(new)


def write_json(path, document, mode=0o644):
    write(path, json.dumps(document, indent=2) + "\n", mode)


# Claude Code guards its file with this folder. One that is older than ten seconds was left behind.
def lock(path):
    for _ in range(150):
        try:
            return os.mkdir(path)
        except FileExistsError:
            time.sleep(0.1)
        try:
            if time.time() - os.stat(path).st_mtime > 10:
                os.rmdir(path)
        except FileNotFoundError:
            pass
    sys.exit("another program holds " + path)


def add_hint(settings):
    environment = settings.setdefault("env", {})
    if isinstance(environment, dict):
        environment.setdefault("ENABLE_TOOL_SEARCH", "auto")
    hooks = settings.setdefault("hooks", {})
    groups = hooks.setdefault("SessionStart", []) if isinstance(hooks, dict) else None
    if not isinstance(groups, list) or os.path.basename(hint_file) in json.dumps(groups):
        return
    for_all = [
        group["hooks"]
        for group in groups
        if isinstance(group, dict) and not group.get("matcher") and isinstance(group.get("hooks"), list)
    ]
    if not for_all:
        groups.append({"matcher": "", "hooks": []})
        for_all = [groups[-1]["hooks"]]
    command = shlex.quote(shutil.which("node") or "node") + " " + shlex.quote(hint_file)
    for_all[0].append({"type": "command", "command": command})


def register():
    account = read(account_file)
    servers = account.setdefault("mcpServers", {})
    if not isinstance(servers, dict):
        sys.exit(account_file + ": mcpServers is not an object")
    if "kestrel-station" in servers:
        return "present"
    # Nothing is written before all was read, and the entry after what belongs to it: it says that all is there.
    if entry["hint"]:
        settings = read(settings_file)
        add_hint(settings)
        write(hint_file, entry["hint"], 0o755)
        write_json(settings_file, settings)
    now = datetime.datetime.now(datetime.timezone.utc)
    write_json(
        record_file, {"present_since": now.strftime("%Y-%m-%dT%H:%M:%SZ"), "cloud_user_id": entry["cloud_user_id"]}
    )
    os.makedirs(os.path.join(workspace, "state"), exist_ok=True)
    servers["kestrel-station"] = {
        "type": "http",
        "url": entry["url"],
        "headers": {"Authorization": "Bearer " + entry["token"]},
        "alwaysLoad": True,
    }
    write_json(account_file, account, 0o600)
    # The engine takes it for a request to start the core anew.
    write(os.path.join(workspace, "state/core-relaunch.request"), "Brightwork Station tools registered\n", 0o644)
    return "pushed"


os.makedirs(folder, exist_ok=True)
lock(account_file + ".lock")
try:
    outcome = register()
finally:
    os.rmdir(account_file + ".lock")
print(outcome)
