"""Runs a series of writes with a fault at each change to the file system in turn: a kill, a failure, a power cut.

Whatever the fault, the database must afterwards be as it was after some whole step: the last that was acknowledged, or
the one under way. And it must take the next write.
"""

import itertools
import os
import random
import shutil
from collections.abc import Callable
from dataclasses import dataclass, field
from pathlib import Path

from corvane import CorvStorage

from support import open_database
from support.engine import testing

GIVE_ROOM = ("remove", "resize", "punch_hole")  # these work on a full disk


def contents(db) -> dict:
    """Every table's columns and rows."""
    tables = {}
    for name in db.list_tables():
        db.use_table(name)
        tables[name] = (db.list_fields(), db.retrieve_all())
    return tables


def store_in_every_table(db):
    """The write after a fault: it adds one row under a new id, and neither it nor a compaction changes another."""
    for name, (fields, before) in contents(db).items():
        db.use_table(name)
        new_id = db.store({fields[0]: None} if fields else {"probe": None})
        assert all(row["_id"] < new_id for row in before)
        assert db.delete(new_id)
        assert db.retrieve_all() == before
        testing.compact(db.resolve_table_path_for_count(name))
        assert db.retrieve_all() == before


@dataclass(frozen=True)
class Scenario:
    name: str
    setup: Callable[[CorvStorage], object]  # without faults; the database is closed after it
    steps: list[Callable[[CorvStorage], object]]  # each happens wholly or not at all
    table: str | None = "t"  # the current one when the steps begin
    observe: Callable[[CorvStorage], object] = contents
    write_again: Callable[[CorvStorage], object] = store_in_every_table
    may_be_split: bool = False  # by a power cut below `max`, as a COMMIT


class Rehearsal:
    """A scenario's starting point, and what a run without faults does from there."""

    def __init__(self, scenario: Scenario, directory: Path, durability: str):
        self.scenario, self.durability = scenario, durability
        self.start, self.place = directory / "start", directory / "run"
        self.start.mkdir()
        db = open_database(self.start, durability=durability)
        scenario.setup(db)
        db.close()

        self.changes = []  # of each step
        db = self.begin()
        self.states = [self.observe()]
        for step in scenario.steps:
            testing.begin_trace()
            try:
                step(db)
            finally:
                self.changes.append(testing.take_trace())
            self.states.append(self.observe())
        db.close()
        assert all(self.changes), "a step changes no file"

    def reset(self):
        shutil.rmtree(self.place, ignore_errors=True)
        shutil.copytree(self.start, self.place)

    def open(self) -> CorvStorage:
        db = open_database(self.place, durability=self.durability)
        if self.scenario.table in db.list_tables():
            db.use_table(self.scenario.table)
        return db

    def begin(self) -> CorvStorage:
        self.reset()
        db = self.open()
        self.observe()
        return db

    def observe(self):
        """Through an object of its own, so that the steps keep their current table."""
        return self.scenario.observe(self.open())

    def check(self, allowed: list | None, fault: str):
        """The database is in one of the `allowed` states, also after the next write and for the next process."""
        db = self.open()
        try:
            seen = self.scenario.observe(db)
            assert allowed is None or seen in allowed
            self.scenario.write_again(db)
            written = self.scenario.observe(db)
            db.close()
            assert self.scenario.observe(db) == written
        except Exception as error:
            error.add_note(fault)
            raise
        finally:
            db.close()


def check_kills(scenario: Scenario, directory: Path, durability: str):
    """The survivor is by turns a new process, and one that had the database open and is not told of the change."""
    run = Rehearsal(scenario, directory, durability)
    for number, had_it_open in itertools.product(range(sum(map(len, run.changes))), [False, True]):
        run.begin() if had_it_open else run.reset()
        acknowledgements, sender = os.pipe()
        if (child := os.fork()) == 0:
            try:
                db = run.open()
                run.observe()
                testing.kill_at(number)
                for step in scenario.steps:
                    step(db)
                    os.write(sender, b".")
            finally:
                os._exit(1)
        os.close(sender)
        status = os.waitstatus_to_exitcode(os.waitpid(child, 0)[1])
        done = len(os.read(acknowledgements, 1000))
        os.close(acknowledgements)
        assert status == testing.KILLED, f"change {number} was not reached, after {done} steps"
        if had_it_open:
            # Without the lock it sees what the next writer will find.
            seen = run.observe()
            for name in (db := run.open()).list_tables():
                db.use_table(name)
                db.delete(2**40)
            assert run.observe() == seen, f"killed before change {number}, in step {done}"
        run.check(run.states[done : done + 2], f"killed before change {number}, in step {done}")


def check_failures(scenario: Scenario, directory: Path, durability: str):
    """One change fails; or it and all after it, as on a full disk."""
    run = Rehearsal(scenario, directory, durability)
    for index, full_disk in itertools.product(range(len(run.changes)), [False, True]):
        changes = [change for change in run.changes[index] if not (full_disk and change[0] in GIVE_ROOM)]
        for number in range(len(changes)):
            db = run.begin()
            for step in scenario.steps[:index]:
                step(db)
                run.observe()
            testing.fail_at(number, full_disk)
            try:
                scenario.steps[index](db)
                allowed = [run.states[index + 1]]
            except (OSError, RuntimeError) as error:
                assert "No space left" in str(error)
                # What was visible before its sync failed cannot always be taken back.
                may_have_happened = changes[number][0] in ("sync", "sync_directory") or "outcome=unknown" in str(error)
                allowed = run.states[index : index + 1 + may_have_happened]
            finally:
                testing.end_faults()
            run.check(allowed, f"{changes[number][:3]} failed in step {index}, full disk: {full_disk}")


@dataclass
class DiskFile:
    synced: bytes = b""
    unsynced: list = field(default_factory=list)

    def content(self, survives: Callable[[bool, int], bool]) -> bytes:
        """`survives` is asked for each change, and told whether it moves the end of the file, and when it was made."""
        data, length = bytearray(self.synced), len(self.synced)
        for kind, offset, size, written, time in self.unsynced:
            end = size if kind == "resize" else max(length, offset + len(written))
            moves_end, length = end != length, end
            if not survives(moves_end, time):
                continue
            if kind == "resize":
                data = data[:size].ljust(size, b"\0")
            elif kind == "write":
                data = data.ljust(offset, b"\0")
                data[offset : offset + len(written)] = written
            else:
                data[offset : offset + size] = bytes(len(data[offset : offset + size]))
        return bytes(data)

    def sync(self, content=b""):
        """A mapped file changes without a trace, so that its `content` has to be told."""
        self.synced, self.unsynced = content or self.content(lambda *_: True), []


class Disk:
    """What a power cut may leave of a trace.

    Unless it `has_journal`, any part of what is not synced may be undone. There, names change in order, and a file's end
    moves in order and never before an earlier change of names. Some systems also write a file before it replaces
    another. Others, as XFS, don't.
    """

    def __init__(self, start: Path, place: Path, has_journal: bool):
        files = [path for path in start.rglob("*") if path.is_file()]
        self.names = {place / path.relative_to(start): DiskFile(path.read_bytes()) for path in files}
        self.synced_names, self.unsynced_names = dict(self.names), []
        self.place, self.has_journal, self.time = place, has_journal, 0

    def apply(self, kind, path, target, offset, size, written):
        path, self.time = Path(path), self.time + 1
        if kind == "create" and path not in self.names:
            self.change_names({path: DiskFile()})
        elif kind == "rename":
            self.change_names({Path(target): self.names[path], path: None})
        elif kind == "remove":
            self.change_names({name: None for name in self.names if name.is_relative_to(path)})
        elif kind == "write_out" and self.has_journal:
            self.names[path].sync()
        elif kind == "sync":
            self.names[path].sync(written)
            if self.has_journal:
                self.sync_names(self.place)
        elif kind == "sync_directory":
            self.sync_names(path)
        elif kind == "write":  # the disk takes it page by page
            cuts = [offset, *range(offset // 4096 * 4096 + 4096, offset + len(written), 4096), offset + len(written)]
            for begin, end in itertools.pairwise(cuts):
                change = (kind, begin, size, written[begin - offset : end - offset], self.time)
                self.names[path].unsynced.append(change)
        elif kind in ("resize", "punch_hole"):
            self.names[path].unsynced.append((kind, offset, size, written, self.time))

    def change_names(self, change: dict):
        self.names = {name: file for name, file in (self.names | change).items() if file}
        self.unsynced_names.append((change, self.time))

    def sync_names(self, directory):
        for change, time in list(self.unsynced_names):
            if self.has_journal or any(name.parent == directory for name in change):
                self.synced_names |= change
                self.unsynced_names.remove((change, time))

    def cut_power(self, chance: Callable[[], bool], chance_of_names: Callable[[], bool] | None = None):
        first_lost = self.time + 1  # among the changes of names

        def in_order(chance):
            going = True

            def survives(is_ordered, time):
                nonlocal going
                if not (is_ordered and self.has_journal):
                    return chance() and going
                going = going and chance() and time < first_lost
                return going

            return survives

        names, survives = dict(self.synced_names), in_order(chance_of_names or chance)
        for change, time in self.unsynced_names:
            if survives(True, time):
                names |= change
            else:
                first_lost = min(first_lost, time)
        shutil.rmtree(self.place)
        self.place.mkdir()
        for name, file in names.items():
            if file:
                name.parent.mkdir(parents=True, exist_ok=True)
                name.write_bytes(file.content(in_order(chance)))


def check_power_cuts(scenario: Scenario, directory: Path, durability: str):
    """At `max` nothing acknowledged is lost. Otherwise the last changes may be, but nothing that was safe before."""
    run = Rehearsal(scenario, directory, durability)
    disk, dice = Disk(run.start, run.place, has_journal=durability != "max"), random.Random(0)
    for index, changes in enumerate(run.changes):
        for number, change in enumerate(changes, 1):
            disk.apply(*change)
            allowed = run.states[index + (number == len(changes)) : index + 2]
            if durability != "max":
                allowed = run.states[:2] if index == 0 and not scenario.may_be_split else None
            # Names reach the disk within seconds, what nobody syncs after half a minute.
            for share, share_of_names in [(0, 0), (0.7, 0.7), (0, 1)]:
                disk.cut_power(
                    lambda share=share: dice.random() < share, lambda share=share_of_names: dice.random() < share
                )
                kept = f"{share} of the rest and {share_of_names} of the names kept"
                run.check(allowed, f"power cut after {change[:3]} in step {index}, {kept}")
