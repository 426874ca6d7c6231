// What a request transforms, before its rows are read: which columns, in which order, and under which names
// the results are known.
#pragma once

#include <cstddef>
#include <functional>
#include <vector>

#include "engines/transform/transformation.h"
#include "engines/transform/value_bins.h"
#include "engines/transform/value_steps.h"
#include "groups/list_levels.h"
#include "numeric/statistics/summary_stats.h"
#include "request/request.h"

namespace zolt {

// A column that some transformation uses, as an input or as a target.
struct TransformVariable {
  const qjVar* column;
  bool hasLevels = false;   // its different values count
  bool hasClasses = false;  // and rows are counted by them
  std::size_t uses = 0;

  // What is found of it. Of texts only the numbers of rows.
  SummaryStats stats{};
  double mean = kMissing, deviation = kMissing;
  double q1 = kMissing, median = kMissing, q3 = kMissing;
  double giniDifference = kMissing, mad = kMissing;
  std::size_t levelCount = 0;
  LevelList levels{};  // without those that are many and no classes

  bool IsNumeric() const { return column->type == qjVar::kNumeric; }
};

// One column under one transformation.
struct TransformedColumn {
  static constexpr std::size_t kNone = -1;

  const Transformation* transformation;
  std::size_t variable;
  std::size_t target = kNone;  // a variable
  std::string event{};
  Text result{};  // the name of what it becomes

  // What is found of it.
  double imputed = kMissing;
  double low = kMissing, high = kMissing;  // beyond are outliers
  double zLocation = kMissing;
  double location = kMissing, scale = kMissing;
  ValueSteps steps{};  // without imputation
  ValueBins bins{};
  std::vector<BinTotals> totals{};  // one a bin
  double withoutBin = 0;            // rows
  std::vector<double> classCounts{};
  std::size_t eventClass = kNone;
  std::uint32_t statistics = 0;  // that could be worked out
  Association association{};

  ClassedBins Classed(std::size_t classes) const {
    return {totals, classCounts, classes, eventClass, transformation->adjustment};
  }
};

struct TransformPlan {
  std::vector<Transformation> transformations;  // as they were asked for; then in the order of their names
  const qjVar* weight = nullptr;
  bool needsNames = false;   // results become columns or variables
  bool needsTotals = false;  // of all bins
  bool hasOpenBins = false;  // for our own client: values beyond those that were learnt have a bin, too

  bool areNamesMade = false;  // for some transformations
  // Numbers without levels, then those that have some, then texts.
  std::vector<TransformVariable> variables;
  std::size_t numericCount = 0;
  std::vector<TransformedColumn> columns;  // transformation by transformation

  template <typename Condition>
  bool Any(Condition condition) const {
    return std::ranges::any_of(
        transformations, [&](const Transformation& t) { return t.IsActive() && std::invoke(condition, t); });
  }
  const TransformVariable& VariableOf(const TransformedColumn& column) const {
    return variables[column.variable];
  }
  std::size_t ClassesOf(const TransformedColumn& column) const {
    return column.target == column.kNone ? 0 : variables[column.target].levelCount;
  }
};

// Fails with ZOLT_E_VAR_NAME_MISSING when nothing is left to do. Transformations that can't be done tell why.
Status PlanTransforms(RequestContext& ccx, TransformPlan& plan);

}  // namespace zolt
