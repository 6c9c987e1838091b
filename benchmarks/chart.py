"""Draws the ratios of a run of the benchmarks: a row for each area, a dot for each line."""

import math
from html import escape
from pathlib import Path

LEFT, WIDTH, ROW, TOP = 130, 640, 26, 66
FASTER, SLOWER = "#2f7d5b", "#c4572e"


def draw(areas: dict[str, dict[str, float]], path: Path) -> None:
    """`areas` has each line's ratio: Corvane's time divided by that of the best peer."""
    every = [ratio for ratios in areas.values() for ratio in ratios.values()]
    # Powers of two that hold every dot.
    first, last = math.floor(math.log2(min([*every, 0.5]))), math.ceil(math.log2(max([*every, 2])))

    def place(ratio: float) -> float:
        return LEFT + WIDTH * (math.log2(ratio) - first) / (last - first)

    def text(x: float, y: float, content: str, more: str = "") -> str:
        return f'<text x="{x:.1f}" y="{y}" {more}>{escape(content)}</text>'

    bottom = TOP + ROW * len(areas)
    wins = sum(ratio <= 1 for ratio in every)
    parts = [
        f'<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 {LEFT + WIDTH + 30} {bottom + 16}" '
        'font-family="sans-serif" font-size="13">',
        '<rect width="100%" height="100%" fill="white"/>',
        text(LEFT, 18, "Time of Corvane divided by that of the fastest peer. Each dot is a benchmark."),
        text(place(1) - 8, 38, f"← faster: {wins}", f'text-anchor="end" fill="{FASTER}"'),
        text(place(1) + 8, 38, f"slower: {len(every) - wins} →", f'fill="{SLOWER}"'),
    ]
    for power in range(first, last + 1):
        x = place(2.0**power)
        stroke = 'stroke="#444" stroke-width="1.5"' if power == 0 else 'stroke="#ddd"'
        parts.append(f'<line x1="{x:.1f}" x2="{x:.1f}" y1="{TOP - 4}" y2="{bottom}" {stroke}/>')
        label = str(2**power) if power >= 0 else f"1/{2**-power}"
        parts.append(text(x, TOP - 10, label, 'text-anchor="middle" fill="#666" font-size="11"'))
    for row, (area, ratios) in enumerate(areas.items()):
        y = TOP + ROW * (row + 0.5)
        parts.append(text(LEFT - 14, y + 4, area.replace("_", " "), 'text-anchor="end"'))
        for name, ratio in ratios.items():
            parts.append(
                f'<circle cx="{place(ratio):.1f}" cy="{y}" r="5" fill="{FASTER if ratio <= 1 else SLOWER}" '
                f'fill-opacity="0.6"><title>{escape(name)}: {ratio:.2f}</title></circle>'
            )
    path.write_text("\n".join([*parts, "</svg>", ""]))
