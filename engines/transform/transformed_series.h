// Statistics and quantiles of transformed columns (a column and its value steps).
#pragma once

#include <span>
#include <vector>

#include "engines/transform/value_steps.h"
#include "numeric/statistics/summary_stats.h"
#include "request/request.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// A column after some value steps, with its statistics.
struct TransformedSeries {
  const qjVar* column;  // for text columns there are only numbers of rows
  ValueSteps steps{};
  SummaryStats stats{};
};

// Rows with an optional weight column. Rows with a missing weight are excluded.
struct WeightedRows {
  VisibleTable visible;
  const qjVar* weight = nullptr;
};

// Returns whether the steps are monotone and don't make values missing.
bool KeepsOrder(const TransformedSeries& series);

// Computes the statistics. Collective; all processes get the same result.
Status Summarize(RequestContext& ccx, const WeightedRows& rows, std::span<TransformedSeries> series);

// Quantiles of several series.
class Quantiles {
 public:
  // Returns the midpoint of the two neighbouring values.
  double Of(std::size_t series, double percentage) const;

 private:
  friend class QuantileSearch;
  std::vector<double> percentages;  // ascending
  std::vector<double> neighbours;   // two for each percentage, by series
};

// Finds quantiles of series that have their statistics. Quantiles of unchanged columns can be found
// beforehand in one search: those of series with monotone steps are derived from them.
class QuantileSearch {
 public:
  QuantileSearch(RequestContext& request, const WeightedRows& itsRows) : ccx(request), rows(itsRows) {}

  // This and the next function are collective.
  Status Prepare(std::vector<TransformedSeries> columns, std::vector<double> percentages);
  Status Find(std::span<const TransformedSeries> series, std::vector<double> percentages,
              Quantiles& found) const;

 private:
  // Returns an empty list if the quantiles must be searched.
  std::vector<double> Derive(const TransformedSeries& series, const std::vector<double>& percentages) const;
  Status Search(std::span<const TransformedSeries> series, Quantiles& found) const;

  RequestContext& ccx;
  const WeightedRows& rows;
  std::vector<TransformedSeries> prepared;
  Quantiles known;
};

// Gini's mean difference: the mean distance between two values of a column. Collective.
Status FindGiniDifference(RequestContext& ccx, const WeightedRows& rows, const TransformedSeries& series,
                          double& found);

// Whether there are any values, regardless of their weights.
inline bool HasValues(const SummaryStats& stats) { return stats.min <= stats.max; }
// As reported: the deviation of a single value is 0.
double MeanOf(const SummaryStats& stats);
double DeviationOf(const SummaryStats& stats);

}  // namespace zolt
