"""Talks with a coding CLI over the Agent Client Protocol: one JSON object a line, on its standard streams."""

import json
import shlex
import subprocess
import threading

SIGNED_OUT = -32000  # "authentication required"


class AcpError(OSError):
    def __init__(self, error):
        super().__init__(error.get("message", "it refused"))
        self.code = error.get("code")


class AcpClient:
    def __init__(self, command, stderr=None):
        self.process = subprocess.Popen(
            shlex.split(command), stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=stderr, text=True
        )
        self.last_id = 0

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()

    def ask(self, method, limit=60, **parameters):
        self.last_id += 1
        question = {"jsonrpc": "2.0", "id": self.last_id, "method": method, "params": parameters}
        self.process.stdin.write(json.dumps(question) + "\n")
        self.process.stdin.flush()
        too_late = threading.Timer(limit, self.process.kill)
        too_late.start()
        try:
            for line in self.process.stdout:
                answer = json.loads(line)
                if answer.get("id") != self.last_id or "method" in answer:
                    continue  # it tells or asks something itself
                if "error" in answer:
                    raise AcpError(answer["error"])
                return answer.get("result")
        finally:
            too_late.cancel()
        raise OSError("it ended without an answer")

    def shake_hands(self):
        return self.ask("initialize", protocolVersion=1, clientCapabilities={})
