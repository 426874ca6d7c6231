/*
 * Removes effects from a linear model step by step, given only its cross-products. A loop asks the
 * model what loss each removable effect would cause, turns the losses into log p-values and drops
 * the least significant effect, until none exceeds the stay level or the permitted steps are used
 * up. Three kinds of model serve this loop through the same calls: one sweeps columns in and out
 * of a matrix, one keeps the levels of a class out of that matrix, and one fits again for each
 * trial. The form of the problem decides which is used.
 */
#include "numeric/linear/selection.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "host/api/missing.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/sweep.h"

namespace zolt {
namespace {

// A swept matrix of cross-products from which effects are removed.
struct SweptModel {
  std::vector<double> matrix{};
  std::string flags{};  // of the columns and the response
  // Original sums of squares, owned by SweptEffects; copies of the model share them.
  std::span<const double> diagonal{};

  std::int32_t Columns() const { return static_cast<std::int32_t>(flags.size()) - 1; }
  std::int32_t Rank() const { return static_cast<std::int32_t>(std::ranges::count(flags, '1')); }
  // Rounding may leave a slightly negative remainder in the last element, which belongs to the
  // response.
  double ErrorSS() const { return std::max(matrix.back(), 0.0); }
  char Flag(std::int32_t column) const { return flags[static_cast<std::size_t>(column)]; }

  // Sweeping is its own inverse: a column with flag 1 leaves the model, one with flag 0 enters it
  // if enough of it is left.
  void Sweep(std::int32_t column) {
    CheckBetweenSteps(Columns());
    work.resize(flags.size());
    // Leaving must always succeed, hence no tolerance. An entering column is measured against its
    // original sum of squares, because the current diagonal may consist of rounding errors.
    const double tolerance = Flag(column) == '1' ? 0 : kSingular * diagonal[static_cast<std::size_t>(column)];
    qjzsweep(matrix.data(), column, Columns() + 1, flags.data(), work.data(), tolerance);
  }
  // Removes an effect. Columns of other effects may replace the removed ones if they depended on them.
  void Drop(std::size_t effect, std::span<const SelectableEffect> effects, const std::vector<char>& isIn) {
    const ColumnRange& gone = effects[effect].columns;
    for (std::int32_t column = gone.End(); column-- > gone.first;) {
      if (Flag(column) == '1') Sweep(column);
    }
    // This must follow the removal of all columns above. If x and a copy of x are two effects, the
    // copy has flag 0 until x is gone; then it enters, and neither the rank nor the error changes.
    for (std::size_t i = 0; i < effects.size(); ++i) {
      // The caller may still have the dropped effect marked as in, so it is skipped explicitly.
      // Effects dropped earlier must be marked as out, or they would return here.
      if (i == effect || !isIn[i]) continue;
      for (std::int32_t column = effects[i].columns.first; column < effects[i].columns.End(); ++column) {
        if (Flag(column) == '0') Sweep(column);
      }
    }
  }

  std::vector<double> work{};
};

// The effect of a removal on the model: the increase of the error sum of squares, and the number of removed
// columns.
struct Loss {
  // Never negative, as rounding errors are cut off at 0 where a difference is taken.
  double ss = 0;
  // May be less than the number of columns of the effect, even 0, if columns of other effects
  // replace them.
  double df = 0;
};

// Includes the response as the last element, so that the result has one entry for each flag of a
// SweptModel.
std::vector<double> DiagonalOf(const LeastSquaresProblem& problem) {
  std::vector<double> diagonal;
  for (std::int64_t i = 0; i <= problem.columns; ++i)
    diagonal.push_back(problem.products[problem.shape.Place(i, i)]);
  return diagonal;
}

// A model whose effects are removed by sweeping their columns.
class SweptEffects {
 public:
  // `sizes` are the sums of squares of the columns before other columns were eliminated.
  SweptEffects(const LeastSquaresProblem& problem, std::span<const SelectableEffect> itsEffects,
               std::vector<double> sizes)
      : effects(itsEffects), diagonal(std::move(sizes)) {
    // The products are copied, so the caller may change the problem afterwards.
    model = {problem.products, std::string(diagonal.size(), '0'), diagonal};
    SweepObject({.n = problem.columns + 1,
                 .threads = problem.threads,
                 .matrix = model.matrix.data(),
                 .eps = kSingular,
                 .flags = model.flags.data(),
                 .epsBase = diagonal.data()})
        .Sweep(0, problem.columns);
  }

  bool IsEstimated(std::int32_t column) const { return model.Flag(column) == '1'; }
  std::int32_t Rank() const { return model.Rank(); }
  double ErrorSS() const { return model.ErrorSS(); }
  void Drop(std::size_t effect, const std::vector<char>& isIn) { model.Drop(effect, effects, isIn); }

  Loss LossOf(std::size_t effect, const std::vector<char>& isIn) {
    const ColumnRange& columns = effects[effect].columns;
    // With full rank no other column can replace this one, so the loss follows from the swept
    // matrix without a trial: an estimate of 3 with a diagonal element of 0.5 gives 9 / 0.5 = 18.
    // After the first column has been dropped, the rank stays below the number of columns and the
    // trial is needed.
    if (columns.count == 1 && Rank() == model.Columns()) {
      const std::int64_t row = columns.first, response = model.Columns();
      const double variance = model.matrix[static_cast<std::size_t>(PackedRow(row) + row)];
      const double estimate = model.matrix[static_cast<std::size_t>(PackedRow(response) + row)];
      return {estimate * estimate / variance, 1};
    }
    trial = model;
    trial.Drop(effect, effects, isIn);
    return {std::max(trial.ErrorSS() - ErrorSS(), 0.0), static_cast<double>(Rank() - trial.Rank())};
  }

 private:
  const std::span<const SelectableEffect> effects;
  // Both models refer to this vector, so it must keep its elements in place, and this object must
  // not be copied.
  std::vector<double> diagonal;
  SweptModel model;
  SweptModel trial;  // reused for all effects
};

// A model with a class whose levels are apart (see PackedShape). They are eliminated once; the other columns
// form a small problem, both with the levels in the model and without them.
class EffectsBesideLevels {
 public:
  EffectsBesideLevels(const LeastSquaresProblem& problem, std::span<const SelectableEffect> effects)
      : apart(problem.shape.apart), others(effects.begin(), effects.end()) {
    std::vector<ColumnRange> all;
    for (std::size_t i = 0; i < others.size(); ++i) {
      ColumnRange& its = others[i].columns;
      // Copied before the range is renumbered below, because the fit of the whole problem needs
      // the original columns.
      all.push_back(its);
      if (its.first == apart.first && its.count == apart.count) {
        levels = i;
        // An empty range makes the levels invisible to the swept models, which then never touch a
        // column for them.
        its = {};
      } else if (its.first > apart.first) {
        // If the levels are columns 1 to 100, an effect that began at column 101 now begins at
        // column 1.
        its.first -= apart.count;
      }
    }
    // Requires at least one effect, and that the last one has the highest columns.
    const std::int32_t end = all.back().End();  // columns after the effects always remain
    all.push_back({end, problem.columns - end});
    isEstimated = FitLeastSquares(problem, all).isEstimated;

    LeastSquaresProblem rest{
        .columns = problem.columns - apart.count, .products = {}, .threads = problem.threads};
    std::vector<std::int64_t> columns;
    for (std::int64_t i = 0; i <= problem.columns; ++i) {
      if (!apart.Has(i)) columns.push_back(i);
    }
    const auto product = [&](std::int64_t i, std::int64_t j) {
      return problem.shape.Get(problem.products, i, j);
    };
    for (std::size_t i = 0; i < columns.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) rest.products.push_back(product(columns[i], columns[j]));
    }
    // Both models judge singularity by these sizes. Sizes taken after the elimination would be
    // tiny for a column that the levels nearly determine, and its rounding errors would pass as
    // variation.
    const std::vector<double> sizes = DiagonalOf(rest);
    // Must be built before the loop below, which changes the products in place.
    without.emplace(rest, others, sizes);
    std::vector<std::pair<std::size_t, double>> met;
    for (std::int64_t level = apart.first; level < apart.End(); ++level) {
      CheckBetweenSteps(std::ssize(columns));
      const double rows = product(level, level);
      // An empty level would cause a division by 0, and it doesn't add to the rank.
      if (!(rows > 0)) continue;
      ++levelCount;
      met.clear();
      for (std::size_t i = 0; i < columns.size(); ++i) {
        if (const double its = product(level, columns[i]); its != 0) met.emplace_back(i, its);
      }
      // Levels have no rows in common, so each can be eliminated on its own. For a level with 4
      // rows in which two columns sum to 6 and 2, their product decreases by 6 * 2 / 4 = 3.
      // Columns without a share in the level are left out, as they would not change.
      for (std::size_t i = 0; i < met.size(); ++i) {
        for (std::size_t j = 0; j <= i; ++j) {
          rest.products[PackedPlace(met[i].first, met[j].first)] -= met[i].second * (met[j].second / rows);
        }
      }
    }
    beside.emplace(rest, others, sizes);
    ForgetDependent();
  }

  // Describes the full model and isn't updated by Drop; the elimination asks only before its first
  // step.
  bool IsEstimated(std::int32_t column) const { return isEstimated[static_cast<std::size_t>(column)] == '1'; }
  // An intercept has nothing left beside the levels and isn't counted twice: with 5 levels in use
  // and only an intercept besides, the rank is 5 with the levels and 1 without them.
  std::int32_t Rank() const { return hasLevels ? levelCount + beside->Rank() : without->Rank(); }
  double ErrorSS() const { return hasLevels ? beside->ErrorSS() : without->ErrorSS(); }
  void Drop(std::size_t effect, const std::vector<char>& isIn) {
    if (effect == levels) return void(hasLevels = false);
    // Both models follow each removal, so that the one without levels is up to date when the
    // levels are dropped.
    beside->Drop(effect, isIn);
    without->Drop(effect, isIn);
  }

  Loss LossOf(std::size_t effect, const std::vector<char>& isIn) {
    if (effect != levels) return (hasLevels ? beside : without)->LossOf(effect, isIn);
    return {std::max(without->ErrorSS() - ErrorSS(), 0.0), static_cast<double>(Rank() - without->Rank())};
  }

 private:
  // Effects without an estimate are never in the model, even if they had one without the levels.
  void ForgetDependent() {
    std::vector<char> isIn(others.size(), true);
    for (std::size_t i = 0; i < others.size(); ++i) {
      const ColumnRange& its = others[i].columns;
      // Back to the numbering of the whole problem, which IsEstimated expects.
      const std::int32_t first = its.first + (its.first >= apart.first ? apart.count : 0);
      bool isKept = i == levels || !others[i].isRemovable;
      for (std::int32_t column = 0; column < its.count; ++column) isKept |= IsEstimated(first + column);
      if (isKept) continue;
      Drop(i, isIn);
      // Keeps the next calls of Drop from sweeping the columns of this effect in again.
      isIn[i] = false;
    }
  }

  const ColumnRange apart;
  std::vector<SelectableEffect> others;  // their columns are numbered without those of the levels
  std::size_t levels = 0;                // index of their effect
  std::string isEstimated;
  std::int32_t levelCount = 0;
  bool hasLevels = true;
  std::optional<SweptEffects> beside, without;
};

// A fit in double precision with the interface of PreciseFit.
class PlainFit {
 public:
  PlainFit(const LeastSquaresProblem& problem, std::span<const ColumnRange> wanted)
      : fit(FitLeastSquares(problem, wanted)) {}

  bool IsEstimated(std::int32_t column) const {
    return fit.isEstimated[static_cast<std::size_t>(column)] == '1';
  }
  std::int32_t Rank() const { return fit.rank; }
  // In the type of PreciseFit, so that RefittedEffects can subtract either kind.
  DoubleDouble ErrorSS() const { return {fit.errorSS}; }

 private:
  LinearFit fit;
};

// A model that is fitted again whenever an effect is removed.
template <typename Problem, typename Fit>
class RefittedEffects {
 public:
  RefittedEffects(const Problem& itsProblem, std::span<const SelectableEffect> itsEffects)
      : problem(itsProblem), effects(itsEffects) {
    // An index past the last effect means that none is left out.
    fit.emplace(problem, Without(effects.size(), std::vector<char>(effects.size(), true)));
  }

  bool IsEstimated(std::int32_t column) const { return fit->IsEstimated(column); }
  std::int32_t Rank() const { return fit->Rank(); }
  double ErrorSS() const { return fit->ErrorSS().high; }
  void Drop(std::size_t effect, const std::vector<char>& isIn) {
    fit.emplace(problem, Without(effect, isIn));
  }

  Loss LossOf(std::size_t effect, const std::vector<char>& isIn) const {
    const Fit trial(problem, Without(effect, isIn));
    // Subtracted before rounding to double, since a small loss could vanish in the difference of
    // two large rounded sums.
    return {std::max((trial.ErrorSS() - fit->ErrorSS()).high, 0.0),
            static_cast<double>(Rank() - trial.Rank())};
  }

 private:
  // Columns after the effects always remain.
  std::vector<ColumnRange> Without(std::size_t effect, const std::vector<char>& isIn) const {
    std::vector<ColumnRange> ranges;
    for (std::size_t i = 0; i < effects.size(); ++i) {
      if (isIn[i] && i != effect) ranges.push_back(effects[i].columns);
    }
    const std::int32_t end = effects.back().columns.End();
    ranges.push_back({end, problem.columns - end});
    return ranges;
  }

  const Problem& problem;
  const std::span<const SelectableEffect> effects;
  std::optional<Fit> fit;
};

// Backward elimination with any of these models.
template <typename Model>
std::vector<char> EliminateEffects(Model model, std::span<const SelectableEffect> effects,
                                   double observations, double stayLevel, DropTest test, std::size_t most) {
  std::vector<char> isIn;
  for (const auto& [columns, isRemovable, removedAfter] : effects) {
    // A removable effect without any estimated column counts as out from the start. Others that
    // can't be removed stay in regardless.
    isIn.push_back(!isRemovable);
    for (std::int32_t i = columns.first; i < columns.End(); ++i) isIn.back() |= model.IsEstimated(i);
  }
  // An effect has to wait until all effects in its list are out, so each removal may permit others
  // in the next step.
  const auto isRemovable = [&](const SelectableEffect& effect) {
    return effect.isRemovable &&
           std::ranges::none_of(effect.removedAfter, [&](std::size_t other) { return isIn[other]; });
  };
  for (; most > 0; --most) {
    const double errorDF = std::max(observations - model.Rank(), 0.0);
    // Only effects above the stay level can be chosen. With a level of 0.05 the search starts at
    // -3.0; of two effects with -1.2 and -0.7, the second is removed. The first one wins a tie.
    double worst = std::log(stayLevel);
    std::size_t removed = effects.size();
    for (std::size_t i = 0; i < effects.size(); ++i) {
      if (!isIn[i] || !isRemovable(effects[i])) continue;
      const Loss loss = model.LossOf(i, isIn);
      const double logP = test(loss.ss, loss.df, model.ErrorSS(), errorDF);
      // Written so that a NaN from the test also keeps the effect in.
      if (!(logP > worst)) continue;
      worst = logP;
      removed = i;
    }
    if (removed == effects.size()) break;
    model.Drop(removed, isIn);
    isIn[removed] = false;
  }
  return isIn;
}

}  // namespace

// The logarithm keeps tiny p-values distinguishable. A loss of 12 with 2 degrees of freedom and an
// error of 30 with 10 give F = 6 / 3 = 2.
double LogPOfF(double ss, double df, double errorSS, double errorDF) {
  if (!(df > 0) || !(errorDF > 0)) return kMissing;
  // With a perfect fit any loss is extremely significant, expressed by the lowest finite number;
  // without a loss the ratio is undefined.
  if (errorSS <= 0) return ss > 0 ? -std::numeric_limits<double>::max() : kMissing;
  double lower, upper;
  const double f = ss / df / (errorSS / errorDF);
  return zlogFNCApproxLarge(f, df, errorDF, 0, &lower, &upper) == 0 ? upper : kMissing;
}

// Takes the loss itself as the statistic and ignores the error, whose parameters only match the
// signature of LogPOfF.
double LogPOfChiSquare(double ss, double df, double, double) {
  if (!(df > 0)) return kMissing;
  if (ss == 0) return 0;
  CncRecord record{};
  record.x = ss;
  record.df = df;
  record.eps = kNoError;
  record.request = 1;
  return zlogcnc(&record) == 0 ? record.logQ : kMissing;
}

std::vector<char> SelectEffects(const LeastSquaresProblem& problem, std::span<const SelectableEffect> effects,
                                double observations, double stayLevel, DropTest test, std::size_t most) {
  // Checked first, because the swept models below can't be used for such a shape even if it also
  // has levels apart.
  if (problem.shape.slopes[0] > 0) {
    return EliminateEffects(RefittedEffects<LeastSquaresProblem, PlainFit>(problem, effects), effects,
                            observations, stayLevel, test, most);
  }
  if (problem.shape.apart.count > 0) {
    return EliminateEffects(EffectsBesideLevels(problem, effects), effects, observations, stayLevel, test,
                            most);
  }
  // Here the products are plainly packed, as SweptEffects requires: it copies them and finds
  // elements by PackedRow.
  return EliminateEffects(SweptEffects(problem, effects, DiagonalOf(problem)), effects, observations,
                          stayLevel, test, most);
}

std::vector<char> SelectEffects(const PreciseProblem& problem, std::span<const SelectableEffect> effects,
                                double observations, double stayLevel, DropTest test, std::size_t most) {
  // Each trial is a complete fit in double-double precision. The fits refer to the problem, which
  // must outlive the elimination.
  return EliminateEffects(RefittedEffects<PreciseProblem, PreciseFit>(problem, effects), effects,
                          observations, stayLevel, test, most);
}

}  // namespace zolt
