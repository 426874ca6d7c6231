/*
 * Finds the spread of shifted columns from the cross-products alone, without the data, and zeroes
 * all products of a column whose spread is mere rounding.
 */
#include "numeric/linear/constant_columns.h"

#include <algorithm>
#include <vector>

namespace zolt {

void ClearRoundingErrors(LeastSquaresProblem& problem, std::span<const ColumnShift> shifts) {
  if (!problem.hasIntercept) return;
  const auto at = [&](std::int64_t i, std::int64_t j) -> double& {
    return problem.products[problem.shape.Place(i, j)];
  };
  const double weight = at(0, 0);
  if (!(weight > 0)) return;
  const auto clear = [&](std::int32_t column, double shift) {
    if (!std::isnormal(at(column, column))) return;  // the squares of tiny numbers tell nothing
    // With weight 4, sum 2 and sum of squares 5 the mean is 0.5 and the variance 1.25 - 0.25 = 1.
    const double mean = at(column, 0) / weight, square = at(column, column) / weight - mean * mean;
    // Rounding can make the variance slightly negative. The shift is added back to compare with
    // the size of the unshifted values.
    if (!IsRoundingError(std::sqrt(std::max(square, 0.0)), shift + mean)) return;
    problem.shape.ForPartners(column, problem.columns + 1,
                              [&](std::int64_t other) { at(column, other) = 0; });
  };
  // Columns that are shifted by levels differ between these.
  std::vector<bool> vary(static_cast<std::size_t>(problem.columns) + 1);
  for (const ColumnShift& shift : shifts) {
    if (shift.base != 0) vary[static_cast<std::size_t>(shift.column)] = true;
  }
  for (const auto& [column, base, size] : shifts) {
    // Clearing column 0 would erase the intercept's own products.
    if (column != 0 && !vary[static_cast<std::size_t>(column)]) clear(column, size);
  }
  if (problem.responseShift != 0 && !vary.back()) clear(problem.columns, problem.responseShift);
}

}  // namespace zolt
