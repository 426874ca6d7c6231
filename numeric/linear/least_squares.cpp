/*
 * Fits a linear model from the packed products of its columns, whose last row and column, with
 * index `columns`, belong to the response. Sweeping a column makes it part of the fit, and the
 * last element becomes the sum of squares that is left. SweepAroundClass is tried first; if it
 * declines, SweepInOrder expands the matrix and sweeps range by range. Both record in `flags`
 * which columns got an estimate. What depends on the original products is read before sweeping,
 * and the coefficients of dependent columns are saved before their elements are cleared.
 */
#include "numeric/linear/least_squares.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/class_sweep.h"
#include "numeric/linear/shifted_columns.h"
#include "numeric/linear/sweep.h"

namespace zolt {
namespace {

constexpr double kSumRounding = 1e-15;  // relative precision of a sum of squares, at best
constexpr double kLeastSum = 1e-292;    // smallest sum of squares with full precision

// Sets the elements of a column without an estimate to 0.
void Clear(LinearFit& fit, std::int32_t column) {
  // The bound includes the response, so that the coefficient of the column becomes 0 too.
  fit.shape.ForPartners(column, fit.columns + 1, [&](std::int64_t other) { fit.Element(other, column) = 0; });
}

// `squares` are the sums of squares of all columns. A coefficient that looks like a rounding error may be
// significant if it applies to a column with large values.
void SaveCoefficients(LinearFit& fit, std::int32_t column, std::span<const double> squares,
                      const LevelCoefficients& ofLevels) {
  const double scale = squares[static_cast<std::size_t>(column)];
  DependentColumn dependent{column, std::vector<double>(static_cast<std::size_t>(column))};
  const double tolerance = kNoError * (scale > 0 ? scale : 1);
  const auto keep = [&](std::int64_t other, double share) {
    const auto place = static_cast<std::size_t>(other);
    // The second condition measures what the term adds to the sum of squares: a share of 1e-9 of a
    // column with squares of 1e20 still adds 1e-18 * 1e20 = 100.
    const bool counts = std::abs(share) > tolerance || share * share * squares[place] > tolerance;
    if (fit.isEstimated[place] == '1' && counts) dependent.coefficients[place] = share;
  };
  fit.shape.ForPartners(column, column, [&](std::int64_t other) { keep(other, fit.Element(column, other)); });
  if (const auto its = ofLevels.find(column); its != ofLevels.end()) {
    for (std::size_t i = 0; i < its->second.size(); ++i) {
      if (its->second[i] != 0) keep(static_cast<std::int64_t>(i), its->second[i]);
    }
  }
  fit.dependentColumns.push_back(std::move(dependent));
}

// Converts the matrix to one with elements for all pairs of columns, which sweeping single columns requires.
void Fill(LinearFit& fit) {
  if (fit.shape.apart.count == 0) return;
  const std::vector<double> products = std::move(fit.matrix);
  // The old shape is needed to read the old products, while the fit gets the default one, without
  // a part that is stored separately.
  const PackedShape shape = std::exchange(fit.shape, {});
  const auto size = static_cast<std::size_t>(PackedRow(fit.columns + 1));
  fit.matrix.clear();
  ReserveMemory(fit.matrix, size);
  for (std::int32_t i = 0; i <= fit.columns; ++i) {
    for (std::int32_t j = 0; j <= i; ++j) fit.matrix.push_back(shape.Get(products, i, j));
  }
}

// Sweeps the wanted columns one after the other.
void SweepInOrder(LinearFit& fit, const LeastSquaresProblem& problem, std::span<const ColumnRange> wanted,
                  std::string& flags) {
  // This may reallocate the matrix, so it must precede taking the pointer to its data.
  Fill(fit);
  SweepObject object({.n = fit.columns + 1,
                      .threads = problem.threads,
                      .matrix = fit.matrix.data(),
                      .eps = kSingular,
                      .flags = flags.data()});
  for (ColumnRange range : wanted) {
    // The intercept is swept alone, because just after it the last element is the total sum of
    // squares around the mean. A range of columns 0 to 3 continues with 1 to 3.
    if (problem.hasIntercept && range.first == 0 && range.count > 0) {
      object.Sweep(0, 1);
      fit.totalSS = std::max(fit.matrix.back(), 0.0);
      range = {1, range.count - 1};
    }
    object.Sweep(range.first, range.End());
  }
}

}  // namespace

LinearFit FitLeastSquares(LeastSquaresProblem problem, std::span<const ColumnRange> wanted) {
  const std::int32_t n = problem.columns;
  LinearFit fit;
  fit.columns = n;
  fit.variation = VariationOf(problem);
  const double ofResponse = fit.variation.back();
  fit.variation.pop_back();
  fit.matrix = std::move(problem.products);
  fit.shape = problem.shape;
  std::string flags(static_cast<std::size_t>(n) + 1, '0');
  std::vector<double> diagonal;
  // Sweeping overwrites the diagonal, which later serves as the scale for tolerances.
  for (std::int32_t i = 0; i < n; ++i) diagonal.push_back(fit.Element(i, i));
  const double uncorrected = fit.matrix.back();
  // Squares of tiny responses underflow: 1e-170 squared is 0, though its products with other
  // columns may not be. A response of zeros isn't lost, as its whole row is 0.
  const bool isLost =
      uncorrected < kLeastSum &&
      std::any_of(fit.matrix.begin() + fit.shape.Row(n), fit.matrix.end(), [](double x) { return x != 0; });
  fit.totalSS = uncorrected;
  const double sum = fit.Element(n, 0);
  LevelCoefficients ofLevels;
  if (!SweepAroundClass(fit, wanted, flags, ofLevels, problem.threads)) {
    SweepInOrder(fit, problem, wanted, flags);
  } else if (problem.hasIntercept && flags[0] == '1') {
    // For responses 1, 2, 3 this is 14 - 6 * (6 / 3) = 2. Dividing first avoids overflow of the
    // squared sum.
    fit.totalSS = std::max(uncorrected - sum * (sum / diagonal[0]), 0.0);
  }
  const auto movesTotal = [n](const ColumnShift& shift) { return shift.column == n || shift.column == 0; };
  if (std::ranges::any_of(problem.shifts, movesTotal)) fit.totalSS = ofResponse;
  fit.isEstimated = flags.substr(0, static_cast<std::size_t>(n));
  fit.rank = static_cast<std::int32_t>(std::ranges::count(fit.isEstimated, '1'));
  if (uncorrected > 0) fit.leastLeft = fit.matrix.back() / uncorrected;
  for (std::int32_t i = 0; i < n; ++i) {
    const auto place = static_cast<std::size_t>(i);
    // The part of a column's squares that the other estimated ones don't explain: with a variance
    // of 0.5 and original squares of 10 it is 1 / 5 = 0.2.
    if (flags[place] == '1') fit.leastLeft = std::min(fit.leastLeft, 1 / (fit.Variance(i) * diagonal[place]));
  }
  // A remainder below this is taken for rounding error, including a negative one, and the fit for
  // perfect.
  const double rounding = std::max(kNoError * std::min(uncorrected, 1.0), kSumRounding * uncorrected);
  const bool isPerfect = fit.matrix.back() < rounding;
  if (isPerfect) fit.matrix.back() = 0;
  if (isLost) fit.matrix.back() = fit.totalSS = kMissing;
  fit.errorSS = fit.matrix.back();

  // Must precede Clear, which zeroes the elements that the coefficients are read from.
  for (const ColumnRange& range : wanted) {
    for (std::int32_t i = range.first; i < range.End(); ++i) {
      if (fit.isEstimated[static_cast<std::size_t>(i)] == '0') SaveCoefficients(fit, i, diagonal, ofLevels);
    }
  }
  for (std::int32_t i = 0; i < n; ++i) {
    if (fit.isEstimated[static_cast<std::size_t>(i)] == '0') Clear(fit, i);
  }
  Unshift(fit, problem.shifts, fit.rank > 0 ? problem.responseShift : 0);
  // Infinite sums make the results unknown.
  const auto check = [](double& value) { value = std::isfinite(value) ? value : kMissing; };
  std::for_each(fit.matrix.begin() + fit.shape.Row(n), fit.matrix.end(), check);
  check(fit.totalSS);
  check(fit.errorSS);
  return fit;
}

// Sweeps all columns as a single range, which is built before `problem` is moved from.
LinearFit FitLeastSquares(LeastSquaresProblem problem) {
  const ColumnRange all{0, problem.columns};
  return FitLeastSquares(std::move(problem), std::span(&all, 1));
}

}  // namespace zolt
