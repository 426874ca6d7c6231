#include "numeric/linear/least_squares.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

constexpr double kSingular = 1.110223024625157e-9;
constexpr double kNoError = 1.110223024625157e-12;
constexpr double kRounding = 1e-15;  // of a sum of squares, at best

double& At(std::vector<double>& matrix, std::int64_t row, std::int64_t column) {
  return matrix[static_cast<std::size_t>(PackedRow(std::max(row, column)) + std::min(row, column))];
}

std::vector<double> VariationOf(LeastSquaresProblem& problem) {
  std::vector<double> variation;
  const double rows = problem.columns > 0 ? problem.products.front() : 0;
  for (std::int32_t i = 0; i < problem.columns; ++i) {
    double sum = At(problem.products, i, i);
    if (problem.hasIntercept && i > 0 && rows > 0) {
      const double first = At(problem.products, i, 0);
      sum = std::max(sum - first * first / rows, 0.0);
    }
    variation.push_back(sum);
  }
  return variation;
}

// Leaves nothing of a column that has no estimate.
void Clear(LinearFit& fit, std::int32_t column) {
  std::fill_n(fit.matrix.begin() + PackedRow(column), column + 1, 0.0);
  for (std::int32_t row = column + 1; row <= fit.columns; ++row) At(fit.matrix, row, column) = 0;
}

void KeepShares(LinearFit& fit, std::int32_t column, double scale) {
  ExplainedColumn explained{column, std::vector<double>(static_cast<std::size_t>(column))};
  const double tolerance = kNoError * (scale > 0 ? scale : 1);
  for (std::int32_t j = 0; j < column; ++j) {
    const double share = At(fit.matrix, column, j);
    if (fit.isEstimated[static_cast<std::size_t>(j)] == '1' && std::abs(share) > tolerance) {
      explained.shares[static_cast<std::size_t>(j)] = share;
    }
  }
  fit.explained.push_back(std::move(explained));
}

// Turns the fit of columns that were shifted into that of the columns themselves. Only the intercept and what
// depends on it are others.
void Unshift(LinearFit& fit, const std::vector<double>& shifts) {
  const std::int32_t n = fit.columns;
  std::vector<double> moves(static_cast<std::size_t>(n));
  for (std::int32_t i = 0; i < n; ++i) {
    moves[static_cast<std::size_t>(i)] = zvdots1(fit.matrix.data() + PackedRow(i), i, shifts.data(), n);
  }
  At(fit.matrix, 0, 0) += hzinner(shifts.data(), moves.data(), n) - 2 * moves[0];
  for (std::int32_t i = 1; i < n; ++i) At(fit.matrix, i, 0) -= moves[static_cast<std::size_t>(i)];
  At(fit.matrix, n, 0) += shifts.back() - hzinner(shifts.data(), fit.Estimates().data(), n);
  for (ExplainedColumn& each : fit.explained) {
    if (each.column == 0) continue;
    each.shares[0] += shifts[static_cast<std::size_t>(each.column)] -
                      hzinner(shifts.data(), each.shares.data(), each.column);
  }
}

}  // namespace

LinearFit FitLeastSquares(LeastSquaresProblem problem, std::span<const ColumnRange> wanted) {
  const std::int32_t n = problem.columns;
  LinearFit fit;
  fit.columns = n;
  fit.variation = VariationOf(problem);
  fit.matrix = std::move(problem.products);
  std::string flags(static_cast<std::size_t>(n) + 1, '0');
  SweepObject object({.n = n + 1,
                      .threads = problem.threads,
                      .matrix = fit.matrix.data(),
                      .eps = kSingular,
                      .flags = flags.data()});

  std::vector<double> diagonal;
  for (std::int32_t i = 0; i < n; ++i) diagonal.push_back(At(fit.matrix, i, i));
  const double uncorrected = fit.matrix.back();
  fit.totalSS = uncorrected;
  for (ColumnRange range : wanted) {
    if (problem.hasIntercept && range.first == 0 && range.count > 0) {
      object.Sweep(0, 1);
      fit.totalSS = std::max(fit.matrix.back(), 0.0);
      range = {1, range.count - 1};
    }
    object.Sweep(range.first, range.End());
  }
  fit.isEstimated = flags.substr(0, static_cast<std::size_t>(n));
  fit.rank = static_cast<std::int32_t>(std::ranges::count(fit.isEstimated, '1'));
  const bool isPerfect = fit.matrix.back() < std::max(kNoError, kRounding * uncorrected);
  if (isPerfect) fit.matrix.back() = 0;
  fit.errorSS = fit.matrix.back();

  for (const ColumnRange& range : wanted) {
    for (std::int32_t i = range.first; i < range.End(); ++i) {
      const auto place = static_cast<std::size_t>(i);
      if (fit.isEstimated[place] == '0') KeepShares(fit, i, diagonal[place]);
    }
  }
  for (std::int32_t i = 0; i < n; ++i) {
    if (fit.isEstimated[static_cast<std::size_t>(i)] == '0') Clear(fit, i);
  }
  const bool isShifted = !problem.shifts.empty() && fit.rank > 0 && fit.isEstimated[0] == '1';
  if (isShifted) Unshift(fit, problem.shifts);
  // Of sums that are infinite nothing is known.
  const auto check = [](double& value) { value = std::isfinite(value) ? value : kMissing; };
  std::for_each(fit.matrix.begin() + PackedRow(n), fit.matrix.end(), check);
  check(fit.totalSS);
  check(fit.errorSS);
  return fit;
}

LinearFit FitLeastSquares(LeastSquaresProblem problem) {
  const ColumnRange all{0, problem.columns};
  return FitLeastSquares(std::move(problem), std::span(&all, 1));
}

}  // namespace zolt
