// Pairwise correlations of columns. Each one is computed over the rows that have values in both columns.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "actions/stats/wire.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "numeric/precision.h"
#include "numeric/statistics/pair_sums.h"
#include "numeric/statistics/summary_stats.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct CorrelationQuery : QJPLIM_CORR_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_CORR_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
  }
};

// Scan accumulator: sums of products for all pairs of columns, relative to the centres. Rows are buffered, so
// that they are summed in batches.
struct ProductSums {
  std::span<const ValueLocation> columns;  // owned by the caller, like the centres
  std::span<const Centre> centres;
  PairSums sums;
  ObservedValues buffered;

  void Add(const SelectedRows& rows) {
    if (buffered.count + rows.Size() > buffered.kMost) sums.Add(buffered, centres);
    for (std::size_t i = 0; i < columns.size(); ++i) rows.Gather(columns[i], buffered.Of(i) + buffered.count);
    buffered.count += rows.Size();
  }
  void Merge(const ProductSums& other) {
    sums.Merge(other.sums);
    ObservedValues rest = other.buffered;
    sums.Add(rest, centres);
  }
  Status MergeOver(Communicator& grid, Status mine) {
    std::span<double> numbers;
    KeepFirst(mine, Attempt([&] { return numbers = sums.Numbers(), Status(); }));
    return AddOverGrid(grid, mine, numbers);
  }
};

// Returns sum and count of each column in a sample of rows, taken at several places of the table.
Status Sample(RequestContext& ccx, std::span<const ValueLocation> columns, std::vector<double>& totals) {
  constexpr ChunkSizes kChunkSizes{.leastRows = 4096, .maxChunks = 16};
  constexpr std::int64_t kRowsPerChunk = SelectedRows::kMost;
  RowSource rows;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, rows));
  std::vector<RowChunk> chunks = SplitIntoChunks(rows, kChunkSizes);
  for (RowChunk& chunk : chunks) {
    chunk.resize(std::min(chunk.size(), std::size_t{1}));
    for (BlockRowRange& rowRange : chunk)
      rowRange.end = std::min(rowRange.end, rowRange.begin + kRowsPerChunk);
  }
  ColumnWise<SummaryStats> stats{columns, std::vector<SummaryStats>(columns.size())};
  RETURN_IF_FAILED(RowScan(ccx.Threads(), rows, chunks).Run(stats));
  for (const SummaryStats& column : stats.results) {
    totals.push_back(column.sum);
    totals.push_back(column.n);
  }
  return {};
}

// Estimates the mean of each column from a sample. Collective.
Status ChooseCentres(RequestContext& ccx, std::span<const ValueLocation> columns,
                     std::vector<Centre>& centres) {
  std::vector<double> totals;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Sample(ccx, columns, totals); }));
  AddOverGrid(ccx.Grid(), totals);
  for (std::size_t i = 0; i < totals.size(); i += 2) {
    const double mean = totals[i] / totals[i + 1];
    centres.push_back({std::isfinite(mean) ? mean : 0});
  }
  return {};
}

// Returns whether the mean of the values is more than `deviations` standard deviations away from the centre.
bool AreFar(double n, double sum, double squares, const Centre& centre, double deviations) {
  constexpr double kRounding = 1e-12;
  const double distance = sum / n, variance = squares / n - distance * distance;
  return distance * distance > deviations * deviations * variance &&
         std::abs(distance) > kRounding * std::abs(centre.middle * centre.scale);
}

// Moves the centres to the means if any of them is so far from its mean that precision is lost. Returns
// whether it has moved them.
bool MoveCentres(const PairSums& sums, std::vector<Centre>& centres) {
  constexpr double kFar = 10;
  std::vector<Centre> means = centres;
  bool isFar = false;
  for (std::size_t i = 0; i < centres.size(); ++i) {
    const PairSums::Pair all = sums.Of(i, i);
    if (all.n == 0) continue;
    isFar |= AreFar(all.n, all.x, all.xx, centres[i], kFar);
    means[i].middle += all.x / all.n / centres[i].scale;
  }
  if (isFar) centres = means;
  return isFar;
}

// Scales columns whose squares overflowed, so that their values are near 1. `isChanged` tells whether there
// are any. Collective.
Status ChooseScales(RequestContext& ccx, std::span<const ValueLocation> columns, const PairSums& sums,
                    std::vector<Centre>& centres, bool& isChanged) {
  bool isFar = false;
  for (std::size_t i = 0; i < centres.size(); ++i) {
    isFar |= centres[i].scale == 1 && !std::isfinite(sums.Of(i, i).xx);
  }
  isChanged = false;
  if (!isFar) return {};
  ColumnWise<SummaryStats> stats{columns, std::vector<SummaryStats>(columns.size())};
  RETURN_IF_FAILED(RowScan(ccx).Run(stats));
  for (std::size_t i = 0; i < centres.size(); ++i) {
    if (std::isfinite(sums.Of(i, i).xx)) continue;
    const SummaryStats& its = stats.results[i];
    const double largest = std::max(std::abs(its.min), std::abs(its.max));
    if (!std::isfinite(largest)) continue;
    centres[i] = {its.min / 2 + its.max / 2, ScaleFor(largest)};
    isChanged = true;
  }
  return {};
}

// Sums of squares and products of two columns, centred on the means of their common rows.
struct DistantPair {
  std::size_t x, y;
  double n = 0, meanX = 0, meanY = 0, xx = 0, yy = 0, xy = 0;

  void Add(double itsX, double itsY) { Merge({.x = x, .y = y, .n = 1, .meanX = itsX, .meanY = itsY}); }
  void Merge(const DistantPair& other) {
    if (other.n == 0) return;
    if (n == 0) return void(*this = other);
    const double all = n + other.n, share = other.n / all;
    const double fromX = other.meanX - meanX, fromY = other.meanY - meanY;
    xx += other.xx + fromX * fromX * n * share;
    yy += other.yy + fromY * fromY * n * share;
    xy += other.xy + fromX * fromY * n * share;
    meanX += fromX * share;
    meanY += fromY * share;
    n = all;
  }
};

// Scan accumulator for several of them.
struct DistantPairs {
  std::span<const ValueLocation> columns;  // owned by the caller
  std::vector<DistantPair> pairs{};

  void Add(const SelectedRows& rows) {
    double x[SelectedRows::kMost], y[SelectedRows::kMost];
    for (DistantPair& pair : pairs) {
      rows.Gather(columns[pair.x], x);
      rows.Gather(columns[pair.y], y);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (!IsMissing(x[i]) && !IsMissing(y[i])) pair.Add(x[i], y[i]);
      }
    }
  }
  void Merge(const DistantPairs& other) {
    for (std::size_t i = 0; i < pairs.size(); ++i) pairs[i].Merge(other.pairs[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(pairs)); }
};

// Computes pairs anew whose common rows have a mean far from the column's centre, because they would lose
// precision. That happens when rows are missing in the second column. Collective.
Status FindDistantPairs(RequestContext& ccx, const PairSums& sums, std::span<const Centre> centres,
                        DistantPairs& found) {
  constexpr double kFar = 1000;  // leaves ten significant digits
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    Effort effort;
    for (std::size_t x = 0; x < centres.size(); ++x) {
      effort.Spend(10 * x);
      for (std::size_t y = 0; y < x; ++y) {
        const PairSums::Pair pair = sums.Of(x, y);
        const bool isDistant = pair.n > 1 && (AreFar(pair.n, pair.x, pair.xx, centres[x], kFar) ||
                                              AreFar(pair.n, pair.y, pair.yy, centres[y], kFar));
        if (isDistant) found.pairs.push_back({x, y});
      }
    }
    return CheckForResults(ccx, static_cast<double>(found.pairs.size() * sizeof(DistantPair)));
  }));
  return found.pairs.empty() ? Status() : ScanRows(ccx, found);
}

// Returns missing if a column is constant except for rounding errors.
double Correlate(const PairSums::Pair& pair, double meanX, double meanY) {
  constexpr double kRounding = 1e-14;      // of a correlation
  constexpr double kOfValue = 1e-15;       // relative to the mean; a few units in the last place
  constexpr double kDifference = 1.1e-12;  // relative error after cancellation of squares
  const double n = pair.n;
  if (n < 2) return kMissing;
  const auto deviation = [n](double squares, double sum, double mean) {
    // The mean of a pair's rows can be far from the centre, when other rows are missing in the second column.
    const double ofMean = sum * sum / n, left = squares - ofMean;
    if (left <= ofMean * kDifference) return 0.0;
    const double rootOfSquares = std::sqrt(left);
    return rootOfSquares > std::sqrt(n) * std::abs(mean + sum / n) * kOfValue ? rootOfSquares : 0;
  };
  const double x = deviation(pair.xx, pair.x, meanX), y = deviation(pair.yy, pair.y, meanY);
  if (x == 0 || y == 0) return kMissing;
  const double correlation = (pair.xy - pair.x * pair.y / n) / x / y;
  return std::abs(correlation) < kRounding ? 0 : std::clamp(correlation, -1.0, 1.0);
}

Status Compute(RequestContext& ccx, Parameters<CorrelationQuery>& query, std::vector<double>& correlations) {
  RETURN_IF_FAILED(query.Read());
  const std::vector<ValueLocation> places = PlacesOf(query.columns);
  const double pairs = static_cast<double>(places.size()) * static_cast<double>(places.size());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckForResults(ccx, pairs * sizeof(PairSums::Pair)); }));
  std::vector<Centre> centres;
  RETURN_IF_FAILED(ChooseCentres(ccx, places, centres));

  RowScan rows(ccx);
  PairSums sums(places.size());
  for (bool isChanged = true; isChanged;) {
    ProductSums productSums{places, centres, PairSums(places.size()), ObservedValues(places.size())};
    RETURN_IF_FAILED(rows.Run(productSums));
    sums = std::move(productSums.sums);
    RETURN_IF_FAILED(ChooseScales(ccx, places, sums, centres, isChanged));
    isChanged = isChanged || MoveCentres(sums, centres);
  }
  DistantPairs distant{places};
  RETURN_IF_FAILED(FindDistantPairs(ccx, sums, centres, distant));
  CheckCapacity(correlations, places.size() * (places.size() + 1) / 2);
  Effort effort;
  for (std::size_t x = 0; x < places.size(); ++x) {
    effort.Spend(10 * x);
    for (std::size_t y = 0; y <= x; ++y) {
      const auto middle = [&](std::size_t i) { return centres[i].middle * centres[i].scale; };
      correlations.push_back(Correlate(sums.Of(x, y), middle(x), middle(y)));
    }
  }
  for (const DistantPair& its : distant.pairs) {
    const PairSums::Pair pair{.n = its.n, .x = 0, .y = 0, .xx = its.xx, .yy = its.yy, .xy = its.xy};
    correlations[its.x * (its.x + 1) / 2 + its.y] = Correlate(pair, its.meanX, its.meanY);
  }
  return {};
}

}  // namespace

Status Correlation(RequestContext& ccx) {
  Parameters<CorrelationQuery> query(ccx);
  std::vector<double> correlations;
  const Status status = SendStatus(ccx, Compute(ccx, query, correlations));
  QJPLIM_CORR head{};
  if (status.Ok()) head.columns = static_cast<std::int32_t>(query.columns.size());
  ccx.client.Write(head);
  if (status.Ok()) ccx.client.Write(std::as_bytes(std::span(correlations)));
  return status;
}

}  // namespace zolt
