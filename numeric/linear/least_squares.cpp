#include "numeric/linear/least_squares.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/class_sweep.h"
#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

constexpr double kSumRounding = 1e-15;  // of a sum of squares, at best
constexpr double kLeastSum = 1e-292;    // of squares that have all their digits

std::vector<double> VariationOf(const LeastSquaresProblem& problem) {
  const auto at = [&](std::int64_t i, std::int64_t j) { return problem.shape.Get(problem.products, i, j); };
  std::vector<double> variation, firsts;
  for (std::int32_t i = 0; i < problem.columns; ++i) {
    variation.push_back(at(i, i));
    firsts.push_back(at(i, 0));
  }
  for (const auto& [column, base, size] : problem.shifts) {
    if (problem.hasIntercept && base == 0) continue;  // makes no difference about the mean
    const auto place = static_cast<std::size_t>(column);
    variation[place] += size * (2 * at(column, base) + size * at(base, base));
    firsts[place] += size * at(base, 0);
  }
  const double rows = problem.columns > 0 ? problem.products.front() : 0;
  for (std::size_t i = 1; i < variation.size() && problem.hasIntercept && rows > 0; ++i) {
    variation[i] = std::max(variation[i] - firsts[i] * firsts[i] / rows, 0.0);
  }
  if (problem.hasIntercept && !variation.empty()) variation[0] = 0;  // exactly
  return variation;
}

// Leaves nothing of a column that has no estimate.
void Clear(LinearFit& fit, std::int32_t column) {
  for (std::int32_t other = 0; other <= fit.columns; ++other) {
    if (!fit.shape.AreApart(other, column)) fit.Element(other, column) = 0;
  }
}

void KeepShares(LinearFit& fit, std::int32_t column, double scale, const LevelShares& ofLevels) {
  ExplainedColumn explained{column, std::vector<double>(static_cast<std::size_t>(column))};
  const double tolerance = kNoError * (scale > 0 ? scale : 1);
  for (std::int32_t j = 0; j < column; ++j) {
    const double share = fit.shape.AreApart(column, j) ? ofLevels.at(column)[static_cast<std::size_t>(j)]
                                                       : fit.Element(column, j);
    if (fit.isEstimated[static_cast<std::size_t>(j)] == '1' && std::abs(share) > tolerance) {
      explained.shares[static_cast<std::size_t>(j)] = share;
    }
  }
  fit.explained.push_back(std::move(explained));
}

// Turns the fit of columns that were shifted into that of the columns themselves. A column is its shifted
// self and so many times its base; a base without an estimate is its shares of others.
class Unshifter {
 public:
  Unshifter(LinearFit& itsFit, const std::vector<ColumnShift>& itsShifts)
      : fit(itsFit), shifts(itsShifts), explained(static_cast<std::size_t>(fit.columns)) {}

  void Run() {
    MoveShares();
    MoveEstimates();
    MoveInverse();
  }

 private:
  bool IsEstimated(std::int32_t column) const {
    return fit.isEstimated[static_cast<std::size_t>(column)] == '1';
  }

  template <typename Visit>
  void ForBase(std::int32_t base, Visit visit) const {
    if (IsEstimated(base)) return visit(static_cast<std::size_t>(base), 1.0);
    const ExplainedColumn* const its = explained[static_cast<std::size_t>(base)];
    for (std::size_t i = 0; its && i < its->shares.size(); ++i) {
      if (its->shares[i] != 0) visit(i, its->shares[i]);
    }
  }

  // Bases come before the columns that are shifted along them, so what explains them is right by then.
  void MoveShares() {
    for (ExplainedColumn& each : fit.explained) {
      std::vector<double> shares = each.shares;
      const auto add = [&](std::int32_t base, double factor) {
        ForBase(base, [&](std::size_t column, double share) { shares[column] += factor * share; });
      };
      for (const auto& [column, base, size] : shifts) {
        if (column == each.column) add(base, size);
        if (column < each.column) add(base, -size * each.shares[static_cast<std::size_t>(column)]);
      }
      each.shares = std::move(shares);
      explained[static_cast<std::size_t>(each.column)] = &each;
    }
  }

  void MoveEstimates() {
    double* const estimates = &fit.Element(fit.columns, 0);
    const std::vector<double> shifted(estimates, estimates + fit.columns);
    for (const auto& [column, base, size] : shifts) {
      const double factor = -size * shifted[static_cast<std::size_t>(column)];
      ForBase(base, [&](std::size_t to, double share) { estimates[to] += factor * share; });
    }
  }

  // The inverse G becomes T G T', where T adds rows of columns to those of their bases.
  void MoveInverse() {
    const auto n = static_cast<std::size_t>(fit.columns);
    std::vector<std::vector<double>> added(n);  // T G - G, where it isn't 0
    std::vector<double> row(n);
    for (const auto& [column, base, size] : shifts) {
      if (!IsEstimated(column)) continue;
      for (std::size_t i = 0; i < n; ++i)
        row[i] = std::as_const(fit).Element(column, static_cast<std::int64_t>(i));
      ForBase(base, [&, factor = -size](std::size_t to, double share) {
        added[to].resize(n);
        hzvxay11(factor * share, added[to].data(), row.data(), fit.columns);
      });
    }
    for (std::size_t i = 0; i < n; ++i) {
      if (added[i].empty()) continue;
      row = added[i];
      for (const auto& [column, base, size] : shifts) {
        const double factor = -size * added[i][static_cast<std::size_t>(column)];
        ForBase(base, [&](std::size_t to, double share) { row[to] += factor * share; });
      }
      for (std::size_t k = 0; k < n; ++k) {
        if (k > i && !added[k].empty()) continue;  // its turn comes
        const double other = added[k].empty() ? 0 : added[k][i];
        const auto line = static_cast<std::int64_t>(i), column = static_cast<std::int64_t>(k);
        if (!fit.shape.AreApart(line, column)) fit.Element(line, column) += row[k] + other;
      }
    }
  }

  LinearFit& fit;
  const std::vector<ColumnShift>& shifts;
  std::vector<const ExplainedColumn*> explained;
};

// With an element for all columns, as sweeps of one after the other need it.
void Fill(LinearFit& fit) {
  if (fit.shape.apart.count == 0) return;
  const std::vector<double> products = std::move(fit.matrix);
  const PackedShape shape = std::exchange(fit.shape, {});
  const auto size = static_cast<std::size_t>(PackedRow(fit.columns + 1));
  fit.matrix.clear();
  AskForRoom(fit.matrix, size);
  fit.matrix.reserve(size);
  for (std::int32_t i = 0; i <= fit.columns; ++i) {
    for (std::int32_t j = 0; j <= i; ++j) fit.matrix.push_back(shape.Get(products, i, j));
  }
}

void SweepInOrder(LinearFit& fit, const LeastSquaresProblem& problem, std::span<const ColumnRange> wanted,
                  std::string& flags) {
  Fill(fit);
  SweepObject object({.n = fit.columns + 1,
                      .threads = problem.threads,
                      .matrix = fit.matrix.data(),
                      .eps = kSingular,
                      .flags = flags.data()});
  for (ColumnRange range : wanted) {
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
  fit.matrix = std::move(problem.products);
  fit.shape = problem.shape;
  std::string flags(static_cast<std::size_t>(n) + 1, '0');
  std::vector<double> diagonal;
  for (std::int32_t i = 0; i < n; ++i) diagonal.push_back(fit.Element(i, i));
  const double uncorrected = fit.matrix.back();
  const bool isLost =
      uncorrected < kLeastSum &&
      std::any_of(fit.matrix.begin() + fit.shape.Row(n), fit.matrix.end(), [](double x) { return x != 0; });
  fit.totalSS = uncorrected;
  const double sum = fit.Element(n, 0);
  LevelShares ofLevels;
  if (!SweepAroundClass(fit, wanted, flags, ofLevels, problem.threads)) {
    SweepInOrder(fit, problem, wanted, flags);
  } else if (problem.hasIntercept && flags[0] == '1') {
    fit.totalSS = std::max(uncorrected - sum * (sum / diagonal[0]), 0.0);
  }
  fit.isEstimated = flags.substr(0, static_cast<std::size_t>(n));
  fit.rank = static_cast<std::int32_t>(std::ranges::count(fit.isEstimated, '1'));
  const double rounding = std::max(kNoError * std::min(uncorrected, 1.0), kSumRounding * uncorrected);
  const bool isPerfect = fit.matrix.back() < rounding;
  if (isPerfect) fit.matrix.back() = 0;
  if (isLost) fit.matrix.back() = fit.totalSS = kMissing;
  fit.errorSS = fit.matrix.back();

  for (const ColumnRange& range : wanted) {
    for (std::int32_t i = range.first; i < range.End(); ++i) {
      const auto place = static_cast<std::size_t>(i);
      if (fit.isEstimated[place] == '0') KeepShares(fit, i, diagonal[place], ofLevels);
    }
  }
  for (std::int32_t i = 0; i < n; ++i) {
    if (fit.isEstimated[static_cast<std::size_t>(i)] == '0') Clear(fit, i);
  }
  Unshift(fit, problem.shifts);
  if (fit.rank > 0 && problem.responseShift != 0) fit.Element(n, 0) += problem.responseShift;
  // Of sums that are infinite nothing is known.
  const auto check = [](double& value) { value = std::isfinite(value) ? value : kMissing; };
  std::for_each(fit.matrix.begin() + fit.shape.Row(n), fit.matrix.end(), check);
  check(fit.totalSS);
  check(fit.errorSS);
  return fit;
}

LinearFit FitLeastSquares(LeastSquaresProblem problem) {
  const ColumnRange all{0, problem.columns};
  return FitLeastSquares(std::move(problem), std::span(&all, 1));
}

void Unshift(LinearFit& fit, const std::vector<ColumnShift>& shifts) {
  if (!shifts.empty()) Unshifter(fit, shifts).Run();
}

}  // namespace zolt
