"""The program wyf-bunting-antigravity-local: as the others, for an agent on the Antigravity CLI, which has no terminal of
its own. Its session shows that it is there.
"""

import os
import sys

from ... import commands
from .antigravity_connector import SIGNED_OUT, AcpClient, AcpError


def probe(settings, make_client=AcpClient):
    """What keeps the CLI from working, and what it says of itself otherwise; one of them is none."""
    try:
        with make_client(settings["ACP_COMMAND"]) as client:
            known = client.shake_hands() or {}
            client.ask("session/new", cwd=os.path.expanduser("~"), mcpServers=[])
            return None, str(known.get("agentInfo", {}).get("name", "Antigravity CLI"))
    except AcpError as error:
        if error.code == SIGNED_OUT:
            return "Antigravity CLI is not signed in on this computer", None
        return f"Antigravity CLI refused: {error}", None
    except (OSError, ValueError) as error:
        return f"Antigravity CLI did not answer: {error}", None


def install(agent, options):
    token = commands.read_token()
    settings = {
        "ALLOW_COLLABORATOR": "1" if options.allow_collaborator else "0",
        "ACP_COMMAND": options.acp_command,
        "FOLDER": str(agent.conf.parent),
    }
    commands.set_up(agent, settings, token)
    return 0


def add_install_options(parser, _):
    parser.add_argument("--acp-command", required=True)
    parser.add_argument("--allow-owner-shell-web", action="store_true")
    parser.add_argument("--mcp-proxy-command", help="for conversations, which this program does not hold")


def verify(agent, options):
    code = commands.verify(agent, options)
    settings = agent.read()
    if options.no_probe or not settings:
        return code
    problem, answer = probe(settings)
    commands.say(f"FAIL probe: {problem}" if problem else f"PASS probe: {answer}")
    return 1 if problem else code


def serve(command):
    with AcpClient(command) as client:
        client.shake_hands()
        print("The Antigravity CLI is ready for this agent.", flush=True)
        client.process.wait()


def main():
    commands.run("antigravity", install, add_install_options, verify)


if __name__ == "__main__":
    serve(sys.argv[2])
