/*
 * Connects the variables of a network with the columns of a table. For a new network,
 * DescribeVariables derives the variables from the columns: the levels of class variables, and the
 * range, mean and deviation of numbers. For an existing network, FindVariables goes the other way
 * and looks up a column by name for each input and, if there is one, for the target, and prepares
 * the key by which rows are read.
 */
#include "engines/networks/network_columns.h"

#include <algorithm>
#include <cmath>

#include "engines/values/min_max.h"
#include "groups/decimals.h"
#include "groups/list_levels.h"
#include "tables/table.h"

namespace zolt {
namespace {

Status KeyOf(RequestContext& ccx, const VisibleTable& visible, const NetworkSource& source, KeyColumn& key) {
  // A number needs nothing but its place in the row. A class column is set up by GroupBy, and its
  // missing values are kept as a level, just as in FindLevels, so that both see the same levels.
  if (!source.isClass) {
    key.place = PlaceOf(*source.column.column);
    return {};
  }
  GroupBy groupBy;
  RETURN_IF_FAILED(groupBy.AddTexts(ccx, visible, source.column));
  key = groupBy.keys.front();
  key.keepsMissing = true;
  return {};
}

// Missing values have a level, too.
Status FindLevels(RequestContext& ccx, const VisibleTable& visible, const NetworkSource& source,
                  std::vector<std::string>& texts) {
  GroupBy groupBy;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.AddTexts(ccx, visible, source.column); }));
  groupBy.keys.front().keepsMissing = true;
  LevelList levels;
  RETURN_IF_FAILED(ListLevels(ccx, visible, groupBy, levels));
  return Agreed(ccx, [&] {
    for (std::uint32_t i = 0; i < levels->Size(); ++i) texts.emplace_back(levels->Text(i, 0));
    return Status();
  });
}

}  // namespace

// The first match wins. The result points into `sources` and is valid as long as that vector
// doesn't change.
const NetworkSource* FindSource(const std::vector<NetworkSource>& sources, const NetworkVariable& variable) {
  const auto isSame = [&](const NetworkSource& source) {
    return IsSameName(source.column.column->name, variable.name);
  };
  const auto found = std::ranges::find_if(sources, isSame);
  return found == sources.end() ? nullptr : &*found;
}

Status DescribeVariables(RequestContext& ccx, const VisibleTable& visible,
                         const std::vector<NetworkSource>& sources, std::vector<NetworkVariable>& variables) {
  const auto refuse = [&] {
    return ccx.journal->Report(ZOLT_E_VAR_ALL_MISSING, {TextView(visible.table->wideName)});
  };
  std::vector<const qjVar*> numbers;
  for (const NetworkSource& source : sources) {
    NetworkVariable& variable = variables.emplace_back();
    variable.name = source.column.column->name;
    variable.isClass = source.isClass;
    if (variable.isClass) {
      RETURN_IF_FAILED(FindLevels(ccx, visible, source, variable.levels));
      // Missing values count as a level, so a column without levels means that there are no rows.
      if (variable.levels.empty()) return refuse();
    } else {
      numbers.push_back(source.column.column);
    }
  }
  if (numbers.empty()) return {};
  std::vector<SummaryStats> ranges;
  // One call covers all numeric columns. The results are in the order of `numbers`, so `range`
  // advances only at numeric variables: for a number, a class and another number, the second range
  // belongs to the third variable.
  RETURN_IF_FAILED(GetMinMax(ccx, visible, numbers, ranges));
  auto range = ranges.begin();
  for (NetworkVariable& variable : variables) {
    if (variable.isClass) continue;
    if (range->n == 0) return refuse();
    variable.minimum = range->min;
    variable.maximum = range->max;
    variable.mean = range->sum / range->n;
    // The deviations may be taken from a value other than the mean, which the shift corrects. With
    // n 4, sumDev 2 and sumSqDev 5, the variance is 1.25 - 0.25 = 1. The divisor is n, not n - 1,
    // and rounding can't lead to the root of a negative number.
    const double shift = range->sumDev / range->n;
    variable.deviation = std::sqrt(std::max(range->sumSqDev / range->n - shift * shift, 0.0));
    ++range;
  }
  return {};
}

Status FindVariables(RequestContext& ccx, const VisibleTable& visible,
                     const std::vector<NetworkSource>& sources, const NetworkModel& model,
                     NetworkColumns& columns) {
  const TextView table = visible.table->wideName;
  const auto add = [&](const NetworkVariable& variable, NetworkSource source, KeyColumn& key) -> Status {
    // The model decides whether the column is a class variable, whatever the source says. `source`
    // is a copy, so the list of the caller keeps its own setting.
    source.isClass = variable.isClass;
    if (HaveDecimals(variable.levels)) ShowDecimals(visible, source.column);
    if (!variable.isClass && source.column.column->type != qjVar::kNumeric) {
      return ccx.journal->Report(ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, {TextView(variable.name), table});
    }
    return KeyOf(ccx, visible, source, key);
  };
  for (const NetworkVariable& variable : model.inputs) {
    const NetworkSource* const source = FindSource(sources, variable);
    if (!source) return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {TextView(variable.name), table});
    RETURN_IF_FAILED(add(variable, *source, columns.inputs.emplace_back()));
  }
  if (model.kind == NetworkTarget::Inputs) return {};
  const NetworkSource* const source = FindSource(sources, model.target);
  // A table without the target is no error; `columns.target` is just not set.
  return source ? add(model.target, *source, columns.target.emplace()) : Status();
}

}  // namespace zolt
