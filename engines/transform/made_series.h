// Statistics and quantiles of numbers that are made of columns, as value steps say.
#pragma once

#include <span>
#include <vector>

#include "engines/transform/value_steps.h"
#include "numeric/statistics/summary_stats.h"
#include "request/request.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

struct MadeSeries {
  const qjVar* column;  // of a text only the numbers of rows are told
  ValueSteps steps{};
  SummaryStats stats{};
};

// Rows with the weights that they have, if any. Rows without theirs aren't among them.
struct WeightedRows {
  Work work;
  const qjVar* weight = nullptr;
};

// Whether larger values of the column stay at least as large, and none goes.
bool KeepsOrder(const MadeSeries& series);

// Fills in the statistics, the same in all processes. Collective.
Status Summarize(RequestContext& ccx, const WeightedRows& rows, std::span<MadeSeries> series);

class Quantiles {
 public:
  // Between the two neighbours that it has.
  double Of(std::size_t series, double percentage) const;

 private:
  friend class QuantileSearch;
  std::vector<double> percentages;  // ascending
  std::vector<double> neighbours;   // two a percentage, of one series after the other
};

// Finds quantiles of series that have their statistics. Those of columns as they are can be found beforehand
// in one search: then series that keep the order of their column have theirs at the same places.
class QuantileSearch {
 public:
  QuantileSearch(RequestContext& request, const WeightedRows& itsRows) : ccx(request), rows(itsRows) {}

  // Collective, like the next one.
  Status Prepare(std::vector<MadeSeries> columns, std::vector<double> percentages);
  Status Find(std::span<const MadeSeries> series, std::vector<double> percentages, Quantiles& found) const;

 private:
  // Nothing when it has to be searched.
  std::vector<double> Derive(const MadeSeries& series, const std::vector<double>& percentages) const;
  Status Search(std::span<const MadeSeries> series, Quantiles& found) const;

  RequestContext& ccx;
  const WeightedRows& rows;
  std::vector<MadeSeries> prepared;
  Quantiles known;
};

// The mean distance between two values of a column. Collective.
Status FindGiniDifference(RequestContext& ccx, const WeightedRows& rows, const MadeSeries& series,
                          double& found);

inline bool HasValues(const SummaryStats& stats) { return stats.min <= stats.max; }  // whatever they weigh
// As they are reported: of a single value the deviation is 0.
double MeanOf(const SummaryStats& stats);
double DeviationOf(const SummaryStats& stats);

}  // namespace zolt
