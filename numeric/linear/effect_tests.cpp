#include "numeric/linear/effect_tests.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/shifted_columns.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

constexpr double kNothing = 1e-8;  // of the weight of a column
constexpr double kUntestable = 1.110223024625157e-12;

using Row = std::vector<double>;
using Rows = std::vector<Row>;

double Dot(const Row& a, const Row& b) { return hzvdot11(a.data(), b.data(), std::ssize(a)); }
void Subtract(Row& from, double factor, const Row& row) {
  hzvxay11(-factor, from.data(), row.data(), std::ssize(from));
}

bool IsIn(const ColumnRange& range, std::int32_t column) {
  return column >= range.first && column < range.End();
}

// Frees all rows but one from a column. That one is taken out and returned; none when all are free of it.
bool TakePivot(Rows& rows, std::size_t column, Row& pivot) {
  AskBetweenSteps(std::ssize(rows));
  const auto weight = [column](const Row& row) { return std::abs(row[column]); };
  const auto largest = std::ranges::max_element(rows, {}, weight);
  if (largest == rows.end() || weight(*largest) <= kNothing) return false;
  pivot = std::move(*largest);
  rows.erase(largest);
  for (Row& row : rows) {
    Subtract(row, row[column] / pivot[column], pivot);
    row[column] = 0;
  }
  return true;
}

void MakeOrthogonal(Rows& rows, Rows others) {
  for (std::size_t i = 0; i < others.size(); ++i) {
    const double size = Dot(others[i], others[i]);
    if (size <= kNothing) continue;
    AskBetweenSteps(std::ssize(others[i]));
    const auto project = [&](Row& row) { Subtract(row, Dot(row, others[i]) / size, others[i]); };
    std::for_each(others.begin() + static_cast<std::ptrdiff_t>(i) + 1, others.end(), project);
    std::ranges::for_each(rows, project);
  }
}

// The same hypothesis by the shifted columns, with the `values` of its functions. Each of these is freed from
// what varies most in those before it.
Hypothesis ByShiftedColumns(const LinearFit& fit, const Hypothesis& hypothesis, Row& values) {
  Hypothesis shifted{{}, Rows(hypothesis.rows.size())};
  auto& [columns, rows] = shifted;
  for (std::size_t k = 0; k < hypothesis.columns.size(); ++k) {
    for (const auto& [column, factor] : fit.shifted->terms[static_cast<std::size_t>(hypothesis.columns[k])]) {
      const auto place = static_cast<std::size_t>(std::ranges::find(columns, column) - columns.begin());
      if (place == columns.size()) columns.push_back(column);
      for (std::size_t i = 0; i < rows.size(); ++i) {
        rows[i].resize(columns.size());
        rows[i][place] += factor * hypothesis.rows[i][k];
      }
    }
  }
  Row errors;
  for (const std::int32_t column : columns) {
    errors.push_back(std::sqrt(fit.shape.Get(fit.shifted->matrix, column, column)));
  }
  for (std::size_t first = 0; first < rows.size(); ++first) {
    AskBetweenSteps(std::ssize(columns));
    std::size_t row = first, column = 0;
    double most = 0;
    for (std::size_t i = first; i < rows.size(); ++i) {
      for (std::size_t k = 0; k < columns.size(); ++k) {
        if (const double size = std::abs(rows[i][k]) * errors[k]; size > most)
          most = size, row = i, column = k;
      }
    }
    std::swap(rows[first], rows[row]), std::swap(values[first], values[row]);
    for (std::size_t i = first + 1; i < rows.size() && most > 0; ++i) {
      const double factor = rows[i][column] / rows[first][column];
      Subtract(rows[i], factor, rows[first]);
      values[i] -= factor * values[first];
    }
  }
  return shifted;
}

}  // namespace

// Functions that can be estimated are sums of one row for each estimated column: that column, and the shares
// that it has in explained ones. Those of effects that must be left alone can't be in such a sum at all, so
// the rows of the tested effect and of those that contain it are enough.
Hypothesis TypeIIIHypothesis(const LinearFit& fit, std::span<const TestedEffect> effects) {
  Hypothesis hypothesis;
  std::vector<const ExplainedColumn*> forbidden;
  std::vector<std::size_t> tested;  // places in `hypothesis.columns`
  for (const auto& [range, standing] : effects) {
    for (std::int32_t column = range.first; column < range.End() && standing != Standing::Other; ++column) {
      if (standing == Standing::Tested) tested.push_back(hypothesis.columns.size());
      hypothesis.columns.push_back(column);
    }
    for (const ExplainedColumn& each : fit.explained) {
      if (standing == Standing::Other && IsIn(range, each.column)) forbidden.push_back(&each);
    }
  }
  std::vector<const ExplainedColumn*> explained(static_cast<std::size_t>(fit.columns));
  for (const ExplainedColumn& each : fit.explained) {
    explained[static_cast<std::size_t>(each.column)] = &each;
  }

  // Each row has the weights of the hypothesis, then those of columns that must have none.
  const std::size_t own = hypothesis.columns.size();
  const auto share = [](const ExplainedColumn* of, std::size_t in) {
    return of && in < of->shares.size() ? of->shares[in] : 0;
  };
  // A small share of numbers that lie far apart may explain a whole level: shares in columns that must have
  // no weight are told by what varies most here, in terms of what varies most there.
  double most = 0;
  for (const std::int32_t column : hypothesis.columns)
    most = std::max(most, fit.variation[static_cast<std::size_t>(column)]);
  std::vector<double> factors;
  for (const ExplainedColumn* const each : forbidden) {
    double largest = 0;
    for (std::size_t i = 0; i < each->shares.size(); ++i)
      largest = std::max(largest, each->shares[i] * each->shares[i] * fit.variation[i]);
    const double times = most / largest;
    factors.push_back(times > 1 && std::isfinite(times) ? std::sqrt(times) : 1);
  }
  Rows rows;
  for (const std::int32_t column : hypothesis.columns) {
    const auto place = static_cast<std::size_t>(column);
    if (fit.isEstimated[place] != '1') continue;
    Row& row = rows.emplace_back();
    for (const std::int32_t other : hypothesis.columns) {
      row.push_back(other == column ? 1 : share(explained[static_cast<std::size_t>(other)], place));
    }
    for (std::size_t i = 0; i < forbidden.size(); ++i) row.push_back(factors[i] * share(forbidden[i], place));
  }

  Row pivot;
  for (std::size_t i = 0; i < forbidden.size(); ++i) (void)TakePivot(rows, own + i, pivot);
  for (const std::size_t column : tested) {
    if (TakePivot(rows, column, pivot)) hypothesis.rows.push_back(std::move(pivot));
  }
  MakeOrthogonal(hypothesis.rows, std::move(rows));
  for (Row& row : hypothesis.rows) row.resize(own);
  return hypothesis;
}

HypothesisTest TestHypothesis(const LinearFit& fit, const Hypothesis& hypothesis) {
  const auto count = static_cast<std::int32_t>(hypothesis.rows.size());
  if (count == 0) return {0, kMissing};

  Row values;  // of the functions
  for (const Row& row : hypothesis.rows) {
    double& value = values.emplace_back();
    for (std::size_t k = 0; k < row.size(); ++k)
      value += row[k] * fit.Element(fit.columns, hypothesis.columns[k]);
  }
  const auto [columns, rows] = fit.shifted ? ByShiftedColumns(fit, hypothesis, values) : hypothesis;
  const std::span<const double> inverse = fit.shifted ? fit.shifted->matrix : fit.matrix;
  const auto at = [&](std::int32_t i, std::int32_t j) { return fit.shape.Get(inverse, i, j); };
  Row matrix(static_cast<std::size_t>(PackedRow(count + 1)));  // their covariances, then their values
  Row product(columns.size());
  for (std::int32_t i = 0; i < count; ++i) {
    const Row& row = rows[static_cast<std::size_t>(i)];
    AskBetweenSteps(std::ssize(columns));
    for (std::size_t k = 0; k < columns.size(); ++k) {
      product[k] = 0;
      for (std::size_t m = 0; m < columns.size(); ++m) product[k] += row[m] * at(columns[k], columns[m]);
    }
    for (std::int32_t j = 0; j <= i; ++j) {
      matrix[static_cast<std::size_t>(PackedRow(i) + j)] = Dot(product, rows[static_cast<std::size_t>(j)]);
    }
  }
  std::ranges::copy(values, matrix.begin() + PackedRow(count));

  // Sweeping all functions leaves minus the sum of squares in the corner.
  std::string flags(static_cast<std::size_t>(count) + 1, '0');
  Row work(flags.size()), diagonal;
  for (std::int32_t i = 0; i < count; ++i)
    diagonal.push_back(matrix[static_cast<std::size_t>(PackedRow(i) + i)]);
  for (std::int32_t i = 0; i < count; ++i) {
    const double size = std::abs(diagonal[static_cast<std::size_t>(i)]);
    qjzsweep(matrix.data(), i, count + 1, flags.data(), work.data(), kUntestable * (size > 0 ? size : 1));
  }
  if (std::ranges::any_of(diagonal, IsMissing)) return {kMissing, kMissing};
  const auto df = static_cast<double>(std::ranges::count(flags, '1'));
  const bool isKnown = std::isfinite(matrix.back()) && !IsMissing(fit.errorSS);
  if (df > 0) return {df, isKnown ? std::max(0.0, -matrix.back()) : kMissing};
  const bool isSurelyWrong =
      std::ranges::all_of(values, [](double value) { return std::abs(value) >= kUntestable; });
  return {0, isSurelyWrong ? skMissVal('I') : kMissing};
}

}  // namespace zolt
