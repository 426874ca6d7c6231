#include "numeric/linear/effect_tests.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/cross_products.h"
#include "numeric/linear/shifted_columns.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

constexpr double kNothing = 1e-8;  // relative to the weight of a column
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

// Estimable functions of the parameters, given by their weights. Each has a column of its own, which no other
// function contains, and weights in a few common columns; so even many functions need little memory.
class Functions {
 public:
  explicit Functions(std::size_t columnCount) : commonPlace(columnCount, kNone) {}

  void AddCommon(std::size_t column) { commonPlace[column] = common.size(), common.push_back(column); }
  // `weights` are those in the common columns.
  void Add(std::size_t own, Row weights) { all.push_back({own, std::move(weights)}); }

  // Eliminates a column from all functions except one, removes that one and returns its former index; kNone
  // if no function contains the column.
  std::size_t Eliminate(std::size_t column) {
    CheckBetweenSteps(std::ssize(all));
    const auto weight = [&](const Function& each) {
      const std::size_t place = commonPlace[column];
      return place != kNone ? std::abs(each.weights[place]) : each.own == column ? 1.0 : 0.0;
    };
    const auto largest = std::ranges::max_element(all, {}, weight);
    if (largest == all.end() || weight(*largest) <= kNothing) return kNone;
    Function pivot = std::move(*largest);
    all.erase(largest);
    const std::size_t place = commonPlace[column];
    AddCommon(pivot.own);
    pivot.weights.push_back(1);
    for (Function& each : all) {
      each.weights.push_back(0);
      if (place == kNone) continue;
      Subtract(each.weights, each.weights[place] / pivot.weights[place], pivot.weights);
      each.weights[place] = 0;
    }
    taken.push_back(std::move(pivot.weights));
    return taken.size() - 1;
  }

  // The part of a removed function that is orthogonal to all remaining ones, as weights of the first columns.
  Rows OrthogonalPart(std::span<const std::size_t> wanted, std::size_t columnCount) const {
    // Vectors orthogonal to the remaining functions: one for each common column.
    Rows basis;
    for (std::size_t i = 0; i < common.size(); ++i) {
      if (common[i] >= columnCount) continue;
      Row& vector = basis.emplace_back(columnCount);
      vector[common[i]] = 1;
      for (const Function& each : all) vector[each.own] = -each.weights[i];
    }
    MakeOrthogonal(basis);
    Rows found;
    for (const std::size_t each : wanted) {
      Row function(columnCount);
      for (std::size_t i = 0; i < taken[each].size(); ++i) {
        if (common[i] < columnCount) function[common[i]] = taken[each][i];
      }
      Row& left = found.emplace_back(columnCount);
      for (const Row& vector : basis) Subtract(left, -Dot(function, vector) / Dot(vector, vector), vector);
    }
    return found;
  }

  static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

 private:
  struct Function {
    std::size_t own;
    Row weights;  // in the common columns
  };

  static void MakeOrthogonal(Rows& rows) {
    for (std::size_t i = 0; i < rows.size(); ++i) {
      CheckBetweenSteps(std::ssize(rows[i]));
      const double size = Dot(rows[i], rows[i]);
      for (std::size_t k = i + 1; k < rows.size(); ++k)
        Subtract(rows[k], Dot(rows[k], rows[i]) / size, rows[i]);
    }
  }

  std::vector<std::size_t> common;       // column numbers
  std::vector<std::size_t> commonPlace;  // index in `common` by column, or kNone
  std::vector<Function> all;
  Rows taken;
};

// The errors that estimates of different levels have in common: those of the columns that overlap with all
// levels. The matrix has no elements for pairs of levels that are apart, but their covariances result from
// these errors. The variance of all errors is that of the model.
class CommonErrors {
 public:
  CommonErrors(const LinearFit& fit, std::span<const double> itsMatrix)
      : shape(fit.shape), matrix(itsMatrix) {
    for (std::int32_t i = 0; i < fit.columns; ++i) {
      if (shape.LevelOf(i) < 0 && At(i, i) > 0) columns.push_back(i);
    }
    for (const std::int32_t i : columns) {
      for (const std::int32_t j : columns) {
        if (j <= i) root.push_back(At(i, j));
      }
    }
    for (std::int32_t i = 0; i < Count(); ++i) {
      CheckBetweenSteps(Count());
      zchol(i, root.data(), 0);
    }
  }

  std::int32_t Count() const { return static_cast<std::int32_t>(columns.size()); }
  // The coefficients of independent errors in the estimate of a column.
  Row Of(std::int32_t column) const {
    CheckBetweenSteps(Count());
    Row coefficients;
    for (const std::int32_t other : columns) coefficients.push_back(At(other, column));
    zchol2(Count(), root.data(), coefficients.data());
    return coefficients;
  }
  double At(std::int32_t i, std::int32_t j) const { return shape.Get(matrix, i, j); }

 private:
  const PackedShape shape;
  const std::span<const double> matrix;
  std::vector<std::int32_t> columns;  // with an estimate
  Row root;                           // of their covariance matrix
};

// Covariances of functions of the estimates, without the factor of the error variance.
class Covariances {
 public:
  Covariances(const LinearFit& fit, std::span<const double> itsMatrix, const Hypothesis& itsFunctions)
      : shape(fit.shape), matrix(itsMatrix), functions(itsFunctions) {
    std::map<std::int64_t, std::vector<std::size_t>> levels;  // -1 for other columns
    for (std::size_t k = 0; k < functions.columns.size(); ++k)
      levels[shape.LevelOf(functions.columns[k])].push_back(k);
    hasLevels = levels.rbegin()->first >= 0;
    if (!hasLevels) return;
    const CommonErrors errors(fit, matrix);
    common.assign(functions.rows.size(), Row(static_cast<std::size_t>(errors.Count())));
    for (const auto& [level, places] : levels) {
      Rows its;
      for (const std::size_t k : places) {
        const Row& added = its.emplace_back(errors.Of(functions.columns[k]));
        for (std::size_t i = 0; i < common.size(); ++i) Subtract(common[i], -functions.rows[i][k], added);
        for (std::size_t m = 0; m < its.size() && level >= 0; ++m) {
          const double all = errors.At(functions.columns[k], functions.columns[places[m]]);
          ofLevels.push_back({k, places[m], all - Dot(added, its[m])});
        }
        if (level < 0) its.clear();
      }
    }
  }

  // The covariances of a function with each function up to itself.
  Row Of(std::size_t function) const {
    const Row& weights = functions.rows[function];
    Row with(weights.size()), found;  // first the covariances with each column
    for (std::size_t k = 0; k < with.size() && !hasLevels; ++k) {
      for (std::size_t m = 0; m < with.size(); ++m)
        with[m] += weights[k] * shape.Get(matrix, functions.columns[k], functions.columns[m]);
    }
    for (const auto& [k, m, covariance] : ofLevels) {
      with[m] += weights[k] * covariance;
      if (m != k) with[k] += weights[m] * covariance;
    }
    for (std::size_t i = 0; i <= function; ++i) {
      found.push_back(Dot(with, functions.rows[i]));
      if (hasLevels) found.back() += Dot(common[function], common[i]);
    }
    return found;
  }

 private:
  // The covariance of two columns of a level, apart from their common errors.
  struct OfLevel {
    std::size_t column, other;
    double covariance;
  };

  const PackedShape shape;
  const std::span<const double> matrix;
  const Hypothesis& functions;
  bool hasLevels = false;
  Rows common;  // coefficients of the common errors, by function
  std::vector<OfLevel> ofLevels;
};

// Expresses the hypothesis in terms of the shifted columns, and computes the `values` of its functions. Each
// function is orthogonalized against the preceding ones, with the column of the largest variation as pivot.
Hypothesis ByShiftedColumns(const LinearFit& fit, const Hypothesis& hypothesis, Row& values) {
  Hypothesis shifted{{}, Rows(hypothesis.rows.size())};
  auto& [columns, rows] = shifted;
  constexpr std::size_t kNowhere = static_cast<std::size_t>(-1);
  std::vector<std::size_t> places(static_cast<std::size_t>(fit.columns), kNowhere);
  for (std::size_t k = 0; k < hypothesis.columns.size(); ++k) {
    for (const auto& [column, factor] : fit.shifted->terms[static_cast<std::size_t>(hypothesis.columns[k])]) {
      std::size_t& place = places[static_cast<std::size_t>(column)];
      if (place == kNowhere) place = columns.size(), columns.push_back(column);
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
    CheckBetweenSteps(std::ssize(columns));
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

// Estimates of levels that no other effect contains, and what their test is about: the coefficients of other
// columns that would take their place, followed by the estimates themselves.
struct LevelEstimates {
  std::vector<std::int32_t> columns;
  Rows rows;
};

// The products of these rows, weighted by the inverse covariances of the estimates. Empty if these
// covariances can't be computed precisely.
std::optional<Row> ProductsOf(const LinearFit& fit, const LevelEstimates& levels) {
  if (fit.shifted && fit.shifted->isAlongLevels) return {};
  const std::size_t count = levels.columns.size(), size = count + levels.rows.size();
  Row matrix;
  ReserveMemory(matrix, PackedPlace(size, 0));
  for (std::size_t i = 0; i < count; ++i) {
    for (std::size_t k = 0; k <= i; ++k) matrix.push_back(fit.Element(levels.columns[i], levels.columns[k]));
  }
  for (std::size_t i = 0; i < levels.rows.size(); ++i) {
    matrix.insert(matrix.end(), levels.rows[i].begin(), levels.rows[i].end());
    matrix.resize(matrix.size() + i + 1);
  }
  SweepObject object({.n = static_cast<std::int32_t>(size), .matrix = matrix.data(), .eps = kUntestable});
  object.Sweep(0, static_cast<std::int32_t>(count));
  if (std::count(object.Flags(), object.Flags() + count, '1') < std::ssize(levels.columns)) return {};
  Row products;
  for (std::size_t i = count; i < size; ++i) {
    for (std::size_t k = count; k <= i; ++k) products.push_back(-matrix[PackedPlace(i, k)]);
  }
  return products;
}

// The same for levels that are apart, whose covariances aren't stored. Their error variances form a diagonal
// matrix, apart from the common errors, which come first and are to be eliminated.
std::optional<Row> ProductsOfApart(const LinearFit& fit, const LevelEstimates& levels,
                                   const CommonErrors& errors) {
  const auto common = static_cast<std::size_t>(errors.Count());
  const std::size_t size = common + levels.rows.size();
  Row matrix(PackedPlace(size, 0));
  CrossProducts products(static_cast<std::int32_t>(size), matrix.data());
  for (std::size_t i = 0; i < levels.columns.size(); ++i) {
    const std::int32_t level = levels.columns[i];
    Row row(common);
    double own = 0;  // error variance of this level only
    const auto add = [&](std::int32_t column, double factor) {
      const Row its = errors.Of(column);
      Subtract(row, -factor, its);
      if (column == level) own = factor * factor * (errors.At(level, level) - Dot(its, its));
      return column == level || fit.shape.LevelOf(column) < 0;
    };
    bool isApart = true;
    if (fit.shifted) {
      for (const auto& [column, factor] : fit.shifted->terms[static_cast<std::size_t>(level)])
        isApart &= add(column, factor);
    } else {
      add(level, 1);
    }
    if (!isApart || !(own > 0)) return {};
    for (const Row& each : levels.rows) row.push_back(each[i]);
    products.Add(row.data(), 1 / own);
  }
  products.Finish();
  for (std::size_t i = 0; i < common; ++i) ++matrix[PackedPlace(i, i)];
  return matrix;
}

}  // namespace

// Estimable functions are linear combinations of one row per estimated column: this column, and its
// coefficients in dependent columns. Rows of effects that must not contribute can't be part of such a
// combination, so the rows of the tested effect and of those that contain it suffice.
Hypothesis TypeIIIHypothesis(const LinearFit& fit, std::span<const TestedEffect> effects) {
  Hypothesis hypothesis;
  std::vector<const DependentColumn*> forbidden;
  std::vector<std::size_t> tested;  // indices in `hypothesis.columns`
  for (const auto& [range, relation] : effects) {
    for (std::int32_t column = range.first; column < range.End() && relation != EffectRelation::Other;
         ++column) {
      if (relation == EffectRelation::Tested) tested.push_back(hypothesis.columns.size());
      hypothesis.columns.push_back(column);
    }
    for (const DependentColumn& each : fit.dependentColumns) {
      if (relation == EffectRelation::Other && IsIn(range, each.column)) forbidden.push_back(&each);
    }
  }
  std::vector<const DependentColumn*> dependent(static_cast<std::size_t>(fit.columns));
  for (const DependentColumn& each : fit.dependentColumns) {
    dependent[static_cast<std::size_t>(each.column)] = &each;
  }

  // The columns of the hypothesis are followed by those whose weight must be 0.
  const std::size_t own = hypothesis.columns.size();
  const auto share = [](const DependentColumn* of, std::size_t in) {
    return of && in < of->coefficients.size() ? of->coefficients[in] : 0;
  };
  // A small coefficient of a column with a large variation may determine a whole level. So coefficients in
  // columns whose weight must be 0 are scaled by the largest variations on both sides.
  double most = 0;
  for (const std::int32_t column : hypothesis.columns)
    most = std::max(most, fit.variation[static_cast<std::size_t>(column)]);
  std::vector<double> factors;
  for (const DependentColumn* const each : forbidden) {
    double largest = 0;
    for (std::size_t i = 0; i < each->coefficients.size(); ++i)
      largest = std::max(largest, each->coefficients[i] * each->coefficients[i] * fit.variation[i]);
    const double times = most / largest;
    factors.push_back(times > 1 && std::isfinite(times) ? std::sqrt(times) : 1);
  }
  Functions functions(own + forbidden.size());
  std::vector<const DependentColumn*> common;
  for (std::size_t i = 0; i < own; ++i) {
    const DependentColumn* const its = dependent[static_cast<std::size_t>(hypothesis.columns[i])];
    if (its) functions.AddCommon(i), common.push_back(its);
  }
  for (std::size_t i = 0; i < forbidden.size(); ++i) functions.AddCommon(own + i);
  for (std::size_t i = 0; i < own; ++i) {
    const auto place = static_cast<std::size_t>(hypothesis.columns[i]);
    if (fit.isEstimated[place] != '1') continue;
    Row weights;
    for (const DependentColumn* const each : common) weights.push_back(share(each, place));
    for (std::size_t k = 0; k < forbidden.size(); ++k)
      weights.push_back(factors[k] * share(forbidden[k], place));
    functions.Add(i, std::move(weights));
  }

  for (std::size_t i = 0; i < forbidden.size(); ++i) (void)functions.Eliminate(own + i);
  std::vector<std::size_t> taken;
  for (const std::size_t column : tested) {
    if (const std::size_t place = functions.Eliminate(column); place != functions.kNone)
      taken.push_back(place);
  }
  hypothesis.rows = functions.OrthogonalPart(taken, own);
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
  const bool isShifted = fit.shifted && fit.shifted->isAlongLevels;
  const Hypothesis functions = isShifted ? ByShiftedColumns(fit, hypothesis, values) : hypothesis;
  const Covariances covariances(fit, isShifted ? fit.shifted->matrix : fit.matrix, functions);
  Row matrix(static_cast<std::size_t>(PackedRow(count + 1)));  // their covariances, followed by their values
  for (std::int32_t i = 0; i < count; ++i) {
    CheckBetweenSteps(std::ssize(functions.columns));
    std::ranges::copy(covariances.Of(static_cast<std::size_t>(i)), matrix.begin() + PackedRow(i));
  }
  std::ranges::copy(values, matrix.begin() + PackedRow(count));

  // Sweeping all functions leaves the negative sum of squares in the corner.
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

// Without containing effects, the functions are the estimates of the levels. Columns of other effects that
// depended on the levels would take their place, so the levels may differ like them.
std::optional<HypothesisTest> TestUncontained(const LinearFit& fit, std::span<const TestedEffect> effects) {
  const auto tested = std::ranges::find(effects, EffectRelation::Tested, &TestedEffect::relation);
  const ColumnRange range = tested->columns;
  const bool isContained = std::ranges::count(effects, EffectRelation::Contains, &TestedEffect::relation) > 0;
  if (isContained) return {};
  LevelEstimates levels;
  for (std::int32_t i = range.first; i < range.End(); ++i) {
    if (fit.isEstimated[static_cast<std::size_t>(i)] == '1') levels.columns.push_back(i);
  }
  Row scales;
  for (const DependentColumn& each : fit.dependentColumns) {
    if (range.Has(each.column)) continue;
    Row& weights = levels.rows.emplace_back();
    for (const std::int32_t level : levels.columns) {
      const auto place = static_cast<std::size_t>(level);
      weights.push_back(place < each.coefficients.size() ? each.coefficients[place] : 0);
    }
    if (std::ranges::count(weights, 0) == std::ssize(weights)) {
      levels.rows.pop_back();
    } else {
      scales.push_back(fit.variation[static_cast<std::size_t>(each.column)]);
    }
  }
  Row& estimates = levels.rows.emplace_back();
  for (const std::int32_t level : levels.columns) estimates.push_back(fit.Element(fit.columns, level));

  std::optional<Row> products;
  if (fit.shape.LevelOf(range.first) < 0) {
    products = ProductsOf(fit, levels);
  } else {
    const CommonErrors errors(fit, fit.shifted ? fit.shifted->matrix : fit.matrix);
    products = ProductsOfApart(fit, levels, errors);
    scales.insert(scales.begin(), static_cast<std::size_t>(errors.Count()), 0);
  }
  if (!products) return {};
  scales.push_back(0);
  const auto last = static_cast<std::int32_t>(levels.rows.size()) - 1,
             end = static_cast<std::int32_t>(scales.size()) - 1;
  SweepObject object({.n = end + 1, .matrix = products->data(), .eps = kSingular, .epsBase = scales.data()});
  object.Sweep(0, end);
  const double df = static_cast<double>(levels.columns.size()) -
                    static_cast<double>(std::count(object.Flags() + end - last, object.Flags() + end, '1'));
  const bool isKnown = df > 0 && std::isfinite(products->back()) && !IsMissing(fit.errorSS);
  return HypothesisTest{df, isKnown ? std::max(0.0, products->back()) : kMissing};
}

}  // namespace zolt
