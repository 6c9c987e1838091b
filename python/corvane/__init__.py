"""Corvane, an embedded analytical database."""

try:
    from . import _core
except ImportError as error:
    if "ISA level" in str(error):
        raise ImportError("This build of Corvane needs a processor with AVX2 and FMA (x86-64-v3)") from error
    if not any(library in str(error) for library in ("libarrow", "libparquet")):
        raise
    # The module looks for Arrow's libraries in the pyarrow beside this package. Any other pyarrow must load them first.
    import pyarrow.compute
    import pyarrow.parquet  # noqa: F401

    from . import _core

CorvStorage = _core.CorvStorage
__version__ = _core.__version__
__all__ = ["CorvStorage"]
