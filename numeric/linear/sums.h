// Building blocks of the numerical kernels in this folder.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "host/api/interruption.h"

namespace zolt {

// Index of the first element of row i in a packed matrix.
constexpr std::int64_t PackedRow(std::int64_t i) { return i * (i + 1) / 2; }
// Index of an element of its lower triangle: column <= row.
constexpr std::size_t PackedPlace(std::size_t row, std::size_t column) {
  return row * (row + 1) / 2 + column;
}

// Call this between the steps of a factorization, each of which processes a matrix with this many columns:
// the client of a large request may have disconnected.
inline void CheckBetweenSteps(std::int64_t columns) {
  constexpr std::int64_t kMany = 64;
  if (columns >= kMany) CheckInterruption();
}

// The sum of term(k) for first <= k < end. Its partial sums fill the lanes of a vector register.
template <typename Term>
inline double SumOver(std::int64_t first, std::int64_t end, Term term) {
  constexpr int kLanes = 8;
  double total = 0;
  std::int64_t k = first;
  if (end - first >= kLanes) {
    double lanes[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) lanes[lane] = term(k + lane);
    for (k += kLanes; k + kLanes <= end; k += kLanes) {
      for (int lane = 0; lane < kLanes; ++lane) lanes[lane] += term(k + lane);
    }
    for (const double lane : lanes) total += lane;
  }
  for (; k < end; ++k) total += term(k);
  return total;
}

// Row i of a packed symmetric matrix: stored in the row up to the diagonal, then in column i. For a
// lower-triangular matrix these are a row of L and a row of L'.
struct PackedLine {
  const double* row;
  std::int64_t i;

  double Along(std::int64_t k) const { return row[k]; }
  double Down(std::int64_t k) const { return row[PackedRow(k) - PackedRow(i) + i]; }
};

// The dot product of a line with y(k), for first <= k < end.
template <typename Vector>
inline double DotLine(const PackedLine& line, std::int64_t first, std::int64_t end, Vector y) {
  const std::int64_t turn = std::clamp(line.i + 1, first, std::max(first, end));
  return SumOver(first, turn, [&](std::int64_t k) { return line.Along(k) * y(k); }) +
         SumOver(turn, end, [&](std::int64_t k) { return line.Down(k) * y(k); });
}

}  // namespace zolt
