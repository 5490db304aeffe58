"""The engine's own page: how its services are, and whether its scheduled work is paused.

It listens on 127.0.0.1, port 7844 or KESTREL_DASHBOARD_PORT (0: a free one). Whoever can reach it may read it, so it
tells nothing else, and changes nothing.
"""

import json
import os
from datetime import datetime, timezone
from html import escape
from http.server import BaseHTTPRequestHandler

from src.kestrel_config import CHECKOUT, read_object, resolve_workspace

PORT = int(os.environ.get("KESTREL_DASHBOARD_PORT") or 7844)
FOREVER = 4070908800  # what a pause without an end has as its end
PAGE = """<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="refresh" content="5">
<title>Local Agent Console</title>
<style>
    :root {{ color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }}
    body {{ max-width: 40rem; margin: 2rem auto; padding: 0 1rem; }}
    h2 {{ margin-top: 2rem; font-size: 1.1rem; }}
    td {{ padding: 0.2rem 2rem 0.2rem 0; }}
</style>
<h1>Local Agent Console</h1>
<h2 id="services">Services</h2>
<table>{services}</table>
<h2 id="schedules">Scheduled loop</h2>
<p>{loop}</p>
"""


def list_services():
    try:
        services = json.loads((resolve_workspace() / "state/services-status.json").read_text())["services"]
    except (OSError, ValueError):
        return "<tr><td>Nothing is known of them yet.</td></tr>"
    rows = (f"<tr><td>{escape(each['name'])}</td><td>{escape(each['status'])}</td></tr>" for each in services)
    return "".join(rows)


def describe_loop():
    if read_object(CHECKOUT / "kestrel.config.json").get("loop") is False:
        return "This agent has none"
    try:
        text = (resolve_workspace() / "state/loop-paused-until.sentinel").read_text().strip()
        end = datetime.strptime(text, "%Y-%m-%dT%H:%M:%SZ").replace(tzinfo=timezone.utc)
    except (OSError, ValueError):
        return "Running"
    if end <= datetime.now(timezone.utc):
        return "Running"
    return "Paused" if end.timestamp() >= FOREVER else f"Paused until {end.astimezone():%A, %H:%M}"


class Dashboard(BaseHTTPRequestHandler):
    def do_GET(self):
        body = PAGE.format(services=list_services(), loop=describe_loop()).encode()
        self.send_response(200)
        self.send_header("Content-Type", "text/html; charset=utf-8")
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def do_DELETE(self):
        """Of a schedule: there is none."""
        self.send_response(404)
        self.send_header("Content-Length", "0")
        self.end_headers()

    def log_message(self, *_):
        pass
