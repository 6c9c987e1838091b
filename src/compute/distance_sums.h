// Sums over two vectors, coordinate by coordinate: the one loop behind every distance.
//
// Coordinate i goes into running sum i % 16. These are added up in a fixed order, and then the coordinates after the
// last whole block of 16, one by one. So no result depends on how many rows and queries are worked on side by side.
#pragma once

#include <array>
#include <cmath>

#include "base/lanes.h"

namespace corvane {

struct Products {
  static Lanes add(Lanes sums, Lanes row, Lanes query) { return fused(row, query, sums); }
  static float add(float sum, float row, float query) { return sum + row * query; }
  static float total(Lanes low, Lanes high) {
    const auto halves = [](Lanes lanes) {
      return __builtin_shufflevector(lanes, lanes, 0, 1, 2, 3) + __builtin_shufflevector(lanes, lanes, 4, 5, 6, 7);
    };
    const auto sums = halves(low) + halves(high);
    return (sums[0] + sums[1]) + (sums[2] + sums[3]);
  }
};

struct SquaredGaps : Products {
  static Lanes add(Lanes sums, Lanes row, Lanes query) { return fused(row - query, row - query, sums); }
  static float add(float sum, float row, float query) { return sum + (row - query) * (row - query); }
};

// Four coordinates are added up first; lanes 0 and 4 hold the running sums.
struct Gaps {
  static Lanes add(Lanes sums, Lanes row, Lanes query) {
    const Lanes gaps = magnitude(row - query);
    const Lanes two = gaps + __builtin_shufflevector(gaps, gaps, 1, 1, 1, 1, 5, 5, 5, 5);
    const Lanes three = two + __builtin_shufflevector(gaps, gaps, 2, 2, 2, 2, 6, 6, 6, 6);
    return sums + (three + __builtin_shufflevector(gaps, gaps, 3, 3, 3, 3, 7, 7, 7, 7));
  }
  static float add(float sum, float row, float query) { return sum + std::abs(row - query); }
  static float total(Lanes low, Lanes high) { return ((low[0] + low[4]) + high[0]) + high[4]; }
};

// Passes over a gap that is NaN.
struct LargestGap {
  static Lanes add(Lanes largest, Lanes row, Lanes query) {
    const Lanes gaps = magnitude(row - query);
    return gaps > largest ? gaps : largest;
  }
  static float add(float largest, float row, float query) {
    const float gap = std::abs(row - query);
    return gap > largest ? gap : largest;
  }
  static float total(Lanes low, Lanes high) {
    float largest = 0;
    for (int lane = 0; lane < 8; ++lane) largest = std::max({largest, low[lane], high[lane]});
    return largest;
  }
};

template <size_t rows, size_t queries>
struct SumTile {
  float sums[queries][rows];
  float squares[rows];  // of the rows themselves
};

// A few rows against a few queries, all of whose sums stay in registers.
template <class Sum, bool with_squares, size_t rows, size_t queries, class Reader>
SumTile<rows, queries> sum_tile(const std::array<Reader, rows>& readers,
                                const std::array<const float*, queries>& wanted, size_t dimension) {
  Lanes running[2][queries][rows] = {}, squares[2][rows] = {};
  size_t i = 0;
  for (; i + 16 <= dimension; i += 16) {
#pragma GCC unroll 2
    for (size_t half = 0; half < 2; ++half) {
      Lanes values[rows];
#pragma GCC unroll 4
      for (size_t row = 0; row < rows; ++row) {
        values[row] = readers[row].lanes(i + 8 * half);
        if (with_squares) squares[half][row] = Products::add(squares[half][row], values[row], values[row]);
      }
#pragma GCC unroll 4
      for (size_t query = 0; query < queries; ++query) {
        const Lanes other = load<Lanes>(wanted[query] + i + 8 * half);
#pragma GCC unroll 4
        for (size_t row = 0; row < rows; ++row) {
          running[half][query][row] = Sum::add(running[half][query][row], values[row], other);
        }
      }
    }
  }
  SumTile<rows, queries> tile = {};
#pragma GCC unroll 4
  for (size_t row = 0; row < rows; ++row) {
    if (with_squares) tile.squares[row] = Products::total(squares[0][row], squares[1][row]);
#pragma GCC unroll 4
    for (size_t query = 0; query < queries; ++query) {
      tile.sums[query][row] = Sum::total(running[0][query][row], running[1][query][row]);
    }
  }
  for (; i < dimension; ++i) {
    for (size_t row = 0; row < rows; ++row) {
      const float value = readers[row][i];
      if (with_squares) tile.squares[row] = Products::add(tile.squares[row], value, value);
      for (size_t query = 0; query < queries; ++query) {
        tile.sums[query][row] = Sum::add(tile.sums[query][row], value, wanted[query][i]);
      }
    }
  }
  return tile;
}

}  // namespace corvane
