#include "engines/transform/transformed_series.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engines/values/percentiles.h"
#include "groups/scan_groups.h"
#include "request/columns.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Weights are frequencies: the number of values is their sum.
void AddWeighted(std::span<const double> values, const double* weights, SummaryStats& stats) {
  SummaryStats added;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const double value = values[i], weight = weights[i];
    if (IsMissing(value)) {
      added.nMiss += weight;
      continue;
    }
    if (!HasValues(added)) added.shift = added.min = added.max = value;
    const double deviation = value - added.shift;
    added.n += weight;
    added.min = std::min(added.min, value);
    added.max = std::max(added.max, value);
    added.sum += weight * value;
    added.sumDev += weight * deviation;
    added.sumSqDev += weight * deviation * deviation;
  }
  stats.Merge(added);
}

// Statistics of several series.
struct Summaries {
  std::span<const TransformedSeries> series;
  std::span<const ValueLocation> places;
  const ValueLocation* weight;
  std::vector<SummaryStats> stats;

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost], weights[SelectedRows::kMost];
    if (weight) rows.Gather(*weight, weights);
    for (std::size_t i = 0; i < series.size(); ++i) {
      GatherValues(rows, places[i], values);
      const std::span all(values, rows.Size());
      ApplySteps(series[i].steps, all);
      weight ? AddWeighted(all, weights, stats[i]) : stats[i].Add(all);
    }
  }
  void Merge(const Summaries& other) {
    for (std::size_t i = 0; i < stats.size(); ++i) stats[i].Merge(other.stats[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(stats)); }
};

// Number of rows with a value, or the sum of their weights.
struct RowWeight {
  static constexpr bool kTakesAnyOrder = true;
  const ValueLocation* weight = nullptr;  // only set in this process; others send only their sums
  double rows = 0;

  void AddRow(const SelectedRows& from, std::size_t row) {
    double value = 1;
    if (weight) from.Gather(*weight, row, 1, &value);
    rows += value;
  }
  void Merge(const RowWeight& other) { rows += other.rows; }
};

std::vector<ValueLocation> PlacesOf(std::span<const TransformedSeries> series) {
  std::vector<ValueLocation> places;
  for (const TransformedSeries& each : series) places.push_back(PlaceOf(*each.column));
  return places;
}

}  // namespace

Status Summarize(RequestContext& ccx, const WeightedRows& rows, std::span<TransformedSeries> series) {
  if (series.empty()) return {};
  const std::vector<ValueLocation> places = PlacesOf(series);
  const ValueLocation weight = rows.weight ? PlaceOf(*rows.weight) : ValueLocation();
  Summaries found{series, places, rows.weight ? &weight : nullptr, std::vector<SummaryStats>(series.size())};
  RETURN_IF_FAILED(RowScan(ccx, rows.visible).Run(found));
  for (std::size_t i = 0; i < series.size(); ++i) series[i].stats = found.stats[i];
  return {};
}

bool KeepsOrder(const TransformedSeries& series) {
  return std::ranges::all_of(series.steps, &ValueStep::KeepsOrder);
}

double Quantiles::Of(std::size_t series, double percentage) const {
  const auto place = std::ranges::lower_bound(percentages, percentage) - percentages.begin();
  const double* const both = &neighbours[2 * (series * percentages.size() + static_cast<std::size_t>(place))];
  return both[0] == both[1] ? both[0] : std::midpoint(both[0], both[1]);
}

Status QuantileSearch::Prepare(std::vector<TransformedSeries> columns, std::vector<double> percentages) {
  RETURN_IF_FAILED(Find(columns, std::move(percentages), known));
  prepared = std::move(columns);
  return {};
}

Status QuantileSearch::Find(std::span<const TransformedSeries> series, std::vector<double> percentages,
                            Quantiles& found) const {
  std::ranges::sort(percentages);
  percentages.erase(std::unique(percentages.begin(), percentages.end()), percentages.end());
  std::vector<TransformedSeries> searched;
  std::vector<std::vector<double>> derived;
  for (const TransformedSeries& each : series) {
    if (derived.emplace_back(Derive(each, percentages)).empty()) searched.push_back(each);
  }
  found.percentages = std::move(percentages);
  RETURN_IF_FAILED(Search(searched, found));
  if (searched.size() == series.size()) return {};
  const std::vector<double> others = std::move(found.neighbours);
  found.neighbours.clear();
  auto next = others.begin();
  for (const std::vector<double>& mine : derived) {
    const auto end = next + (mine.empty() ? 2 * std::ssize(found.percentages) : 0);
    found.neighbours.insert(found.neighbours.end(), mine.begin(), mine.end());
    found.neighbours.insert(found.neighbours.end(), next, end);
    next = end;
  }
  return {};
}

std::vector<double> QuantileSearch::Derive(const TransformedSeries& series,
                                           const std::vector<double>& percentages) const {
  const auto column = std::ranges::find(prepared, series.column, &TransformedSeries::column);
  if (column == prepared.end() || !KeepsOrder(series)) return {};
  const auto first = static_cast<std::size_t>(column - prepared.begin()) * known.percentages.size();
  std::vector<double> neighbours;
  for (const double percentage : percentages) {
    const auto place = std::ranges::lower_bound(known.percentages, percentage);
    if (place == known.percentages.end() || *place != percentage) return {};
    const std::size_t at = 2 * (first + static_cast<std::size_t>(place - known.percentages.begin()));
    neighbours.insert(neighbours.end(), {known.neighbours[at], known.neighbours[at + 1]});
  }
  ApplySteps(series.steps, neighbours);
  return neighbours;
}

Status QuantileSearch::Search(std::span<const TransformedSeries> series, Quantiles& found) const {
  if (series.empty() || found.percentages.empty()) return {};
  const std::vector<ValueLocation> places = PlacesOf(series);
  std::vector<SummaryStats> stats;
  for (const TransformedSeries& each : series) stats.push_back(each.stats);
  const auto change = [&](std::size_t i, std::span<double> values) { ApplySteps(series[i].steps, values); };
  return FindNeighbours(ccx, rows.visible, {places, stats, change}, {found.percentages}, found.neighbours);
}

Status FindGiniDifference(RequestContext& ccx, const WeightedRows& rows, const TransformedSeries& series,
                          double& found) {
  GroupBy groupBy;
  groupBy.options.byValue = true;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.AddValues(ccx, rows.visible, {series.column, {}}); }));
  const ValueLocation weight = rows.weight ? PlaceOf(*rows.weight) : ValueLocation();
  const StatePerGroup<RowWeight> fresh({rows.weight ? &weight : nullptr});
  Groups<StatePerGroup<RowWeight>> counts;
  RETURN_IF_FAILED(ScanGroups(ccx, rows.visible, groupBy, fresh, counts, GroupsAt::General));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // Each value is the larger one in as many pairs as there are values below it.
    double below = 0, sum = 0, sumBelow = 0;
    for (const GroupPlace place : OrderGroups(counts, groupBy.orders)) {
      double value = counts.Keys(place).Column(0).Number(counts.Keys(place).Level(place.number, 0));
      ApplySteps(series.steps, {&value, 1});
      if (IsMissing(value)) continue;
      const double rowsOfValue = counts[place].rows;
      value -= series.stats.shift;
      sum += rowsOfValue * (value * below - sumBelow);
      below += rowsOfValue;
      sumBelow += rowsOfValue * value;
    }
    found = below > 1 ? sum / (below * (below - 1) / 2) : kMissing;
    return Status();
  }));
  ccx.Grid().Broadcast(found, ccx.Grid().Size() - 1);
  return {};
}

double MeanOf(const SummaryStats& stats) {
  const double mean = stats.shift + stats.sumDev / stats.n;
  return stats.n > 0 && std::isfinite(mean) ? mean : kMissing;
}

double DeviationOf(const SummaryStats& stats) {
  const double squares = stats.sumSqDev - stats.sumDev * stats.sumDev / stats.n;
  if (!(stats.n > 0) || !std::isfinite(squares)) return kMissing;
  if (squares <= 0 || stats.min == stats.max) return 0;
  return stats.n > 1 ? std::sqrt(squares / (stats.n - 1)) : kMissing;
}

}  // namespace zolt
