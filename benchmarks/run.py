"""Runs the benchmarks, and prints each engine's time and the ratio of Corvane's to that of the best peer.

A full run also draws docs/benchmarks.svg.
"""

import argparse
import importlib
import sys
import tempfile
from pathlib import Path

import chart
from harness import Bench, run_line

sys.path.append(str(Path(__file__).parents[1] / "tests"))  # for the hooks into the engine, and the file formats

AREAS = sorted({path.stem for path in Path(__file__).parent.glob("*.py")} - {"run", "harness", "chart"})


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("areas", nargs="*", help=f"some of {', '.join(AREAS)}; all by default")
    parser.add_argument("-k", default="", metavar="TEXT", help="only the lines whose name contains this")
    parser.add_argument("--scale", type=float, default=1.0, help="a factor for all sizes")
    parser.add_argument("--cpu", action="store_true", help="processor time, which a busy machine disturbs less")
    options = parser.parse_args()

    wrong_answers, ratios = 0, {}
    for area in options.areas or AREAS:
        lines = [line for line in importlib.import_module(area).LINES if options.k.lower() in line.name.lower()]
        if lines:
            print(f"\n{area}")
        with tempfile.TemporaryDirectory(prefix="corvane-bench-") as directory:
            bench = Bench(Path(directory), options.scale)
            for line in lines:
                seconds, differing = run_line(line, bench, options.cpu)
                times = "  ".join(f"{engine} {1000 * value:.1f} ms" for engine, value in seconds.items())
                ratio = seconds.pop("corvane") / min(seconds.values())
                ratios.setdefault(area, {})[line.name] = ratio
                verdict = "ok  " if ratio <= line.bar else "SLOW"
                remark = f"  ANSWER DIFFERS from {', '.join(differing)}" if differing else ""
                print(f"  {line.name:<66} {ratio:5.2f} × (bar {line.bar:.2f}) {verdict}  {times}{remark}", flush=True)
                wrong_answers += bool(differing)
    if not options.areas and not options.k and options.scale == 1:
        chart.draw(ratios, Path(__file__).parents[1] / "docs" / "benchmarks.svg")
    return 1 if wrong_answers else 0


if __name__ == "__main__":
    sys.exit(main())
