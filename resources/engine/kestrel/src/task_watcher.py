"""Has the core do the tasks in WORKSPACE/tasks. What the user has asked for goes into the conversation with him, one after
the other, when the core has time. A task whose answer the program collects is given to a run of its own of the core's CLI:
the answer becomes WORKSPACE/results/<id>.txt, and the task then goes to the archive. One that fails is answered with the
reason. The archives keep what they get for a month.

Tasks wait while no core runs. When the engine's end interrupts one whose answer is collected, it begins anew with the next
engine. One in the conversation doesn't: whoever restarts the agent may want to end just that.
"""

import asyncio
import os
import signal
import sys
import time
from contextlib import suppress
from functools import partial
from pathlib import Path

sys.path.insert(0, str(Path(__file__).absolute().parents[1]))
from src.kestrel_config import CHECKOUT, resolve_workspace  # noqa: E402
from src.service import become_the_only_one, hear_of_files, tell, write_private  # noqa: E402

WORKSPACE = resolve_workspace()
RESULTS = WORKSPACE / "results"
COLLECTED = "task-onboarding-"  # how their names begin
MOST_AT_ONCE = 4
DAY = 24 * 60 * 60


def read_prompt(task):
    """The text behind "task: ". As the last member, which then follows the source, it may have several lines."""
    before, _, text = task.read_text(errors="replace").partition("\ntask: ")
    return text if "\nsource: " in before else text.partition("\n")[0]


def open_memory(text=""):
    """A file for a child. Unlike a pipe it needs nobody at its other end, and no end."""
    file = os.fdopen(os.memfd_create("task"), "w+", errors="replace")
    file.write(text)
    file.seek(0)
    return file


async def ask_core(prompt):
    """The answer or, in a sentence, why there is none."""
    with open_memory(prompt) as question, open_memory() as answer, open_memory() as errors:
        command = ("setpriv", "--pdeathsig", "TERM", "bash", CHECKOUT.parent / "ask-core.sh")
        run = await asyncio.create_subprocess_exec(*command, stdin=question, stdout=answer, stderr=errors)
        try:
            code = await run.wait()
        finally:
            if run.returncode is None:
                run.terminate()
                await run.wait()
        texts = []
        for file in (answer, errors):
            file.seek(0)
            texts.append(file.read().strip())
    if code == 0 and texts[0]:
        return texts[0]
    if code in (124, 137):
        return "I have not finished this within half an hour, and gave up."
    reason = (texts[0] or texts[1] or f"it ended without a word (code {code})").splitlines()[-1]
    return f"I could not do this. My coding CLI says: {reason}"


async def answer(task, free):
    async with free:
        if not any((folder / task.name).exists() for folder in (RESULTS, RESULTS / "archive")):
            tell(f"{task.stem} begins")
            try:
                text = await ask_core(read_prompt(task))
            except OSError as error:
                text = f"I could not do this: {error}"
            while True:
                try:
                    write_private(RESULTS / task.name, text)
                    break
                except OSError as error:
                    tell(f"{task.stem} is answered, but {error}")
                    await asyncio.sleep(5)
            tell(f"{task.stem} is answered")
    with suppress(OSError):  # the program may have been faster
        (task.parent / "archive").mkdir(exist_ok=True)
        task.replace(task.parent / "archive" / task.name)


def waiting_tasks():
    """None while no core runs. Only real files: nobody may ever write into a pipe."""
    if not (WORKSPACE / "state/cores/core.alive").exists():
        return []
    return sorted(filter(Path.is_file, (WORKSPACE / "tasks").glob("*.txt")))


async def wait_for_tasks(came, longest, seconds):
    """So long, and then until there is one."""
    await asyncio.sleep(seconds)
    came.clear()
    if not any((WORKSPACE / "tasks").glob("*.txt")):
        with suppress(TimeoutError):
            await asyncio.wait_for(came.wait(), longest)


async def converse(pause):
    while True:
        for task in waiting_tasks():
            if not task.name.startswith(COLLECTED):
                run = await asyncio.create_subprocess_exec("bash", CHECKOUT.parent / "hand-over.sh", task)
                if await run.wait() == 0:
                    tell(f"{task.stem} is in the conversation")
                break
        await pause(3)


async def clear_archives():
    while True:
        for folder in (RESULTS, WORKSPACE / "tasks"):
            for file in (folder / "archive").glob("*.txt"):
                with suppress(OSError):
                    if time.time() - file.lstat().st_mtime > 30 * DAY:
                        file.unlink()
        await asyncio.sleep(DAY)


async def main():
    lock = become_the_only_one(WORKSPACE / "state/watch-tasks-stream.pid")  # noqa: F841, held until the end
    loop = asyncio.get_running_loop()
    loop.add_signal_handler(signal.SIGTERM, asyncio.current_task().cancel)
    came = asyncio.Event()
    loop.add_signal_handler(signal.SIGIO, came.set)
    pause = partial(wait_for_tasks, came, hear_of_files(WORKSPACE / "tasks"))
    free = asyncio.Semaphore(MOST_AT_ONCE)
    seen = set()
    async with asyncio.TaskGroup() as answers:
        answers.create_task(converse(pause))
        answers.create_task(clear_archives())
        while True:
            for task in waiting_tasks():
                if task.name.startswith(COLLECTED) and task not in seen:
                    seen.add(task)
                    answers.create_task(answer(task, free))
            await pause(1)


with suppress(asyncio.CancelledError):
    asyncio.run(main())
