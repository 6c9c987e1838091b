"""Threads, processes and PostgreSQL sessions run transactions side by side, some are killed, and no answer gives it away.

A longer search: ISOLATION_SECONDS=600 pytest tests/python/faults/test_histories.py
"""

import json
import os
import random
import signal
import time
from itertools import count

import pytest
from support import finish, run_python, start_python
from support.histories import find_fault, read_log, set_up

WORK = "import sys; from support import histories; histories.work(*sys.argv[1:])"
READ_ALL = "import sys; from support import histories; histories.read_all(*sys.argv[1:])"


@pytest.mark.parametrize("durability", ["fast", "safe", "max"])
def test_every_answer_belongs_to_one_moment(durability, tmp_path):
    stop = time.monotonic() + float(os.environ.get("ISOLATION_SECONDS", 1)) / 3
    for number in range(10**9):
        play_round(tmp_path / str(number), durability, random.Random(number))
        if time.monotonic() > stop:
            break


def play_round(directory, durability, dice):
    directory.mkdir()
    set_up(directory)
    log, start, numbers = directory / "log", time.time(), count()

    def begin(kind):
        return kind, start_python(WORK, kind, next(numbers), directory, log, durability, start)

    workers = [begin(kind) for kind in ["threads", "threads", "sessions"]]
    for _ in range(4):
        kind, victim = workers.pop(dice.randrange(len(workers)))
        assert victim.stdout.readline()  # it has begun
        time.sleep(dice.random())
        victim.send_signal(signal.SIGUSR1)
        time.sleep(dice.random() / 5)
        victim.kill()
        victim.communicate()
        workers.append(begin(kind))
    (directory / "stop").touch()
    for _, worker in workers:
        finish(worker)
    transactions, errors = read_log(log)
    assert not errors
    fault = find_fault(transactions, json.loads(run_python(READ_ALL, directory)))
    assert not fault, fault
