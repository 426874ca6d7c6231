// What a fit has found, for each group of rows.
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

// Of models that aren't fitted by least squares.
struct LikelihoodFit {
  double logarithm = kMissing;  // of the likelihood, with its constant
  double scale = 1;
  double scaleError = kMissing;
  NewtonSearch::End end = NewtonSearch::kNoValue;
  std::vector<NewtonSearch::Step> steps;
  LikelihoodTotals totals;  // what was known at the start

  // Events that columns tell for certain: the estimates grow without end, but predict as well as any.
  bool isSeparated = false;

  bool HasConverged() const { return NewtonSearch::IsConverged(end); }
};

struct FittedModel {
  RowCounts counts;
  bool isFound = false;             // else it predicts nothing
  bool isDoubtful = false;          // see precise_models.h
  std::vector<ColumnRange> ranges;  // of the effects
  std::vector<char> isIn;           // which of them are in the model
  std::vector<double> centres;      // of the design's continuous variables; none where products need none
  LinearFit fit;
  std::vector<HypothesisTest> tests;  // of the effects; missing degrees of freedom when one was too wide
  double validationSS = kMissing;     // of the errors of prediction
  LikelihoodFit likelihood;

  // Whether anybody knows how sure its estimates are.
  bool HasErrors() const { return isFound && !likelihood.isSeparated; }
  // Of the errors.
  double DF() const {
    const double observations = counts.observationsUsed;
    return std::max(observations - fit.rank, 0.0);
  }
  double Variance() const { return DF() > 0 ? fit.errorSS / DF() : kMissing; }
};

struct FittedModels {
  explicit FittedModels(const ModelDesign& design) : groups(design.groups.keys) {}

  // The values of a model's group, as clients get them.
  std::string Key(std::size_t model) const {
    return GroupText(groups, static_cast<std::uint32_t>(model), groups.ColumnCount());
  }
  // Where its class columns are.
  const std::vector<ClassColumns::Cells>* Cells(std::size_t model) const {
    return Cells(groups, static_cast<std::uint32_t>(model));
  }
  const std::vector<ClassColumns::Cells>* Cells(const GroupKeys& keys, std::uint32_t group) const {
    const std::size_t count = keys.ColumnCount();
    return columns.Of(count > 0 ? GroupText(keys, group, count) : "");
  }

  ClassColumns columns;
  GroupKeys groups;  // one for each model, in their order
  std::vector<FittedModel> models{};
  // Where models stay with the owners of their groups: how many there are in all processes, and, for the one
  // that talks to the client, their order.
  std::int64_t spread = 0;
  std::vector<GroupPlace> order{};
  Family family{};  // of models by maximum likelihood
};

}  // namespace zolt
