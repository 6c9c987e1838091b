"""Draws the ratios of a run of the benchmarks: a row for each area, a dot for each line."""

import math
from html import escape
from pathlib import Path

LEFT, WIDTH, ROW, TOP = 150, 620, 26, 56
LEAST, GREATEST = 1 / 64, 4
FASTER, SLOWER = "#2f7d5b", "#c4572e"


def place(ratio: float) -> float:
    """On a logarithmic axis, whose ends also take what lies beyond them."""
    share = math.log(min(max(ratio, LEAST), GREATEST) / LEAST) / math.log(GREATEST / LEAST)
    return LEFT + WIDTH * share


def draw(areas: dict[str, dict[str, float]], path: Path) -> None:
    """`areas` has each line's ratio: Corvane's time divided by that of the best peer."""
    bottom = TOP + ROW * len(areas)
    parts = [
        f'<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 {LEFT + WIDTH + 30} {bottom + 16}" '
        'font-family="sans-serif" font-size="13">',
        '<rect width="100%" height="100%" fill="white"/>',
        f'<text x="{LEFT}" y="18">Time of Corvane divided by that of the best peer: each dot is a benchmark</text>',
    ]
    for power in range(-6, 3):
        x, ratio = place(2.0**power), f"{2**power}" if power >= 0 else f"1/{2**-power}"
        stroke = 'stroke="#444" stroke-width="1.5"' if power == 0 else 'stroke="#ddd"'
        parts.append(f'<line x1="{x:.1f}" x2="{x:.1f}" y1="{TOP - 8}" y2="{bottom}" {stroke}/>')
        parts.append(f'<text x="{x:.1f}" y="{TOP - 14}" text-anchor="middle" fill="#666">{ratio}</text>')
    for row, (area, ratios) in enumerate(areas.items()):
        y = TOP + ROW * (row + 0.5)
        parts.append(f'<text x="{LEFT - 14}" y="{y + 4}" text-anchor="end">{escape(area.replace("_", " "))}</text>')
        for name, ratio in ratios.items():
            parts.append(
                f'<circle cx="{place(ratio):.1f}" cy="{y}" r="5" fill="{FASTER if ratio <= 1 else SLOWER}" '
                f'fill-opacity="0.6"><title>{escape(name)}: {ratio:.2f}</title></circle>'
            )
    path.write_text("\n".join([*parts, "</svg>", ""]))
