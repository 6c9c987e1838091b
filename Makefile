# Every target does the set-up that it lacks.

PYTHON ?= python3
# OFF compiles file by file: slower from nothing, faster after an edit.
UNITY ?= ON
VENV := $(CURDIR)/.venv
export PATH := $(VENV)/bin:$(PATH)

# $(call install,build directory,further settings): an editable install whose build tree also holds the C++ tests.
install = pip install --quiet --disable-pip-version-check --no-build-isolation --no-deps --editable . \
	--config-settings build-dir=$(1) --config-settings cmake.define.CORVANE_TESTS=ON \
	--config-settings cmake.define.CMAKE_UNITY_BUILD=$(UNITY) $(2)

# $(call install_group,name): the Python packages of a dependency group of pyproject.toml.
install_group = $(VENV)/bin/pip install --quiet --disable-pip-version-check --group $(1)

.PHONY: quickstart test bench format check-format sanitize races debug small wheel build setup

quickstart: build
	python examples/quickstart.py

test: build
	tools/check-source
	build/engine_tests
	python -m pytest -n auto $(ARGS)

bench: build
	@$(call install_group,bench)
	python benchmarks/run.py $(ARGS)

format: setup
	git ls-files '*.h' '*.cc' | xargs clang-format -i
	ruff check --quiet --fix .
	ruff format --quiet .

check-format: setup
	git ls-files '*.h' '*.cc' | xargs clang-format --dry-run --Werror
	ruff check --quiet .
	ruff format --quiet --check .

# Carries TBB, ICU and PCRE2, and takes Arrow from the pyarrow beside it. Which instructions the module needs, it checks
# itself. The next `make build` brings the test hooks back.
wheel: build
	@$(call install_group,wheel)
	rm -rf dist
	pip wheel --quiet --disable-pip-version-check --no-build-isolation --no-deps --wheel-dir dist/plain \
		--config-settings build-dir=build --config-settings cmake.define.CORVANE_TESTS=OFF .
	LD_LIBRARY_PATH="$$(python -c 'import os, pyarrow; print(os.path.dirname(pyarrow.__file__))')" \
		auditwheel repair --disable-isa-ext-check --exclude 'libarrow*' --exclude 'libparquet*' --wheel-dir dist dist/plain/*.whl
	rm -r dist/plain

# Arrow's own pool would hide every fault in a buffer or a working vector. Python never frees all that it holds, so only
# the C++ tests look for leaks. Guarded frames are several times as large, so the deepest queries need a larger stack.
# The next `make build` installs the ordinary module again.
sanitize: export ARROW_DEFAULT_MEMORY_POOL = system
sanitize: setup
	$(call install,build-sanitize,--config-settings cmake.define.CORVANE_SANITIZE=ON)
	build-sanitize/engine_tests
	ulimit -Ss 65536; LD_PRELOAD="$$(g++ -print-file-name=libasan.so) $$(g++ -print-file-name=libstdc++.so)" \
	ASAN_OPTIONS=detect_leaks=0:allocator_may_return_null=1 python -m pytest -n auto $(ARGS)

# Data races, in the C++ tests and in those Python tests that use threads. A race ends the process. So does an import of
# Polars or DuckDB, which can't be loaded beside the sanitizer. Deadlocks aren't looked for, since a fork holds more locks
# than that search can follow, nor threads that are left, as some tests leave a server, nor odd uses of a mutex, since it
# misses some calls of Arrow's.
races: export ARROW_DEFAULT_MEMORY_POOL = system
races: export TSAN_OPTIONS = halt_on_error=1 die_after_fork=0 detect_deadlocks=0 \
	report_thread_leaks=0 report_mutex_bugs=0 suppressions=$(CURDIR)/tools/thread-sanitizer.supp
races: setup
	$(call install,build-threads,--config-settings cmake.define.CORVANE_SANITIZE=thread)
	build-threads/engine_tests
	LD_PRELOAD="$$(g++ -print-file-name=libtsan.so) $$(g++ -print-file-name=libstdc++.so)" \
	python -m pytest -n auto $(or $(ARGS),$(shell grep -lrE 'Thread|threading' tests/python | xargs grep -LE 'import (polars|duckdb)'))

# Without optimisation, for a debugger, and with DCHECK on. The next `make build` installs the ordinary module again.
debug: setup
	$(call install,build-debug,--config-settings cmake.build-type=Debug)

# The algorithms for large tables begin at sizes that small tests reach: here the random tests, or those of ARGS.
small: setup
	$(call install,build-small,--config-settings cmake.define.CORVANE_SMALL_SIZES=ON --config-settings build.targets=_core)
	python -m pytest -n auto -m "not sizes" $(or $(ARGS),$(shell grep -lrE 'Random|random\.seed|default_rng' tests/python))

build: setup
	@echo "Building Corvane; the first time this takes some minutes."
	@$(call install,build)

setup:
	@tools/install-packages
	@test -x $(VENV)/bin/pip || $(PYTHON) -m venv $(VENV)
	@cmp -s pyproject.toml $(VENV)/pyproject.toml || { \
		echo "Installing Python packages into .venv" && \
		$(VENV)/bin/pip install --quiet --disable-pip-version-check 'pip>=25.1' && \
		$(call install_group,test) && cp pyproject.toml $(VENV); }
