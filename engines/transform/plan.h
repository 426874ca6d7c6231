// Plan of a request for transformations, made before rows are read: the columns, their order, and the names
// of the results.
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

// A column that is the input or target of a transformation.
struct TransformVariable {
  const qjVar* column;
  bool hasLevels = false;   // needs a list of its distinct values
  bool hasClasses = false;  // rows are counted by them
  std::size_t uses = 0;

  // Results of the fit. For texts only the numbers of rows.
  SummaryStats stats{};
  double mean = kMissing, deviation = kMissing;
  double q1 = kMissing, median = kMissing, q3 = kMissing;
  double giniDifference = kMissing, mad = kMissing;
  std::size_t levelCount = 0;
  LevelList levels{};  // not for too many levels, unless they are classes

  bool IsNumeric() const { return column->type == qjVar::kNumeric; }
};

// A column with one of its transformations.
struct TransformedColumn {
  static constexpr std::size_t kNone = -1;

  const Transformation* transformation;
  std::size_t variable;
  std::size_t target = kNone;  // index in variables
  std::string event{};
  Text result{};  // name of the resulting column

  // Results of the fit.
  double imputed = kMissing;
  double low = kMissing, high = kMissing;  // values beyond are outliers
  double zLocation = kMissing;
  double location = kMissing, scale = kMissing;
  ValueSteps steps{};  // excluding imputation
  ValueBins bins{};
  std::vector<BinTotals> totals{};  // one for each bin
  double withoutBin = 0;            // rows
  std::vector<double> classCounts{};
  std::size_t eventClass = kNone;
  std::uint32_t statistics = 0;  // those that could be computed
  Association association{};

  ClassedBins Classed(std::size_t classes) const {
    return {totals, classCounts, classes, eventClass, transformation->adjustment};
  }
};

// The transformations of a request, with the columns and variables that they use.
struct TransformPlan {
  std::vector<Transformation> transformations;  // first in the order of the request, then by name
  const qjVar* weight = nullptr;
  bool needsNames = false;   // results become columns or variables
  bool needsTotals = false;  // of all bins
  // For our own client:
  bool hasOpenBins = false;    // the first and last bin are unbounded
  bool acceptsTiny = false;    // functions accept tiny values and units
  bool countsImputed = false;  // bins contain the rows with imputed values
  bool skipsEmpty = false;     // empty bins don't count for the measures of events

  bool areNamesMade = false;  // some transformations have generated names
  // Numeric variables without levels, then those with levels, then texts.
  std::vector<TransformVariable> variables;
  std::size_t numericCount = 0;
  std::vector<TransformedColumn> columns;  // by transformation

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

// Returns ZOLT_E_VAR_NAME_MISSING if no transformation is possible. Each excluded transformation contains its
// reason.
Status PlanTransforms(RequestContext& ccx, TransformPlan& plan);

}  // namespace zolt
