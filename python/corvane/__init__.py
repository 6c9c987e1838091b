"""Corvane, an embedded analytical database."""


def _make_room_for_files() -> None:
    """The engine's files have numbers that no `select` knows, for which the kernel enlarges a table. A process with
    threads waits 20 ms for that at its first file, and loading Arrow starts a thread."""
    import contextlib
    import fcntl
    import os
    import resource

    with contextlib.suppress(OSError, ValueError), open(os.devnull) as file:
        if len(os.listdir("/proc/self/task")) > 1:
            return
        limits = resource.getrlimit(resource.RLIMIT_NOFILE)
        resource.setrlimit(resource.RLIMIT_NOFILE, (limits[1], limits[1]))
        try:
            fcntl.fcntl(file, fcntl.F_DUPFD_CLOEXEC, 1024)  # stays open, so that forked children have the room too
        finally:
            resource.setrlimit(resource.RLIMIT_NOFILE, limits)


def _load_arrow(error: ImportError) -> None:
    """The module looks for Arrow's libraries in the pyarrow beside this package. Any other must load them first."""
    import re

    missing = re.search(r"(?:libarrow|libparquet)\w*\.so\.(\d+)(\d\d)", str(error))
    if not missing:
        raise error
    import pyarrow

    wanted = [str(int(number)) for number in missing.groups()]
    if pyarrow.__version__.split(".")[:2] != wanted:
        raise ImportError(
            f"This build of Corvane needs pyarrow {'.'.join(wanted)}, "
            f"but {pyarrow.__path__[0]} has {pyarrow.__version__}"
        ) from error
    import pyarrow.compute
    import pyarrow.flight
    import pyarrow.parquet  # noqa: F401


_make_room_for_files()
try:
    from . import _core
except ImportError as error:
    if "ISA level" in str(error):
        raise ImportError("This build of Corvane needs a processor with AVX2 and FMA (x86-64-v3)") from error
    _load_arrow(error)
    from . import _core

CorvStorage = _core.CorvStorage
ScheduledHandle = _core.ScheduledHandle
__version__ = _core.__version__
execute_scheduled = _core.execute_scheduled
execute_scheduled_batch = _core.execute_scheduled_batch
get_scheduler_status = _core.get_scheduler_status
init_query_scheduler = _core.init_query_scheduler
start_flight_server = _core.start_flight_server
start_pg_server = _core.start_pg_server
submit_scheduled = _core.submit_scheduled
__all__ = [
    "CorvStorage",
    "ScheduledHandle",
    "execute_scheduled",
    "execute_scheduled_batch",
    "get_scheduler_status",
    "init_query_scheduler",
    "start_flight_server",
    "start_pg_server",
    "submit_scheduled",
]
