// Box plots: boxes from the first to the third quartile, whiskers up to 1.5 times the interquartile range,
// and outliers.
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "actions/distributions/wire.h"
#include "engines/values/percentiles.h"
#include "engines/values/series.h"
#include "groups/group_selection.h"
#include "groups/serialization.h"
#include "numeric/statistics/binning.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "results/groups/group_replies.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostOutliers = 1'000'000;  // on each side, and number of bins for them

struct BoxPlotQuery : QJPLIM_BOXPLOT_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_BOXPLOT_PARMS>(*this);
    list.Check(std::max(outlierBins, outlierLimit) <= kMostOutliers);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Item("OutlierBins=", outlierBins);
    list.Item("OutlierLimit=", outlierLimit);
  }
};

// Ends of a series' whiskers, and the nearest outliers.
struct Whiskers {
  double lowFence, highFence;
  double low = std::numeric_limits<double>::max(), high = std::numeric_limits<double>::lowest();
  double lowOutlier = std::numeric_limits<double>::lowest(), highOutlier = std::numeric_limits<double>::max();

  void Add(double value) {
    if (value >= lowFence) low = std::min(low, value);
    if (value < lowFence) lowOutlier = std::max(lowOutlier, value);
    if (value <= highFence) high = std::max(high, value);
    if (value > highFence) highOutlier = std::min(highOutlier, value);
  }
  void Merge(const Whiskers& other) {
    low = std::min(low, other.low);
    high = std::max(high, other.high);
    lowOutlier = std::max(lowOutlier, other.lowOutlier);
    highOutlier = std::min(highOutlier, other.highOutlier);
  }
};
struct AllWhiskers {
  std::vector<Whiskers> of;  // by series

  void Add(std::size_t series, double value) { of[series].Add(value); }
  void Merge(const AllWhiskers& other) {
    for (std::size_t i = 0; i < of.size(); ++i) of[i].Merge(other.of[i]);
  }
};

// The outliers on one side of a series: counts in bins, and a list if there are few.
struct Outliers {
  Bins bins{.count = 0};   // 0 bins without outliers
  double edge = kMissing;  // the nearest outlier to the box
  std::vector<double> counts{};
  std::vector<double> values{};
  bool areMany = false;  // more than can be listed; `values` is empty

  void Add(double value, std::size_t most) {
    if (!counts.empty()) ++counts[static_cast<std::size_t>(bins.Find(value))];
    Take({&value, 1}, most);
  }
  void Take(std::span<const double> newValues, std::size_t most) {
    areMany |= values.size() + newValues.size() > most;
    if (areMany) return values.clear();
    values.insert(values.end(), newValues.begin(), newValues.end());
  }
  void Merge(const Outliers& other, std::size_t most) {
    std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
    areMany |= other.areMany;
    Take(other.values, most);
  }
};
struct AllOutliers {
  std::size_t most;                               // maximum length of the list on each side
  std::vector<std::pair<Outliers, Outliers>> of;  // low and high outliers by series

  void Add(std::size_t series, double value) {
    auto& [low, high] = of[series];
    if (value <= low.edge) low.Add(value, most);
    if (value >= high.edge) high.Add(value, most);
  }
  void Merge(const AllOutliers& other) {
    for (std::size_t i = 0; i < of.size(); ++i) {
      of[i].first.Merge(other.of[i].first, most);
      of[i].second.Merge(other.of[i].second, most);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    for (const auto& [low, high] : of) {
      for (const Outliers* const side : {&low, &high}) {
        Append(bytes, side->counts);
        Append(bytes, side->values);
        Append(bytes, side->areMany);
      }
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    for (auto& [low, high] : of) {
      for (Outliers* const side : {&low, &high}) {
        Outliers other;
        const bool isWhole = TakeValue(bytes, other.counts) && TakeValue(bytes, other.values) &&
                             TakeValue(bytes, other.areMany);
        if (!isWhole || other.counts.size() != side->counts.size()) return ZOLT_E_INVALID_OPTION;
        side->Merge(other, most);
      }
    }
    return {};
  }
};

struct BoxPlotResult {
  GroupBy groupBy;
  Percentiles found;
  std::vector<Whiskers> whiskers;  // of each series
  bool withOutliers = false;
  AllOutliers outliers{};
};

Whiskers FencesOf(const double* quartiles) {
  const double maxDistance = 1.5 * (quartiles[2] - quartiles[0]);
  return {quartiles[0] - maxDistance, quartiles[2] + maxDistance};
}

// Sets `count` bins. The first one begins exactly at `from`.
Status SetOutlierBins(double from, double to, std::int32_t count, Outliers& side) {
  if (count == 0) return {};
  if (from == to) {
    from -= jitter(from);
    to += jitter(to);
  }
  const double range = to - from;
  double width = range / count;
  if (width * count < range) width = (range + jitter(range)) / count;
  side.counts.resize(static_cast<std::size_t>(count));
  return SetBinning({.minimum = from,
                     .maximum = to,
                     .count = count,
                     .width = width,
                     .anchor = from,
                     .alignment = BinAlignment::LowerEdge},
                    side.bins);
}

Status FindOutliers(RequestContext& ccx, const BoxPlotQuery& query, SeriesScan& scan, BoxPlotResult& result) {
  AllOutliers& outliers = result.outliers;
  outliers.most = static_cast<std::size_t>(query.outlierLimit);
  const auto prepare = [&]() -> Status {
    const std::size_t series = result.whiskers.size();
    const double each = 2.0 * (sizeof(Outliers) + sizeof(double) * static_cast<double>(query.outlierBins));
    RETURN_IF_FAILED(CheckForResults(ccx, each * static_cast<double>(series)));
    outliers.of.resize(series);
    for (std::size_t i = 0; i < series; ++i) {
      const Whiskers& whiskers = result.whiskers[i];
      const SummaryStats& stats = result.found.stats[i];
      auto& [low, high] = outliers.of[i];
      if (stats.n > 0 && stats.min < whiskers.low) {
        low.edge = whiskers.lowOutlier;
        RETURN_IF_FAILED(SetOutlierBins(stats.min, low.edge, query.outlierBins, low));
      }
      if (stats.n > 0 && stats.max > whiskers.high) {
        high.edge = whiskers.highOutlier;
        RETURN_IF_FAILED(SetOutlierBins(high.edge, stats.max, query.outlierBins, high));
      }
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, prepare));
  RETURN_IF_FAILED(scan.Run(outliers));
  return MergeObjects(ccx.Grid(), outliers);
}

Status Compute(RequestContext& ccx, Parameters<BoxPlotQuery>& query, BoxPlotResult& result) {
  constexpr std::int32_t kUsualBins = 10;
  RETURN_IF_FAILED(query.Read());
  if (Flags(ccx) & flag::withOutliers && query.outlierBins < 1) query.outlierBins = kUsualBins;
  query.outlierBins = std::max(query.outlierBins, 0);
  query.outlierLimit = std::max(query.outlierLimit, 0);
  result.withOutliers = query.outlierBins > 0 || query.outlierLimit > 0;
  RETURN_IF_FAILED(SetupGroupBy(ccx, result.groupBy));
  constexpr double kQuartiles[] = {25, 50, 75};
  Percentiles& found = result.found;
  RETURN_IF_FAILED(FindPercentiles(ccx, ccx.visible, result.groupBy, query.columns, {kQuartiles}, found));

  AllWhiskers whiskers;
  whiskers.of.reserve(found.stats.size());
  bool isAnyBeyond = false;
  for (std::size_t i = 0; i < found.stats.size(); ++i) {
    const Whiskers fences = whiskers.of.emplace_back(FencesOf(&found.values[3 * i]));
    isAnyBeyond |= found.stats[i].min < fences.lowFence || found.stats[i].max > fences.highFence;
  }
  const std::vector<ValueLocation> places = PlacesOf(query.columns);
  SeriesScan scan(ccx, ccx.visible, found.groups, places);
  if (isAnyBeyond) {
    const std::size_t copied = scan.BytesPerThread() + whiskers.of.size() * sizeof(Whiskers);
    RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckForResults(ccx, static_cast<double>(copied)); }));
    RETURN_IF_FAILED(scan.Run(whiskers));
    MergeOverGrid(ccx.Grid(), std::span(whiskers.of));
  } else {
    for (std::size_t i = 0; i < found.stats.size(); ++i) {
      whiskers.of[i].low = found.stats[i].min;
      whiskers.of[i].high = found.stats[i].max;
    }
  }
  result.whiskers = std::move(whiskers.of);
  return result.withOutliers ? FindOutliers(ccx, query, scan, result) : Status();
}

double StandardDeviation(const SummaryStats& stats) {
  if (stats.n == 1) return 0;
  return FinishSimpleStats(stats).std;
}

// Fills in the fields for one side. Returns the data to send after the record.
std::span<const double> DescribeOutliers(const Outliers& side, std::int32_t listed, double end, double& edge,
                                         double& width, std::int32_t& count) {
  const bool isListed = listed > 0 && !side.areMany;
  const std::vector<double>& values = isListed ? side.values : side.counts;
  edge = isListed ? kMissing : IsMissing(side.edge) ? end : side.edge;
  width = isListed ? kMissing : side.bins.count > 0 ? side.bins.width : 0;
  count = static_cast<std::int32_t>(values.size());
  return values;
}

void Send(RequestContext& ccx, const BoxPlotQuery& query, BoxPlotResult& result) {
  const Percentiles& found = result.found;
  ccx.client.Write(static_cast<std::int32_t>(found.stats.size()));
  for (std::size_t series = 0; series < found.stats.size(); ++series) {
    const auto group = static_cast<std::uint32_t>(series / query.columns.size());
    const std::string key = KeyForClient(found.groups, group);
    const SummaryStats& stats = found.stats[series];
    const Whiskers& whiskers = result.whiskers[series];
    const bool hasValues = stats.n > 0;
    QJPLIM_BOXPLOT record{};
    record.nameLength = FillField(record.name, query.columns[series % query.columns.size()]->name);
    record.keyLength = static_cast<std::int32_t>(key.size());
    std::copy_n(&found.values[3 * series], 3, record.quartiles);
    record.mean = hasValues ? stats.sum / stats.n : kMissing;
    record.lowWhisker = hasValues ? whiskers.low : kMissing;
    record.highWhisker = hasValues ? whiskers.high : kMissing;
    record.n = stats.n;
    record.std = StandardDeviation(stats);
    record.min = hasValues ? stats.min + 0.0 : kMissing;
    record.max = hasValues ? stats.max + 0.0 : kMissing;
    std::span<const double> low, high;
    if (result.withOutliers) {
      auto& sides = result.outliers.of[series];
      for (Outliers* const side : {&sides.first, &sides.second}) {
        std::ranges::sort(side->values);
        if (side->counts.empty()) side->counts.resize(static_cast<std::size_t>(query.outlierBins));
      }
      low = DescribeOutliers(sides.first, query.outlierLimit, record.min, record.lowEdge, record.lowWidth,
                             record.lowCount);
      high = DescribeOutliers(sides.second, query.outlierLimit, record.max, record.highEdge, record.highWidth,
                              record.highCount);
    }
    ccx.client.Write(record);
    ccx.client.Write(std::as_bytes(low));
    ccx.client.Write(std::as_bytes(high));
    ccx.client.WriteBytes(key);
  }
}

}  // namespace

Status BoxPlot(RequestContext& ccx) {
  Parameters<BoxPlotQuery> query(ccx);
  BoxPlotResult result;
  const Status status = SendStatus(ccx, Compute(ccx, query, result));
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : Send(ccx, query, result);
  return status;
}

}  // namespace zolt
