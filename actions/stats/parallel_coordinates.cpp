// Parallel coordinates: the distinct lines through an axis for each column, with their numbers of rows.
// Numeric columns with many values are divided into bins.
#include <algorithm>
#include <cmath>
#include <limits>

#include "actions/stats/plot_wire.h"
#include "engines/values/min_max.h"
#include "groups/list_levels.h"
#include "groups/scan_groups.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "scan/row_counts.h"

namespace zolt {
namespace {

constexpr std::int64_t kLargestCount = std::int64_t{1} << 53;

struct ParallelCoordinatesRequest : QJPLIM_PARALLELCOORDINATES_PARMS {
  std::vector<FormattedColumn> columns;
  bool choosesBins = false;  // reduce the number of bins if there are too many lines

  bool HasBounds() const { return leastRows != 0 || mostRows != 0; }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PARALLELCOORDINATES_PARMS>(*this);
    if (varNameChars != 0) list.FormattedColumns(columns, varNameChars, varNameCount, 0);
    list.Item("Pixels=", bins);
    list.Item("Minfreq=", leastRows);
    list.Item("Maxfreq=", mostRows);
    list.Item("Needrecordfreq=", wantsLineRows);
    list.Item("Needvarfreq=", wantsLevelRows);
  }
};

// The axis of a column, with its levels or its range.
struct CoordinateAxis {
  FormattedColumn column;
  LevelList levels{};           // null if there are more levels than bins
  std::int64_t levelCount = 0;  // counted up to the limit
  double lowest = std::numeric_limits<double>::max(), highest = -std::numeric_limits<double>::max();

  bool IsNumeric() const { return column.column->type == qjVar::kNumeric; }
  bool IsDivisible() const { return IsNumeric() && column.column->measure != 1; }
  bool HasBins(std::int64_t bins) const { return IsDivisible() && levelCount > bins; }
};

// The distinct lines.
struct PlotLines {
  std::vector<std::int32_t> positions;  // levels or bins of each line, one for each column
  std::vector<std::int64_t> rows;       // of each line
};

// Returns the largest number of bins for which a 64-bit integer can identify each line.
std::int32_t MostBins(std::size_t columns) {
  std::int32_t bins = 16;
  while (static_cast<double>(columns) * std::log2(bins) > 63) --bins;
  return bins;
}

// Sets defaults for older clients, which always have bounds and a limit, and let the server choose the number
// of bins.
void CompleteForOlderClients(std::int64_t rows, ParallelCoordinatesRequest& query) {
  if (query.wantsLineRows == 0) query.wantsLevelRows = query.leastRows = query.mostRows = 0;
  if (query.leastRows == 0) query.leastRows = 1;
  if (query.mostRows == 0) query.mostRows = kLargestCount;
  if (query.mostLines == 0) query.mostLines = std::numeric_limits<std::int32_t>::max();
  if (query.bins == 0) query.bins = MostBins(query.columns.size());
  query.bins = static_cast<std::int32_t>(std::clamp<std::int64_t>(rows, 1, query.bins));  // more are useless
  query.choosesBins = true;
}

void Complete(ParallelCoordinatesRequest& query) {
  if (query.HasBounds()) query.wantsLineRows = 1;
  if (query.wantsLineRows == 0) query.wantsLevelRows = 0;
  query.choosesBins = query.bins == 0;
  if (query.choosesBins) query.bins = 16;
}

Status CheckOptions(RequestContext& ccx, std::int64_t tableRows, ParallelCoordinatesRequest& query) {
  const auto check = [&](std::int64_t value, std::int64_t least, std::int64_t most, TextView name) {
    return value >= least && value <= most ? Status()
                                           : ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE, {value, name});
  };
  constexpr std::int64_t kMost = std::numeric_limits<std::int32_t>::max();
  if (query.columns.size() < 2) return ccx.journal->Report(ZOLT_E_NAME_EMPTY);
  RETURN_IF_FAILED(check(query.leastRows, 0, kLargestCount, U"minFreq"));
  RETURN_IF_FAILED(check(query.mostRows, 0, kLargestCount, U"maxFreq"));
  if (query.mostRows != 0 && query.leastRows > query.mostRows) {
    return ccx.journal->Report(ZOLT_E_INVALID_ARGUMENT);
  }
  const bool isOlder = ClientLevel(ccx) < 2;
  if (isOlder) {
    RETURN_IF_FAILED(check(query.wantsLineRows, 0, 1, U"collectRecordFreq"));
    RETURN_IF_FAILED(check(query.wantsLevelRows, 0, 1, U"collectVarFreq"));
  }
  RETURN_IF_FAILED(check(query.mostLines, 0, kMost, U"mergeLimit"));
  RETURN_IF_FAILED(check(query.bins, 0, kMost, U"nBins"));
  isOlder ? CompleteForOlderClients(tableRows, query) : Complete(query);
  return {};
}

// Groups numbers by value, not by their formatted texts.
Status AddKey(RequestContext& ccx, const CoordinateAxis& axis, GroupBy& groupBy) {
  RETURN_IF_FAILED(groupBy.Add(ccx, ccx.visible, axis.column));
  KeyColumn& key = groupBy.keys.back();
  key.keepsMissing = true;
  if (axis.IsNumeric()) key.width = sizeof(double);
  key.byValue = axis.IsNumeric();
  groupBy.orders.back() = {.byValue = axis.IsNumeric()};
  return {};
}

// Rejects too many columns before their levels are computed.
Status CheckColumns(RequestContext& ccx, const ParallelCoordinatesRequest& query) {
  GroupBy lines;
  for (const FormattedColumn& column : query.columns) {
    RETURN_IF_FAILED(AddKey(ccx, CoordinateAxis{column}, lines));
  }
  return {};
}

// Collective.
Status FindLevels(RequestContext& ccx, std::int64_t bins, CoordinateAxis& axis) {
  GroupBy groupBy;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddKey(ccx, axis, groupBy); }));
  if (axis.IsDivisible()) groupBy.limit = bins + 1;
  const Status status = ListLevels(ccx, ccx.visible, groupBy, axis.levels);
  const bool isTooMany = status == ZOLT_W_GROUP_LIMIT;
  if (isTooMany || status.Ok()) {
    axis.levelCount = isTooMany ? groupBy.limit : static_cast<std::int64_t>(axis.levels->Size());
  }
  return isTooMany ? Status() : status;
}

// Finds the range of each axis; for class columns this is the range of their levels. Collective.
Status FindRanges(RequestContext& ccx, std::vector<CoordinateAxis>& axes) {
  std::vector<const qjVar*> columns;
  for (const CoordinateAxis& axis : axes) columns.push_back(axis.column.column);
  std::vector<SummaryStats> ranges;
  RETURN_IF_FAILED(GetMinMax(ccx, ccx.visible, columns, ranges));
  for (std::size_t i = 0; i < axes.size(); ++i) {
    if (columns[i]->measure == 1) {
      axes[i].lowest = 0;
      axes[i].highest = static_cast<double>(axes[i].levelCount);
    } else if (axes[i].IsNumeric() && ranges[i].n > 0) {
      axes[i].lowest = ranges[i].min;
      axes[i].highest = ranges[i].max;
    }
  }
  return {};
}

Bins DivideRange(const CoordinateAxis& axis, std::int64_t count) {
  const bool isRange = axis.highest > axis.lowest;
  const double width = isRange ? (axis.highest - axis.lowest) / static_cast<double>(count)
                               : std::numeric_limits<double>::max();
  return {.start = axis.lowest, .width = width, .count = count, .isRightClosed = true};
}

Status AddKeys(RequestContext& ccx, const ParallelCoordinatesRequest& query,
               const std::vector<CoordinateAxis>& axes, GroupBy& groupBy) {
  for (const CoordinateAxis& axis : axes) {
    RETURN_IF_FAILED(AddKey(ccx, axis, groupBy));
    if (!axis.HasBins(query.bins)) continue;
    groupBy.keys.back().bins = DivideRange(axis, query.bins);
    groupBy.keys.back().keepsMissing = false;
  }
  return {};
}

// Finds the lines within the client's bounds, sorted by their levels. Collective.
Status FindLines(RequestContext& ccx, const ParallelCoordinatesRequest& query,
                 const std::vector<CoordinateAxis>& axes, PlotLines& plotLines) {
  GroupBy groupBy;
  if (!query.HasBounds() && query.mostLines != 0) groupBy.limit = std::int64_t{query.mostLines} + 1;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddKeys(ccx, query, axes, groupBy); }));
  Groups<StatePerGroup<RowCount>> found;
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, StatePerGroup<RowCount>(), found));
  return Agreed(ccx, [&] {
    const auto most = static_cast<double>(query.mostRows != 0 ? query.mostRows : kLargestCount);
    for (const GroupPlace line : OrderGroups(found, groupBy.orders)) {
      const double rows = found[line].rows;
      if (rows < static_cast<double>(query.leastRows) || rows > most) continue;
      const GroupKeys& keys = found.Keys(line);
      for (std::size_t i = 0; i < axes.size(); ++i) {
        const std::uint32_t place =
            axes[i].HasBins(query.bins)
                ? static_cast<std::uint32_t>(keys.Column(i).Number(keys.Level(line.number, i)))
                : axes[i].levels->Column(0).Find(keys.Column(i).Identity(keys.Level(line.number, i)));
        plotLines.positions.push_back(static_cast<std::int32_t>(place));
      }
      plotLines.rows.push_back(static_cast<std::int64_t>(rows));
    }
    return Status();
  });
}

// Halves the number of bins until there are few enough lines, unless the client has chosen it. Returns no
// lines if there are still too many. Collective.
Status FindLinesWithinLimit(RequestContext& ccx, ParallelCoordinatesRequest& query,
                            const std::vector<CoordinateAxis>& axes, PlotLines& plotLines) {
  for (;; query.bins /= 2) {
    plotLines = {};
    const Status status = FindLines(ccx, query, axes, plotLines);
    if (status.Failed() && status != ZOLT_W_GROUP_LIMIT) return status;
    const std::int64_t lines = ccx.Grid().Maximum(static_cast<std::int64_t>(plotLines.rows.size()));
    if (status.Ok() && (query.mostLines == 0 || lines <= query.mostLines)) return {};
    const bool canBeFewer =
        std::ranges::any_of(axes, [&](const CoordinateAxis& axis) { return axis.HasBins(query.bins); });
    if (query.choosesBins && query.bins > 1 && canBeFewer) continue;
    plotLines = {};
    return {};
  }
}

Status Compute(RequestContext& ccx, Parameters<ParallelCoordinatesRequest>& query,
               std::vector<CoordinateAxis>& axes, PlotLines& plotLines) {
  RETURN_IF_FAILED(query.Read());
  std::int64_t tableRows = ccx.visible.file->liveRows;
  RETURN_IF_FAILED(MaskRowCount(ccx, tableRows));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckOptions(ccx, tableRows, query); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckColumns(ccx, query); }));
  bool hasTooManyLevels = false;
  for (const FormattedColumn& column : query.columns) {
    CoordinateAxis& axis = axes.emplace_back(CoordinateAxis{column});
    RETURN_IF_FAILED(FindLevels(ccx, query.bins, axis));
    if (axis.levelCount == 0) return {};
    hasTooManyLevels |= !axis.IsDivisible() && axis.levelCount > query.mostLines;
  }
  // More bins would only increase the number of lines, which is too large already.
  if (query.choosesBins && !query.HasBounds() && query.mostLines != 0 && hasTooManyLevels) query.bins = 1;
  RETURN_IF_FAILED(FindRanges(ccx, axes));
  return FindLinesWithinLimit(ccx, query, axes, plotLines);
}

// Writes the number of rows for each level or bin, column by column.
void WriteLevelRows(ClientLink& client, const ParallelCoordinatesRequest& query,
                    const std::vector<std::int64_t>& ends, const PlotLines& plotLines, bool isOlder) {
  std::vector<std::int64_t> rows(static_cast<std::size_t>(ends.back())), fewest, most;
  for (std::size_t i = 0; i < plotLines.positions.size(); ++i) {
    const std::size_t column = i % query.columns.size(), line = i / query.columns.size();
    const std::int64_t begin = column == 0 ? 0 : ends[column - 1];
    rows[static_cast<std::size_t>(begin + plotLines.positions[i])] += plotLines.rows[line];
  }
  auto begin = rows.begin();
  for (const std::int64_t end : ends) {
    const auto [least, largest] = std::minmax_element(begin, rows.begin() + end);
    fewest.push_back(*least);
    most.push_back(*largest);
    begin = rows.begin() + end;
  }
  // Older clients expect as many numbers as if all columns had bins.
  if (isOlder) rows.resize(query.columns.size() * static_cast<std::size_t>(query.bins));
  for (const auto& list : {rows, fewest, most}) client.Write(std::as_bytes(std::span(list)));
}

void WriteLines(RequestContext& ccx, const ParallelCoordinatesRequest& query,
                const std::vector<CoordinateAxis>& axes, const PlotLines& plotLines) {
  std::vector<double> minima, maxima;
  std::vector<std::int32_t> widths, types, counts;
  std::vector<std::int64_t> ends;  // end of each column in the list of all levels and bins
  for (const CoordinateAxis& axis : axes) {
    const bool hasBins = axis.HasBins(query.bins);
    minima.push_back(axis.lowest);
    maxima.push_back(axis.highest);
    counts.push_back(hasBins ? 0 : static_cast<std::int32_t>(axis.levels->Size()));
    widths.push_back(hasBins ? 0 : static_cast<std::int32_t>(axis.levels->Column(0).Width()));
    types.push_back(!hasBins && axis.IsNumeric());
    ends.push_back((ends.empty() ? 0 : ends.back()) + (hasBins ? query.bins : counts.back()));
  }

  QJPLIM_PARALLELCOORDINATES result{};
  result.columns = static_cast<std::int32_t>(axes.size());
  result.bins = query.bins;
  result.lines = static_cast<std::int64_t>(plotLines.rows.size());
  result.hasLineRows = query.wantsLineRows;
  result.leastRows = query.wantsLevelRows ? ends.back() : query.leastRows;
  result.mostRows = query.mostRows;
  result.hasLevelRows = query.wantsLevelRows;
  result.mostLines = query.mostLines;

  ClientLink& client = ccx.client;
  client.Write(result);
  client.Write(std::as_bytes(std::span(plotLines.positions)));
  for (const auto& list : {minima, maxima}) client.Write(std::as_bytes(std::span(list)));
  if (query.wantsLineRows) client.Write(std::as_bytes(std::span(plotLines.rows)));
  if (query.wantsLevelRows) WriteLevelRows(client, query, ends, plotLines, ClientLevel(ccx) < 2);
  for (const auto& list : {widths, types, counts}) client.Write(std::as_bytes(std::span(list)));
  for (std::size_t i = 0; i < axes.size(); ++i) {
    for (std::int32_t level = 0; level < counts[i]; ++level) {
      client.WriteBytes(axes[i].levels->Text(static_cast<std::uint32_t>(level), 0));
    }
  }
}

}  // namespace

Status ParallelCoord(RequestContext& ccx) {
  Parameters<ParallelCoordinatesRequest> query(ccx);
  std::vector<CoordinateAxis> axes;
  PlotLines plotLines;
  const Status status = SendStatus(ccx, Compute(ccx, query, axes, plotLines));
  const bool hasLines = status.Ok() && !plotLines.rows.empty();
  ccx.client.Write(std::int32_t{hasLines});
  if (hasLines) WriteLines(ccx, query, axes, plotLines);
  return status;
}

}  // namespace zolt
