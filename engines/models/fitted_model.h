// The results of a fit for each group of rows.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engines/models/class_columns.h"
#include "engines/models/model_sums.h"
#include "host/api/missing.h"
#include "numeric/likelihood/family.h"
#include "numeric/linear/effect_tests.h"
#include "numeric/linear/least_squares.h"
#include "numeric/optimize/newton.h"

namespace zolt {

// Additional results of maximum likelihood models.
struct LikelihoodFit {
  double logarithm = kMissing;  // of the likelihood, including its constant
  double scale = 1;
  double scaleError = kMissing;
  NewtonSearch::End end = NewtonSearch::kNoValue;
  std::vector<NewtonSearch::Step> steps;
  LikelihoodTotals totals;  // known before the search

  // Separation: columns determine some events, counts of 0, or most continuous responses with
  // certainty. So some parameters diverge, but predictions are fine.
  bool isSeparated = false;
  bool lacksErrors = false;  // also of the parameters that don't diverge
  // Columns of the levels whose rows are all predicted with certainty; empty if there are groups.
  std::vector<std::int32_t> certain{};

  bool HasConverged() const { return NewtonSearch::IsConverged(end); }
};

// Serialize the fit of shifted columns for other processes.
void AppendShifted(std::vector<std::byte>& bytes, const LinearFit& fit);
bool TakeShifted(std::span<const std::byte>& bytes, LinearFit& fit);

// The model of one group of rows.
struct FittedModel {
  RowCounts counts;
  bool isFound = false;             // otherwise it has no predictions
  bool isIllConditioned = false;    // see precise_models.h
  std::vector<ColumnRange> ranges;  // of the effects
  std::vector<char> isIn;           // whether each effect is in the model
  std::vector<double> centres;      // of the design's continuous variables; empty if products need none
  LinearFit fit;
  // Tests of the effects; degrees of freedom are missing if an effect has too many columns.
  std::vector<HypothesisTest> tests;
  double validationSS = kMissing;  // sum of squared prediction errors on the validation rows
  LikelihoodFit likelihood;

  // Whether its estimates have standard errors, except for parameters that diverge.
  bool HasErrors() const { return isFound && !likelihood.lacksErrors; }
  // Whether the likelihood has no maximum within the range of an effect's parameters.
  bool Diverges(std::size_t effect) const {
    const ColumnRange& its = ranges[effect];
    for (std::int32_t column = its.first; likelihood.isSeparated && column < its.End(); ++column) {
      const bool isEstimated = fit.isEstimated[static_cast<std::size_t>(column)] == '1';
      if (isEstimated && IsMissing(fit.Variance(column))) return true;
    }
    return false;
  }
  // Error degrees of freedom.
  double DF() const {
    const double observations = counts.observationsUsed;
    return std::max(observations - fit.rank, 0.0);
  }
  double Variance() const { return DF() > 0 ? fit.errorSS / DF() : kMissing; }
};

// The models of all groups.
struct FittedModels {
  explicit FittedModels(const ModelDesign& design) : groups(design.groups.keys) {}

  // The group of a model as clients get it.
  std::string Key(std::size_t model) const {
    return GroupText(groups, static_cast<std::uint32_t>(model), groups.ColumnCount());
  }
  // The class columns of a model.
  const std::vector<ClassColumns::Cells>* Cells(std::size_t model) const {
    return Cells(groups, static_cast<std::uint32_t>(model));
  }
  const std::vector<ClassColumns::Cells>* Cells(const GroupKeys& keys, std::uint32_t group) const {
    const std::size_t count = keys.ColumnCount();
    return columns.Of(count > 0 ? GroupText(keys, group, count) : "");
  }

  ClassColumns columns;
  GroupKeys groups;  // one for each model, in the same order
  std::vector<FittedModel> models{};
  // If models stay with the owners of their groups: their number in all processes, and on the coordinator
  // also their order.
  std::int64_t distributedCount = 0;
  std::vector<GroupPlace> order{};
  Family family{};  // of maximum likelihood models
};

}  // namespace zolt
