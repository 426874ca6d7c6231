// Histogram of a numeric column.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <set>

#include "actions/distributions/wire.h"
#include "engines/values/min_max.h"
#include "engines/values/percentiles.h"
#include "groups/bytes.h"
#include "host/api/formats.h"
#include "numeric/precision.h"
#include "numeric/statistics/binning.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"
#include "scan/seen_rows.h"

namespace zolt {
namespace {

constexpr std::int64_t kMostBars = 2'000'000;

struct HistogramQuestion : QJPLIM_HISTOGRAM_PARMS {
  std::vector<double> edges;  // lower edges of the client's bins
  HistogramOptions options{0, 0, kMissing};
  int clientLevel = 0;

  bool HasEdges() const { return histogramFlags & kEdgesFollow && binCount > 0; }
  bool HasEqualCounts() const { return histogramFlags & kEqualCounts && binCount > 0 && !HasEdges(); }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_HISTOGRAM_PARMS>(*this);
    if (binWidth > 0) list.Item("BinWidth=", binWidth);
    list.Item("BoundTyp=", boundType);
    list.Item("HistogramFlags=", histogramFlags);
    list.Item("MidType=", midType);
    list.Item("Nbins=", binCount);
    list.Item("Nobs=", rows);
    list.Item("ScaleType=", scaleType);
    list.Item("Var=", var);
    if (varId > 0) list.Item("VarId=", varId);
    list.Item("Xmax=", xMax);
    list.Item("Xmin=", xMin);
    if (binCount < 0) return;  // it will be refused
    if (HasEdges()) list.Elements(edges, binCount);
    if (histogramFlags & kOptionsFollow && clientLevel > 1) list.Record(options);
  }
};

struct HistogramAnswer {
  Bins bins{.count = 0};
  std::vector<double> edges;  // of irregular bins; one more than there are bins
  bool hasLowOutliers = false, hasHighOutliers = false;
  std::vector<double> counts;
};

// Determines whether a column has only a few values that are nearly integers, so that each can have its own
// bin.
struct UnitValues {
  static constexpr std::size_t kMost = 16;

  ValuePlace column;
  double low = std::numeric_limits<double>::max(), high = std::numeric_limits<double>::lowest();
  std::vector<double> seen{};
  std::set<std::string> texts{};
  bool areTooMany = false;

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    if (areTooMany) return;
    rows.Gather(column, values);
    for (std::size_t i = 0; i < rows.Size() && !areTooMany; ++i) {
      if (!IsMissing(values[i]) && std::ranges::find(seen, values[i]) == seen.end()) Take(values[i]);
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
    UnitValues other{column};
    if (!TakeValue(bytes, other.areTooMany) || !TakeValue(bytes, other.seen)) return ZOLT_E_INVALID_OPTION;
    Merge(other);
    return {};
  }
};

struct BinCounts {
  ValuePlace column;
  const HistogramAnswer& answer;
  std::vector<double> counts;

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    rows.Gather(column, values);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (IsMissing(values[i])) continue;
      if (answer.edges.empty()) {
        ++counts[static_cast<std::size_t>(answer.bins.Find(values[i]))];
        continue;
      }
      // No edge is above infinity.
      const double value = std::min(values[i], std::numeric_limits<double>::max());
      const auto above = std::ranges::upper_bound(answer.edges, value);
      if (above != answer.edges.begin() && above != answer.edges.end()) {
        ++counts[static_cast<std::size_t>(above - answer.edges.begin() - 1)];
      }
    }
  }
  void Merge(const BinCounts& other) {
    std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, counts); }
};

double JustAbove(double value) { return value + jitter(value); }

class HistogramMaker {
 public:
  HistogramMaker(RequestContext& request, HistogramQuestion& itsQuestion, const qjVar* itsColumn,
                 std::int64_t rowsOfTable, HistogramAnswer& itsAnswer)
      : ccx(request), question(itsQuestion), columns{itsColumn}, tableRows(rowsOfTable), answer(itsAnswer) {}

  Status Run() {
    RETURN_IF_FAILED(question.HasEdges()         ? TakeEdges()
                     : question.HasEqualCounts() ? DivideRows()
                                                 : DivideRange());
    const double unit = question.options.roundingUnit;
    if (!answer.edges.empty() && unit > 0) RoundEdges(unit);
    BinCounts counts{PlaceOf(*columns[0]), answer, {}};
    counts.counts.resize(answer.edges.empty() ? static_cast<std::size_t>(answer.bins.count)
                                              : answer.edges.size() - 1);
    if (!counts.counts.empty()) RETURN_IF_FAILED(ScanRows(ccx, counts));
    answer.counts = std::move(counts.counts);
    return {};
  }

 private:
  Status TakeEdges() {
    if (IsMissing(question.xMax)) {
      RETURN_IF_FAILED(FindEnds(ccx, ccx.work, *columns[0], question.xMin, question.xMax));
    }
    answer.edges = question.edges;
    const bool isInside = question.xMax >= answer.edges.back();
    answer.edges.push_back(isInside ? JustAbove(question.xMax) : std::numeric_limits<double>::max());
    const auto isDisordered = [](double edge, double next) { return !(edge < next); };
    const bool isFine = std::ranges::adjacent_find(answer.edges, isDisordered) == answer.edges.end();
    return isFine ? Status() : ccx.journal->Report(ZOLT_E_BIN_EDGES);
  }

  Status DivideRows() {
    std::vector<double> percentages;
    for (std::int32_t i = 1; i < question.binCount; ++i) percentages.push_back(100.0 * i / question.binCount);
    GroupBy all;
    Percentiles found;
    RETURN_IF_FAILED(FindPercentiles(ccx, ccx.work, all, columns, {percentages}, found));
    const SummaryStats& stats = found.stats[0];
    if (stats.n == 0) return {};
    answer.edges.assign(found.values.begin(), found.values.end());
    answer.edges.insert(answer.edges.begin(), stats.min);
    answer.edges.push_back(JustAbove(stats.max));
    return {};
  }

  Status DivideRange() {
    double lowFence = kMissing, highFence = kMissing;
    bool isExact = Flags2(ccx) & flag2::exactBins;
    if (question.options.outlierBins) {
      RETURN_IF_FAILED(FindFences(lowFence, highFence));
      isExact |= answer.hasLowOutliers || answer.hasHighOutliers;
    }
    double width = kMissing;
    if (!(Flags2(ccx) & flag2::noUnitBins) && question.binCount < 1) {
      RETURN_IF_FAILED(FindUnits(lowFence, highFence, isExact));
      width = question.binWidth;
    }
    RETURN_IF_FAILED(FindEnds(ccx, ccx.work, *columns[0], question.xMin, question.xMax));
    if (IsMissing(question.xMin) || IsMissing(question.xMax)) return {};
    const BinRequest wanted{.minimum = answer.hasLowOutliers ? lowFence : question.xMin,
                            .maximum = answer.hasHighOutliers ? highFence : question.xMax,
                            .rows = tableRows,
                            .count = question.binCount,
                            .width = width,
                            .alignment = static_cast<BinAlignment>(std::clamp(question.midType, 0, 2)),
                            .isRightClosed = question.boundType != 0,
                            .isExact = isExact};
    RETURN_IF_FAILED(SetBinning(wanted, answer.bins));
    if (answer.bins.count > kMostBars) return ZOLT_E_NO_MEMORY;
    if (question.options.outlierBins || question.options.roundingUnit > 0) ListEdges();
    return {};
  }

  // Outliers are defined as for box plots.
  Status FindFences(double& low, double& high) {
    constexpr double kQuartiles[] = {25, 75};
    GroupBy all;
    Percentiles found;
    RETURN_IF_FAILED(FindPercentiles(ccx, ccx.work, all, columns, {kQuartiles}, found));
    if (found.stats[0].n == 0) return {};
    if (IsMissing(question.xMin)) question.xMin = found.stats[0].min;
    if (IsMissing(question.xMax)) question.xMax = found.stats[0].max;
    const double reach = 1.5 * (found.values[1] - found.values[0]);
    low = found.values[0] - reach;
    high = found.values[1] + reach;
    answer.hasLowOutliers = question.xMin < low;
    answer.hasHighOutliers = question.xMax > high;
    const std::int32_t sides = answer.hasLowOutliers + answer.hasHighOutliers;
    if (question.binCount > 0) question.binCount = std::max(question.binCount - sides, 1);
    return {};
  }

  // Uses bins of width 1 if there are few values apart from outliers.
  Status FindUnits(double lowFence, double highFence, bool& isExact) {
    UnitValues values{PlaceOf(*columns[0])};
    RETURN_IF_FAILED(ScanRows(ccx, values));
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), values));
    struct {
      bool are;
      double low, high;
    } units{!values.areTooMany && !values.seen.empty(), values.low, values.high};
    ccx.Grid().Broadcast(units, ccx.Grid().Size() - 1);
    if (!units.are) return {};
    const double low = IsMissing(question.xMin) ? units.low : question.xMin;
    const double high = IsMissing(question.xMax) ? units.high : question.xMax;
    if (!(high >= low && high - low < static_cast<double>(UnitValues::kMost))) return {};
    isExact = true;
    question.xMin = low;
    question.xMax = high;
    question.binWidth = 1;
    question.binCount = static_cast<std::int32_t>((answer.hasHighOutliers ? highFence : high) + 1 -
                                                  (answer.hasLowOutliers ? lowFence : low));
    return {};
  }

  void ListEdges() {
    const Bins& bins = answer.bins;
    if (answer.hasLowOutliers) answer.edges.push_back(question.xMin);
    for (std::int64_t i = 0; i < bins.count; ++i) answer.edges.push_back(bins.Edge(i));
    double end = bins.Edge(bins.count);
    if (answer.hasHighOutliers) {
      end = std::min(end, question.xMax);  // bins of width 1 can extend beyond the outliers
      answer.edges.push_back(end);
    }
    answer.edges.push_back(JustAbove(answer.hasHighOutliers ? question.xMax : end));
  }

  // Rounds all edges except the first and the last one. Removes duplicates.
  void RoundEdges(double unit) {
    const auto round = [&](double edge) {
      if (question.histogramFlags & question.kRoundToNearest) return std::floor(edge / unit + 0.5) * unit;
      if (question.histogramFlags & question.kRoundDown) return std::floor(edge / unit) * unit;
      return std::ceil(edge / unit) * unit;
    };
    const double last = answer.edges.back();
    std::vector<double> kept{answer.edges.front()};
    for (std::size_t i = 1; i + 1 < answer.edges.size(); ++i) {
      const double edge = round(answer.edges[i]);
      if (edge - kept.back() > kRounding && last - edge > kRounding) kept.push_back(edge);
    }
    kept.push_back(last);
    answer.edges = std::move(kept);
  }

  RequestContext& ccx;
  HistogramQuestion& question;
  const std::vector<const qjVar*> columns;  // exactly one
  const std::int64_t tableRows;
  HistogramAnswer& answer;
};

Status Compute(RequestContext& ccx, Parameters<HistogramQuestion>& question, HistogramAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  if (question.binCount < 0) return ccx.journal->Report(ZOLT_E_BIN_COUNT_NEGATIVE);
  if (question.binCount > kMostBars) return ZOLT_E_NO_MEMORY;
  const qjVar* column;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindNumericColumn(ccx, FieldText(question.var), column); }));
  std::int64_t rows = ccx.work.table->file->liveRows;
  RETURN_IF_FAILED(HideRows(ccx, rows));
  if (question.rows < 1) question.rows = rows;
  return HistogramMaker(ccx, question, column, rows, answer).Run();
}

void Send(RequestContext& ccx, const HistogramQuestion& question, const HistogramAnswer& answer) {
  const std::vector<double>&counts = answer.counts, &edges = answer.edges;
  const bool dropsEmpty = question.options.dropEmptyBins;
  const double total = std::accumulate(counts.begin(), counts.end(), 0.0);
  ccx.client.Write(static_cast<std::int32_t>(counts.size()) -
                   (dropsEmpty ? static_cast<std::int32_t>(std::ranges::count(counts, 0)) : 0));
  double lastUpper = kMissing;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    if (dropsEmpty && counts[i] == 0) continue;
    const bool isLast = i + 1 == counts.size();
    QJPLIM_HISTOGRAM_DENSE record{};
    std::ranges::copy(question.var, record.name);
    if (edges.empty()) {
      record.lower = answer.bins.Edge(static_cast<std::int64_t>(i));
      record.upper = answer.bins.Edge(static_cast<std::int64_t>(i) + 1);
      record.midpoint = (record.lower + record.upper) * 0.5;
    } else {
      const bool hasOutliers = (i == 0 && answer.hasLowOutliers) || (isLast && answer.hasHighOutliers);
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
  HistogramQuestion known;
  known.clientLevel = ClientLevel(ccx);
  Parameters<HistogramQuestion> question(ccx, known);
  HistogramAnswer answer;
  const Status status = Answer(ccx, Compute(ccx, question, answer));
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : Send(ccx, question, answer);
  return status;
}

}  // namespace zolt
