#include "numeric/statistics/pair_sums.h"

#include <cblas.h>

#include <algorithm>
#include <array>
#include <cstdint>

#include "host/api/clones.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Sums and squares of each variable.
struct ColumnTotals {
  double* sums;
  double* squares;
};

ZOLT_CLONES bool IsComplete(const double* values, std::size_t count) {
  std::size_t isMissing = 0;
  for (std::size_t i = 0; i < count; ++i) isMissing |= values[i] != values[i];
  return isMissing == 0;
}

// Some neighbours, whose totals fit into registers.
template <std::size_t kMany>
[[gnu::always_inline]] inline void AddNeighbours(const double* values, const double* end,
                                                 std::size_t variables, const ColumnTotals& totals) {
  std::array<double, kMany> sums, squares;
  std::copy_n(totals.sums, kMany, sums.begin());
  std::copy_n(totals.squares, kMany, squares.begin());
  for (; values < end; values += variables) {
    for (std::size_t i = 0; i < kMany; ++i) {
      sums[i] += values[i];
      squares[i] += values[i] * values[i];
    }
  }
  std::ranges::copy(sums, totals.sums);
  std::ranges::copy(squares, totals.squares);
}

ZOLT_CLONES void AddComplete(const double* values, std::size_t count, std::size_t variables,
                             ColumnTotals totals) {
  const double* const end = values + count;
  std::size_t i = 0;
  const auto next = [&] { return ColumnTotals{totals.sums + i, totals.squares + i}; };
  for (; i + 4 <= variables; i += 4) AddNeighbours<4>(values + i, end, variables, next());
  for (; i + 2 <= variables; i += 2) AddNeighbours<2>(values + i, end, variables, next());
  for (; i < variables; ++i) AddNeighbours<1>(values + i, end, variables, next());
}

// Adds the complete observations up and puts them in front. Tells how many values they have.
ZOLT_CLONES std::size_t TakeComplete(double* values, std::size_t count, std::size_t variables,
                                     ColumnTotals totals) {
  if (IsComplete(values, count)) {
    AddComplete(values, count, variables, totals);
    return count;
  }
  std::vector<double> others;
  double* end = values;
  for (double *from = values, *last = values + count; from != last; from += variables) {
    bool isMissing = false;
    for (std::size_t i = 0; i < variables; ++i) isMissing |= from[i] != from[i];
    if (isMissing) {
      others.insert(others.end(), from, from + variables);
      continue;
    }
    for (std::size_t i = 0; i < variables; ++i) {
      totals.sums[i] += from[i];
      totals.squares[i] += from[i] * from[i];
    }
    if (end != from) std::copy_n(from, variables, end);
    end += variables;
  }
  std::ranges::copy(others, end);
  return static_cast<std::size_t>(end - values);
}

}  // namespace

PairSums::PairSums(std::size_t variableCount)
    : variables(variableCount), whole(kMatrices * variables * variables), sums(whole + 2 * variables + 1) {}

void PairSums::Add(std::span<double> values) {
  if (values.empty()) return;
  double* const totals = sums.data() + whole;
  const std::size_t complete =
      TakeComplete(values.data(), values.size(), variables, {totals, totals + variables});
  totals[2 * variables] += static_cast<double>(complete / variables);
  if (complete < values.size()) AddIncomplete(values.subspan(complete));
  const auto order = static_cast<std::int32_t>(variables);
  const auto rows = static_cast<std::int32_t>(values.size() / variables);
  cblas_dsyrk(CblasRowMajor, CblasLower, CblasTrans, order, rows, 1, values.data(), order, 1, At(kProducts),
              order);
}

// What a variable adds to a pair depends on whether the other one is there: a product with 0 or 1.
void PairSums::AddIncomplete(std::span<double> values) {
  std::vector<double> isThere(values.size()), squares(values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    isThere[i] = !IsMissing(values[i]);
    if (IsMissing(values[i])) values[i] = 0;
    squares[i] = values[i] * values[i];
  }
  const auto order = static_cast<std::int32_t>(variables);
  const auto rows = static_cast<std::int32_t>(values.size() / variables);
  const auto add = [&](const double* factor, Matrix matrix) {
    cblas_dgemm(CblasRowMajor, CblasTrans, CblasNoTrans, order, order, rows, 1, factor, order, isThere.data(),
                order, 1, At(matrix), order);
  };
  add(isThere.data(), kCounts);
  add(values.data(), kSums);
  add(squares.data(), kSquares);
}

void PairSums::Merge(const PairSums& other) {
  for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += other.sums[i];
}

PairSums::Pair PairSums::Of(std::size_t x, std::size_t y) const {
  const double* const totals = sums.data() + whole;
  const double* const squares = totals + variables;
  return {.n = totals[2 * variables] + Of(kCounts, x, y),
          .x = totals[x] + Of(kSums, x, y),
          .y = totals[y] + Of(kSums, y, x),
          .xx = squares[x] + Of(kSquares, x, y),
          .yy = squares[y] + Of(kSquares, y, x),
          .xy = Of(kProducts, x, y)};
}

}  // namespace zolt
