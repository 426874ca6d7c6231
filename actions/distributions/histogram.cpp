// Histogram of a numeric column.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <set>

#include "actions/distributions/wire.h"
#include "engines/values/min_max.h"
#include "engines/values/percentiles.h"
#include "groups/serialization.h"
#include "host/api/formats.h"
#include "numeric/precision.h"
#include "numeric/statistics/binning.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "scan/merge_objects.h"
#include "scan/row_counts.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr std::int64_t kMostBars = 2'000'000;

struct HistogramQuery : QJPLIM_HISTOGRAM_PARMS {
  std::vector<double> edges;  // lower edges of the client's bins
  HistogramOptions options{0, 0, kMissing};
  int clientLevel = 0;

  bool HasEdges() const { return histogramFlags & kEdgesFollow && binCount > 0; }
  bool HasEqualCounts() const { return histogramFlags & kEqualCounts && binCount > 0 && !HasEdges(); }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_HISTOGRAM_PARMS>(*this);
    list.PositiveItem("BinWidth=", binWidth);
    list.Item("BoundTyp=", boundType);
    list.Item("HistogramFlags=", histogramFlags);
    list.Item("MidType=", midType);
    list.Item("Nbins=", binCount);
    list.Item("Nobs=", rows);
    list.Item("ScaleType=", scaleType);
    list.Item("Var=", var);
    list.PositiveItem("VarId=", varId);
    list.Item("Xmax=", xMax);
    list.Item("Xmin=", xMin);
    if (binCount < 0) return;  // it will be refused
    if (HasEdges()) list.Elements(edges, binCount);
    if (histogramFlags & kOptionsFollow && clientLevel > 1) list.Record(options);
  }
};

struct HistogramResult {
  Bins bins{.count = 0};
  std::vector<double> edges;  // of irregular bins; one more than there are bins
  bool hasLowOutliers = false, hasHighOutliers = false;
  std::vector<double> counts;
};

// Determines whether a column has only a few values that are nearly integers, so that each can have its own
// bin.
struct UnitValues {
  static constexpr std::size_t kMost = 16;

  ValueLocation column;
  bool skipsMissing;  // otherwise, a column with missing values has regular bins
  double low = std::numeric_limits<double>::max(), high = std::numeric_limits<double>::lowest();
  std::vector<double> seen{};
  std::set<std::string> texts{};
  bool areTooMany = false;

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    if (areTooMany) return;
    rows.Gather(column, values);
    for (std::size_t i = 0; i < rows.Size() && !areTooMany; ++i) {
      if (IsMissing(values[i])) {
        areTooMany = !skipsMissing;
      } else if (std::ranges::find(seen, values[i]) == seen.end()) {
        Take(values[i]);
      }
    }
  }
  void Take(double value) {
    constexpr std::size_t kMostSeen = 64;  // different values can have the same text
    areTooMany |= seen.size() >= kMostSeen;
    if (areTooMany) return;
    const double whole = std::floor(value + jitter(value));
    low = std::min(low, whole);
    high = std::max(high, whole);
    seen.push_back(value);
    texts.insert(NumberToText(value, 12));
    areTooMany |= texts.size() >= kMost || high - low >= static_cast<double>(kMost);
  }
  void Merge(const UnitValues& other) {
    areTooMany |= other.areTooMany;
    for (const double value : other.seen) {
      if (!areTooMany && std::ranges::find(seen, value) == seen.end()) Take(value);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    Append(bytes, areTooMany);
    Append(bytes, seen);
  }
  Status Merge(std::span<const std::byte> bytes) {
    UnitValues other{column, skipsMissing};
    if (!TakeValue(bytes, other.areTooMany) || !TakeValue(bytes, other.seen)) return ZOLT_E_INVALID_OPTION;
    Merge(other);
    return {};
  }
};

// Scan accumulator: number of rows in each bin.
struct BinCounts {
  ValueLocation column;
  const HistogramResult& result;
  std::vector<double> counts;

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    rows.Gather(column, values);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (IsMissing(values[i])) continue;
      if (result.edges.empty()) {
        ++counts[static_cast<std::size_t>(result.bins.Find(values[i]))];
        continue;
      }
      // No edge is above infinity.
      const double value = std::min(values[i], std::numeric_limits<double>::max());
      const auto above = std::ranges::upper_bound(result.edges, value);
      if (above != result.edges.begin() && above != result.edges.end()) {
        ++counts[static_cast<std::size_t>(above - result.edges.begin() - 1)];
      }
    }
  }
  void Merge(const BinCounts& other) {
    std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status ownStatus) { return AddOverGrid(grid, ownStatus, counts); }
};

double JustAbove(double value) { return value + jitter(value); }

// Determines the edges of the bins, and counts the rows in them.
class HistogramMaker {
 public:
  HistogramMaker(RequestContext& request, HistogramQuery& itsQuery, const qjVar* itsColumn,
                 std::int64_t rowsOfTable, HistogramResult& itsResult)
      : ccx(request), query(itsQuery), columns{itsColumn}, tableRows(rowsOfTable), result(itsResult) {}

  Status Run() {
    RETURN_IF_FAILED(query.HasEdges() ? TakeEdges() : query.HasEqualCounts() ? DivideRows() : DivideRange());
    const double unit = query.options.roundingUnit;
    if (!result.edges.empty() && unit > 0) RoundEdges(unit);
    BinCounts counts{PlaceOf(*columns[0]), result, {}};
    counts.counts.resize(result.edges.empty() ? static_cast<std::size_t>(result.bins.count)
                                              : result.edges.size() - 1);
    if (!counts.counts.empty()) RETURN_IF_FAILED(ScanRows(ccx, counts));
    result.counts = std::move(counts.counts);
    return {};
  }

 private:
  Status TakeEdges() {
    if (IsMissing(query.xMax)) {
      RETURN_IF_FAILED(FindEnds(ccx, ccx.visible, *columns[0], query.xMin, query.xMax));
    }
    result.edges = query.edges;
    const bool isInside = query.xMax >= result.edges.back();
    result.edges.push_back(isInside ? JustAbove(query.xMax) : std::numeric_limits<double>::max());
    const auto isDisordered = [](double edge, double next) { return !(edge < next); };
    const bool isFine = std::ranges::adjacent_find(result.edges, isDisordered) == result.edges.end();
    return isFine ? Status() : ccx.journal->Report(ZOLT_E_BIN_EDGES);
  }

  Status DivideRows() {
    std::vector<double> percentages;
    for (std::int32_t i = 1; i < query.binCount; ++i) percentages.push_back(100.0 * i / query.binCount);
    GroupBy all;
    Percentiles found;
    RETURN_IF_FAILED(FindPercentiles(ccx, ccx.visible, all, columns, {percentages}, found));
    const SummaryStats& stats = found.stats[0];
    if (stats.n == 0) return {};
    result.edges.assign(found.values.begin(), found.values.end());
    result.edges.insert(result.edges.begin(), stats.min);
    result.edges.push_back(JustAbove(stats.max));
    return {};
  }

  Status DivideRange() {
    double lowFence = kMissing, highFence = kMissing;
    bool isExact = Flags2(ccx) & flag2::exactBins;
    if (query.options.outlierBins) {
      RETURN_IF_FAILED(FindFences(lowFence, highFence));
      isExact |= result.hasLowOutliers || result.hasHighOutliers;
    }
    double width = kMissing;
    if (!(Flags2(ccx) & flag2::noUnitBins) && query.binCount < 1) {
      RETURN_IF_FAILED(FindUnits(lowFence, highFence, isExact));
      if (query.binWidth > 0) width = query.binWidth;
    }
    RETURN_IF_FAILED(FindEnds(ccx, ccx.visible, *columns[0], query.xMin, query.xMax));
    if (IsMissing(query.xMin) || IsMissing(query.xMax)) return {};
    const BinRequest wanted{.minimum = result.hasLowOutliers ? lowFence : query.xMin,
                            .maximum = result.hasHighOutliers ? highFence : query.xMax,
                            .rows = tableRows,
                            .count = query.binCount,
                            .width = width,
                            .alignment = static_cast<BinAlignment>(std::clamp(query.midType, 0, 2)),
                            .isRightClosed = query.boundType != 0,
                            .isExact = isExact};
    RETURN_IF_FAILED(SetBinning(wanted, result.bins));
    if (result.bins.count > kMostBars) return ZOLT_E_NO_MEMORY;
    if (query.options.outlierBins || query.options.roundingUnit > 0) ListEdges();
    return {};
  }

  // Outliers are defined as for box plots.
  Status FindFences(double& low, double& high) {
    constexpr double kQuartiles[] = {25, 75};
    GroupBy all;
    Percentiles found;
    RETURN_IF_FAILED(FindPercentiles(ccx, ccx.visible, all, columns, {kQuartiles}, found));
    if (found.stats[0].n == 0) return {};
    if (IsMissing(query.xMin)) query.xMin = found.stats[0].min;
    if (IsMissing(query.xMax)) query.xMax = found.stats[0].max;
    const double reach = 1.5 * (found.values[1] - found.values[0]);
    low = found.values[0] - reach;
    high = found.values[1] + reach;
    result.hasLowOutliers = query.xMin < low;
    result.hasHighOutliers = query.xMax > high;
    const std::int32_t sides = result.hasLowOutliers + result.hasHighOutliers;
    if (query.binCount > 0) query.binCount = std::max(query.binCount - sides, 1);
    return {};
  }

  // Uses bins of width 1 if there are few values apart from outliers.
  Status FindUnits(double lowFence, double highFence, bool& isExact) {
    UnitValues values{PlaceOf(*columns[0]), IsOurClient(ccx)};
    RETURN_IF_FAILED(ScanRows(ccx, values));
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), values));
    struct {
      bool are;
      double low, high;
    } units{!values.areTooMany && !values.seen.empty(), values.low, values.high};
    ccx.Grid().Broadcast(units, ccx.Grid().Size() - 1);
    if (!units.are) return {};
    const double low = IsMissing(query.xMin) ? units.low : query.xMin;
    const double high = IsMissing(query.xMax) ? units.high : query.xMax;
    if (!(high >= low && high - low < static_cast<double>(UnitValues::kMost))) return {};
    isExact = true;
    query.xMin = low;
    query.xMax = high;
    query.binWidth = 1;
    query.binCount = static_cast<std::int32_t>((result.hasHighOutliers ? highFence : high) + 1 -
                                               (result.hasLowOutliers ? lowFence : low));
    return {};
  }

  void ListEdges() {
    const Bins& bins = result.bins;
    if (result.hasLowOutliers) result.edges.push_back(query.xMin);
    for (std::int64_t i = 0; i < bins.count; ++i) result.edges.push_back(bins.Edge(i));
    double end = bins.Edge(bins.count);
    if (result.hasHighOutliers) {
      end = std::min(end, query.xMax);  // bins of width 1 can extend beyond the outliers
      result.edges.push_back(end);
    }
    result.edges.push_back(JustAbove(result.hasHighOutliers ? query.xMax : end));
  }

  // Rounds all edges except the first and the last one. Removes duplicates.
  void RoundEdges(double unit) {
    const auto round = [&](double edge) {
      if (query.histogramFlags & query.kRoundToNearest) return std::floor(edge / unit + 0.5) * unit;
      if (query.histogramFlags & query.kRoundDown) return std::floor(edge / unit) * unit;
      return std::ceil(edge / unit) * unit;
    };
    const double last = result.edges.back();
    std::vector<double> distinct{result.edges.front()};
    for (std::size_t i = 1; i + 1 < result.edges.size(); ++i) {
      const double edge = round(result.edges[i]);
      if (edge - distinct.back() > kRounding && last - edge > kRounding) distinct.push_back(edge);
    }
    distinct.push_back(last);
    result.edges = std::move(distinct);
  }

  RequestContext& ccx;
  HistogramQuery& query;
  const std::vector<const qjVar*> columns;  // exactly one
  const std::int64_t tableRows;
  HistogramResult& result;
};

Status Compute(RequestContext& ccx, Parameters<HistogramQuery>& query, HistogramResult& result) {
  RETURN_IF_FAILED(query.Read());
  if (query.binCount < 0) return ccx.journal->Report(ZOLT_E_BIN_COUNT_NEGATIVE);
  if (query.binCount > kMostBars) return ZOLT_E_NO_MEMORY;
  const qjVar* column;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindNumericColumn(ccx, FieldText(query.var), column); }));
  std::int64_t rows = ccx.visible.table->file->liveRows;
  RETURN_IF_FAILED(MaskRowCount(ccx, rows));
  if (query.rows < 1) query.rows = rows;
  return HistogramMaker(ccx, query, column, rows, result).Run();
}

void Send(RequestContext& ccx, const HistogramQuery& query, const HistogramResult& result) {
  const std::vector<double>&counts = result.counts, &edges = result.edges;
  const bool dropsEmpty = query.options.dropEmptyBins;
  const double total = std::accumulate(counts.begin(), counts.end(), 0.0);
  ccx.client.Write(static_cast<std::int32_t>(counts.size()) -
                   (dropsEmpty ? static_cast<std::int32_t>(std::ranges::count(counts, 0)) : 0));
  double lastUpper = kMissing;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    if (dropsEmpty && counts[i] == 0) continue;
    const bool isLast = i + 1 == counts.size();
    QJPLIM_HISTOGRAM_DENSE record{};
    std::ranges::copy(query.var, record.name);
    if (edges.empty()) {
      record.lower = result.bins.Edge(static_cast<std::int64_t>(i));
      record.upper = result.bins.Edge(static_cast<std::int64_t>(i) + 1);
      record.midpoint = (record.lower + record.upper) * 0.5;
    } else {
      const bool hasOutliers = (i == 0 && result.hasLowOutliers) || (isLast && result.hasHighOutliers);
      record.lower = edges[i];
      record.upper = isLast ? edges[i + 1] - jitter(edges[i + 1]) : edges[i + 1];
      record.midpoint = hasOutliers ? 1 : kMissing;
    }
    if (dropsEmpty && std::abs(record.lower - lastUpper) > kRounding) record.lower = lastUpper;
    lastUpper = record.upper;
    record.count = counts[i];
    record.percent = total > 0 ? counts[i] / total * 100 : kMissing;
    ccx.client.Write(record);
  }
}

}  // namespace

Status Histogram(RequestContext& ccx) {
  HistogramQuery initial;
  initial.clientLevel = ClientLevel(ccx);
  Parameters<HistogramQuery> query(ccx, initial);
  HistogramResult result;
  const Status status = SendStatus(ccx, Compute(ccx, query, result));
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : Send(ccx, query, result);
  return status;
}

}  // namespace zolt
