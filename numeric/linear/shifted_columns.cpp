#include "numeric/linear/shifted_columns.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/interruption.h"

namespace zolt {
namespace {

using Term = ShiftedFit::Term;

// The shifts of each column and of the response.
class ShiftsByColumn {
 public:
  explicit ShiftsByColumn(std::vector<ColumnShift> shifts) : all(std::move(shifts)) {
    const auto isBefore = [](const ColumnShift& a, const ColumnShift& b) {
      return std::pair(a.column, a.base) < std::pair(b.column, b.base);
    };
    std::ranges::sort(all, isBefore);
  }
  std::span<const ColumnShift> Of(std::int32_t column) const {
    return {std::ranges::lower_bound(all, column, {}, &ColumnShift::column),
            std::ranges::upper_bound(all, column, {}, &ColumnShift::column)};
  }

 private:
  std::vector<ColumnShift> all;
};

// Sums of squares about the mean. A shift by the intercept makes no difference and is ignored. The other
// bases of a column are levels of one class, which never overlap and aren't shifted themselves.
class Variations {
 public:
  explicit Variations(const LeastSquaresProblem& itsProblem)
      : problem(itsProblem), shifts(problem.shifts), ofOne(shifts.Of(0)) {
    if (problem.hasIntercept) weight = SumOf(0);
  }

  double Of(std::int32_t column) const {
    if (!(weight > 0)) return Square(column, 0, Levels(column));
    if (column == 0) return 0;  // exactly
    const double sum = SumOf(column), mean = sum / weight;
    if (ofOne.empty() || ShareInOne(column) != 0) {
      return std::max(Square(column, 0, Levels(column)) - sum * sum / weight, 0.0);
    }
    // Large means are part of the shifts, which are subtracted before anything is squared.
    std::vector<ColumnShift> levels;
    for (const auto& [its, base, size] : Levels(column)) {
      levels.push_back({its, base, std::fma(-mean, ShareInOne(base), size)});
    }
    for (const auto& [one, base, size] : ofOne) {
      if (!std::ranges::binary_search(Levels(column), base, {}, &ColumnShift::base)) {
        levels.push_back({column, base, -mean * size});
      }
    }
    return std::max(Square(column, -mean, levels), 0.0);
  }

 private:
  double At(std::int64_t i, std::int64_t j) const { return problem.shape.Get(problem.products, i, j); }

  std::span<const ColumnShift> Levels(std::int32_t column) const {
    std::span<const ColumnShift> its = shifts.Of(column);
    while (problem.hasIntercept && !its.empty() && its.front().base == 0) its = its.subspan(1);
    return its;
  }
  double ShareInOne(std::int32_t level) const {
    const auto found = std::ranges::lower_bound(ofOne, level, {}, &ColumnShift::base);
    return found != ofOne.end() && found->base == level ? found->size : 0;
  }
  // The sum of the shifted values of a column.
  double ShiftedSum(std::int32_t column) const {
    double sum = At(column, 0);
    if (const double share = ShareInOne(column); share != 0) return sum + share * At(column, column);
    for (const auto& [one, base, size] : ofOne) sum += size * At(column, base);
    return sum;
  }
  double SumOf(std::int32_t column) const {
    double sum = ShiftedSum(column);
    for (const auto& [its, base, size] : Levels(column)) sum += size * ShiftedSum(base);
    return sum;
  }
  // The sum of squares of a shifted column plus `first` times the first column and multiples of levels.
  double Square(std::int32_t column, double first, std::span<const ColumnShift> levels) const {
    double sum = At(column, column);
    if (first != 0) sum += first * (2 * At(column, 0) + first * At(0, 0));
    for (const auto& [its, base, size] : levels) {
      sum += size * (2 * (At(column, base) + first * At(0, base)) + size * At(base, base));
    }
    return sum;
  }

  const LeastSquaresProblem& problem;
  const ShiftsByColumn shifts;
  const std::span<const ColumnShift> ofOne;
  double weight = 0;  // sum over all rows
};

constexpr double kRoundingOfTerms = 1e-13;

// Whether a sum of such terms is an integer except for rounding errors.
bool IsWhole(double value, double terms) {
  constexpr double kNearlyWhole = 1e-10, kNotWhole = 1e-3;
  const double whole = std::round(value);
  return std::abs(value - whole) <=
         std::clamp(kRoundingOfTerms * terms, whole != 0 ? kNearlyWhole : 0, kNotWhole);
}

// Weights of a linear combination of columns that is 0. After cancellation of large terms the remainder is a
// rounding error.
class Dependency {
 public:
  // The weight of a column, and the magnitude of the terms that it is the sum of.
  struct Weight {
    std::int32_t column;
    double value, terms;
  };

  // Nonzero weights in column order, after rounding.
  const std::vector<Weight>& Weights() const { return weights; }

  void Add(std::int32_t column, double value, double terms) { weights.push_back({column, value, terms}); }
  // Sorts the weights, adds up those of the same column and drops rounding errors.
  void Normalize() {
    if (!std::ranges::is_sorted(weights, {}, &Weight::column)) {
      std::ranges::stable_sort(weights, {}, &Weight::column);
    }
    auto kept = weights.begin();
    for (auto next = weights.begin(); next != weights.end();) {
      Weight sum = *next;
      while (++next != weights.end() && next->column == sum.column) {
        sum.value += next->value, sum.terms += next->terms;
      }
      if (std::abs(sum.value) > kRoundingOfTerms * sum.terms) *kept++ = sum;
    }
    weights.erase(kept, weights.end());
  }
  // Eliminates a column, using another combination in which it has the weight 1.
  void Eliminate(std::int32_t column, const Dependency& other) {
    const auto found = std::ranges::lower_bound(weights, column, {}, &Weight::column);
    if (found == weights.end() || found->column != column) return;
    const double factor = -found->value, ofFactor = found->terms;
    for (const auto& [its, value, terms] : other.weights) {
      weights.push_back({its, factor * value, std::abs(factor) * terms + ofFactor * std::abs(value)});
    }
    Normalize();
  }
  void Divide(double size, double ofSize) {
    for (auto& [column, value, terms] : weights) {
      value /= size, terms = (terms + ofSize * std::abs(value)) / std::abs(size);
      if (std::round(value) != 0 && IsWhole(value, terms)) value = std::round(value);
    }
  }

 private:
  std::vector<Weight> weights;
};

// Converts the fit. The estimate of a shifted column also applies to the column itself, and is subtracted,
// multiplied by the shift, from that of each base. Estimates of columns that should have none are then
// distributed over those that determine them.
class Unshifter {
 public:
  Unshifter(LinearFit& itsFit, const std::vector<ColumnShift>& itsShifts)
      : fit(itsFit),
        shifts(itsShifts),
        shifted{.terms = std::vector<std::vector<Term>>(Place(fit.columns)), .ofResponse = {}, .matrix = {}} {
  }

  void Run(double responseShift) {
    FindTerms();
    ChooseDependent();
    for (const DependentColumn& each : fit.dependentColumns) DistributeEstimate(each);
    CheckCapacity(shifted.matrix, fit.matrix.size());
    shifted.matrix = fit.matrix;
    MoveEstimates(responseShift);
    MoveInverse();
  }
  ShiftedFit Take() { return std::move(shifted); }

 private:
  static std::size_t Place(std::int32_t column) { return static_cast<std::size_t>(column); }
  bool IsEstimated(std::int32_t column) const { return fit.isEstimated[Place(column)] == '1'; }
  double Shifted(std::int32_t i, std::int32_t j) const { return fit.shape.Get(shifted.matrix, i, j); }

  // The response counts as a column with the estimate -1.
  void FindTerms() {
    for (std::int32_t column = 0; column <= fit.columns; ++column) {
      const bool isResponse = column == fit.columns;
      if (!isResponse && !IsEstimated(column)) continue;
      if (!isResponse) shifted.terms[Place(column)].push_back({column, 1});
      for (const auto& [its, base, size] : shifts.Of(column)) {
        shifted.terms[Place(base)].push_back({column, -size});
      }
    }
  }

  // Levels determine each other with integer coefficients, whose rounding errors large shifts would amplify.
  // So each coefficient is rounded with a tolerance that depends on the contributions of the other columns.
  Dependency DependencyOf(const DependentColumn& dependent) const {
    Dependency found;
    const auto add = [&](std::int32_t column, double weight, double terms) {
      found.Add(column, weight, terms);
      for (const auto& [its, base, size] : shifts.Of(column))
        found.Add(base, -weight * size, terms * std::abs(size));
    };
    const auto sizeOf = [&](std::int32_t column) { return 1 / std::sqrt(fit.Element(column, column)); };
    const auto count = static_cast<std::int32_t>(dependent.coefficients.size());
    double all = 0;
    for (std::int32_t column = 0; column < count; ++column) {
      if (const double share = dependent.coefficients[Place(column)]; share != 0)
        all += std::abs(share) * sizeOf(column);
    }
    add(dependent.column, 1, 1);
    for (std::int32_t column = 0; column < count; ++column) {
      const double share = dependent.coefficients[Place(column)], whole = std::round(share);
      if (share == 0) continue;
      const double terms = std::fmax(all / sizeOf(column), std::abs(share));
      if (!IsWhole(share, terms)) {
        add(column, -share, terms);
      } else if (whole != 0) {
        add(column, -whole, std::abs(whole));
      }
    }
    found.Normalize();
    return found;
  }

  // Of linearly dependent columns the last one has no estimate, which may be a different one than among the
  // shifted columns. A level that is apart keeps its estimate, because its covariances with other levels
  // aren't stored.
  void ChooseDependent() {
    std::vector<std::pair<std::int32_t, Dependency>> all;
    for (const DependentColumn& each : fit.dependentColumns) {
      CheckBetweenSteps(std::ssize(all));
      Dependency its = DependencyOf(each);
      for (const auto& [column, other] : all) its.Eliminate(column, other);
      const auto mayGo = [this](const Dependency::Weight& weight) {
        return fit.shape.LevelOf(weight.column) < 0 || !IsEstimated(weight.column);
      };
      if (std::ranges::none_of(its.Weights(), mayGo)) {  // for infinite sums
        its = {};
        its.Add(each.column, 1, 1);
      }
      const auto [last, size, terms] = *std::find_if(its.Weights().rbegin(), its.Weights().rend(), mayGo);
      its.Divide(size, terms);
      for (auto& [column, other] : all) other.Eliminate(last, its);
      all.emplace_back(last, std::move(its));
    }
    std::ranges::sort(all, {}, [](const auto& each) { return each.first; });
    for (const DependentColumn& each : fit.dependentColumns) fit.isEstimated[Place(each.column)] = '1';
    fit.dependentColumns.clear();
    for (const auto& [column, dependency] : all) {
      const std::int32_t last = dependency.Weights().back().column;
      std::vector<double> coefficients(Place(last == column ? column : last + 1));
      for (const auto& [other, value, terms] : dependency.Weights()) {
        if (other != column) coefficients[Place(other)] = -value;
      }
      fit.dependentColumns.push_back({column, std::move(coefficients)});
      fit.isEstimated[Place(column)] = '0';
    }
  }

  // Adds the estimate of a dependent column to those of the columns that determine it.
  void DistributeEstimate(const DependentColumn& dependent) {
    const std::vector<Term> its = std::exchange(shifted.terms[Place(dependent.column)], {});
    for (std::size_t to = 0; to < dependent.coefficients.size() && !its.empty(); ++to) {
      if (dependent.coefficients[to] == 0) continue;
      std::vector<Term>& terms = shifted.terms[to];
      for (const auto& [column, factor] : its) {
        auto same = std::ranges::find(terms, column, &Term::column);
        if (same == terms.end()) same = terms.insert(same, {column, 0});
        same->factor += factor * dependent.coefficients[to];
      }
    }
  }

  // Removes the response from the terms. It may also be shifted by the intercept.
  void MoveEstimates(double responseShift) {
    const auto isResponse = [this](const Term& term) { return term.column == fit.columns; };
    for (std::int32_t i = 0; i < fit.columns; ++i) {
      double& ofResponse = shifted.ofResponse.emplace_back(i == 0 ? responseShift : 0);
      double sum = 0;
      for (const Term& term : shifted.terms[Place(i)]) {
        sum += term.factor * (isResponse(term) ? -1 : Shifted(fit.columns, term.column));
        if (isResponse(term)) ofResponse -= term.factor;
      }
      fit.Element(fit.columns, i) = i == 0 ? sum + responseShift : sum;
      std::erase_if(shifted.terms[Place(i)], isResponse);
    }
  }

  // Replaces the inverse G by T G T', where T contains the terms.
  void MoveInverse() {
    std::vector<double> line(Place(fit.columns));  // a row of T G, as far as computed
    std::vector<std::int32_t> rowOfLine(line.size(), -1);
    for (std::int32_t i = 0; i < fit.columns; ++i) {
      CheckBetweenSteps(fit.columns);
      const auto inLine = [&](std::int32_t column) {
        double& sum = line[Place(column)];
        if (std::exchange(rowOfLine[Place(column)], i) == i) return sum;
        sum = 0;
        for (const Term& term : shifted.terms[Place(i)]) sum += term.factor * Shifted(term.column, column);
        return sum;
      };
      double* next = &fit.Element(i, 0);
      fit.shape.ForPartners(i, i + 1, [&](std::int64_t k) {
        double sum = 0;
        for (const auto& [column, factor] : shifted.terms[static_cast<std::size_t>(k)])
          sum += factor * inLine(column);
        *next++ = sum;
      });
    }
  }

  LinearFit& fit;
  const ShiftsByColumn shifts;
  ShiftedFit shifted;
};

}  // namespace

std::vector<double> VariationOf(const LeastSquaresProblem& problem) {
  const Variations variations(problem);
  std::vector<double> all(static_cast<std::size_t>(problem.columns) + 1);
  for (std::size_t i = 0; i < all.size(); ++i) all[i] = variations.Of(static_cast<std::int32_t>(i));
  return all;
}

void Unshift(LinearFit& fit, const std::vector<ColumnShift>& shifts, double responseShift) {
  if (shifts.empty()) {
    if (responseShift != 0) fit.Element(fit.columns, 0) += responseShift;
    return;
  }
  Unshifter unshifter(fit, shifts);
  unshifter.Run(responseShift);
  const auto isAlongLevel = [](const ColumnShift& shift) { return shift.base != 0; };
  ShiftedFit shifted = unshifter.Take();
  shifted.isAlongLevels = std::ranges::any_of(shifts, isAlongLevel);
  fit.shifted = std::make_shared<ShiftedFit>(std::move(shifted));
}

}  // namespace zolt
