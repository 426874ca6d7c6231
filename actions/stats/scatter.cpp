// Scatter plots of two columns, or of all pairs of many.
#include <algorithm>
#include <bit>

#include "actions/stats/client_stats.h"
#include "actions/stats/cross_tables.h"
#include "actions/stats/plot_points.h"
#include "engines/values/class_levels.h"
#include "engines/values/curves.h"
#include "engines/values/min_max.h"
#include "groups/list_levels.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/wire.h"
#include "scan/row_counts.h"
#include "tables/table.h"

namespace zolt {
namespace {

// Sets the options of the plots, and replaces parameters by the values that are used, for the log.
template <typename Query>
Status FindStyle(RequestContext& ccx, Query& query, PlotStyle& style) {
  if (const TextView category = FieldText(query.category); !category.empty()) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, category, column));
    if (column->measure != 1) return ccx.journal->Report(ZOLT_E_VAR_TYPE, {category});
    style.category = PlotAxis{.column = FormatColumns({column}, {}, true).front(), .isClass = true};
  }
  if (query.xPixels < 0 || query.yPixels < 0) return ccx.journal->Report(ZOLT_E_BIN_COUNT_NEGATIVE);
  style.withLines = query.smootherType == QJPLIM_SCATTERPLOT_PARMS::kLine;
  RETURN_IF_FAILED(FindWeight(ccx, FieldText(query.weight), style.weight));
  if (!style.weight) return {};
  const auto known = static_cast<std::uint32_t>(query.aggregator) & QJPLIM_SUMMARY_PARMS::kAggregators;
  if (query.aggregator != 0 && known == 0) return ccx.journal->Report(ZOLT_E_UNKNOWN_STATISTIC);
  query.aggregator = known == 0 ? statistic::mean : std::int32_t{1} << std::countr_zero(known);
  style.aggregator = query.aggregator;
  return {};
}

// Collective.
Status FindLevels(RequestContext& ccx, PlotAxis& axis) {
  if (axis.isClass) {
    return ListClassLevels(ccx, ccx.visible, axis.column, ReadLevelOptions(ccx.header).keepsMissing,
                           axis.levels);
  }
  GroupBy groupBy;
  groupBy.options = ReadLevelOptions(ccx.header);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.Add(ccx, ccx.visible, axis.column); }));
  ReadLimits(ccx, groupBy);
  groupBy.limit = PlotStyle().limit;  // the client's limit applies to points
  return ListLevels(ccx, ccx.visible, groupBy, axis.levels);
}

bool LacksBounds(const PlotAxis& axis) {
  return !axis.HasLevels() && (IsMissing(axis.lowest) || IsMissing(axis.highest));
}

// Computes the bounds that the client left out.
Status FindRanges(RequestContext& ccx, std::span<PlotAxis> axes) {
  if (std::ranges::none_of(axes, LacksBounds)) return {};
  std::vector<const qjVar*> columns;
  for (const PlotAxis& axis : axes) columns.push_back(axis.column.column);
  std::vector<SummaryStats> ranges;
  RETURN_IF_FAILED(GetMinMax(ccx, ccx.visible, columns, ranges));
  for (std::size_t i = 0; i < axes.size(); ++i) {
    PlotAxis& axis = axes[i];
    axis.hasValues = ranges[i].n > 0;
    if (!axis.hasValues) continue;
    if (IsMissing(axis.lowest)) axis.lowest = ranges[i].min;
    if (IsMissing(axis.highest)) axis.highest = ranges[i].max;
  }
  return {};
}

Status Divide(RequestContext& ccx, const PlotStyle& style, PlotAxis& axis) {
  if (axis.HasLevels() || LacksBounds(axis)) return {};
  const Status status = SetBinning({.minimum = axis.lowest,
                                    .maximum = axis.highest,
                                    .rows = style.tableRows,
                                    .count = axis.pixels,
                                    .isExact = (ccx.header.flags2 & flag2::exactBins) != 0},
                                   axis.bins.emplace());
  if (status.Failed())
    (void)ccx.journal->Report(ZOLT_E_VAR_WITHOUT_BINS, {TextView(axis.column.column->name)});
  return status;
}

// Finds levels, ranges and bins of all axes. Collective.
Status PrepareAxes(RequestContext& ccx, std::span<PlotAxis> axes, PlotStyle& style) {
  if (style.category) {
    RETURN_IF_FAILED(ListClassLevels(ccx, ccx.visible, style.category->column, true, style.category->levels));
  }
  for (PlotAxis& axis : axes) {
    if (!axis.HasLevels()) continue;
    RETURN_IF_FAILED(FindLevels(ccx, axis));
    axis.lowest = 0;
    axis.highest = static_cast<double>(axis.Size());
  }
  RETURN_IF_FAILED(FindRanges(ccx, axes));
  style.tableRows = ccx.visible.file->liveRows;
  RETURN_IF_FAILED(MaskRowCount(ccx, style.tableRows));
  return Agreed(ccx, [&] {
    for (PlotAxis& axis : axes) RETURN_IF_FAILED(Divide(ccx, style, axis));
    return Status();
  });
}

// Fits a regression line to the rows shown in each plot of two numeric columns. Collective.
Status FitLines(RequestContext& ccx, const PlotStyle& style, const std::vector<PlotAxis>& axes,
                std::vector<Plot>& plots) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  if (!style.withLines) return {};
  std::vector<const qjVar*> columns;
  std::vector<std::size_t> columnOf;  // index of each axis's column
  CurveRows rows{.weight = style.weight};
  for (const PlotAxis& axis : axes) {
    columnOf.push_back(columns.size());
    if (axis.column.column->type != qjVar::kNumeric) continue;
    columns.push_back(axis.column.column);
    rows.ranges.push_back(axis.HasLevels() ? CurveRows::Range{-kInfinity, kInfinity}
                                           : CurveRows::Range{axis.lowest, axis.highest});
  }
  std::vector<ColumnPair> pairs;
  std::vector<Plot*> withLine;
  for (Plot& plot : plots) {
    const bool areNumbers =
        plot.y->column.column->type == qjVar::kNumeric && plot.x->column.column->type == qjVar::kNumeric;
    if (!areNumbers) continue;
    const auto numberOf = [&](const PlotAxis* axis) {
      return columnOf[static_cast<std::size_t>(axis - axes.data())];
    };
    pairs.push_back({numberOf(plot.y), numberOf(plot.x)});
    withLine.push_back(&plot);
  }
  std::vector<PolynomialFit> fits;
  RETURN_IF_FAILED(FitCurves(ccx, ccx.visible, columns, pairs, 1, nullptr, fits, rows));
  for (std::size_t i = 0; i < fits.size(); ++i) withLine[i]->line = LineForClient(fits[i]);
  return {};
}

void WriteLevels(ClientLink& client, const PlotAxis& axis) {
  for (std::uint32_t level = 0; axis.levels && level < axis.levels->Size(); ++level) {
    client.WriteBytes(axis.levels->Text(level, 0));
    client.Write('\0');
  }
}

// The levels of y are sent only with the first plot that has this axis.
void WritePlot(ClientLink& client, const Plot& plot, bool withLevelsOfY) {
  const auto describe = [](const PlotAxis& axis, double& anchor, double& width, std::int32_t& bins,
                           std::int32_t& levelBytes) {
    const bool isBinned = !axis.HasLevels();
    anchor = !isBinned ? 0 : axis.bins ? axis.bins->anchor : kMissing;
    width = !isBinned ? 1 : axis.bins ? axis.bins->width : 0;
    bins = axis.hasFormat ? 0 : static_cast<std::int32_t>(axis.Size());
    const std::size_t bytes = axis.levels ? axis.Size() * (axis.levels->Column(0).Width() + 1) : 0;
    levelBytes = static_cast<std::int32_t>(bytes);
  };
  QJPLIM_SCATTERPLOT record{};
  FillField(record.yName, plot.y->column.column->name);
  FillField(record.xName, plot.x->column.column->name);
  record.points = static_cast<std::int32_t>(plot.points.size());
  describe(*plot.y, record.yAnchor, record.yWidth, record.yBins, record.yLevelBytes);
  describe(*plot.x, record.xAnchor, record.xWidth, record.xBins, record.xLevelBytes);
  if (!withLevelsOfY) record.yLevelBytes = 0;
  client.Write(record);
  client.Write(std::as_bytes(std::span(plot.points)));
  client.Write(std::int32_t{plot.line.has_value()});
  if (plot.line) client.Write(*plot.line);
  if (withLevelsOfY) WriteLevels(client, *plot.y);
  WriteLevels(client, *plot.x);
}

// Parameters of a single plot.
struct PlotQuery : QJPLIM_SCATTERPLOT_PARMS {
  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCATTERPLOT_PARMS>(*this);
    list.Item("Aggregator=", aggregator);
    list.Item("Category=", category);
    list.Item("Smoothertype=", smootherType);
    list.Item("Weight=", weight);
    list.Item("Xformatname=", xFormatName);
    list.Item("Xmax=", xMax);
    list.Item("Xmin=", xMin);
    list.Item("Xpixels=", xPixels);
    list.PositiveItem("Xvarid=", xId);
    list.Item("Xvarname=", xName);
    list.Item("Yformatname=", yFormatName);
    list.Item("Ymax=", yMax);
    list.Item("Ymin=", yMin);
    list.Item("Ypixels=", yPixels);
    list.PositiveItem("Yvarid=", yId);
    list.Item("Yvarname=", yName);
  }
};

Status FindAxis(RequestContext& ccx, TextView name, TextView format, std::int32_t& pixels, PlotAxis& axis) {
  const qjVar* column;
  RETURN_IF_FAILED(FindColumn(ccx, name, column));
  if (!format.empty()) pixels = 0;
  axis.column = FormatColumns({column}, format, true).front();
  axis.hasFormat = !format.empty() || column->type != qjVar::kNumeric;
  axis.isClass = format.empty() && column->measure == 1;
  return {};
}

Status PrepareOne(RequestContext& ccx, PlotQuery& query, PlotStyle& style, std::vector<PlotAxis>& axes) {
  const TextView y = FieldText(query.yName), x = FieldText(query.xName);
  if (y.empty() || x.empty()) return ccx.journal->Report(ZOLT_E_VAR_NAME_MISSING);
  axes = {{.lowest = query.yMin, .highest = query.yMax}, {.lowest = query.xMin, .highest = query.xMax}};
  RETURN_IF_FAILED(FindAxis(ccx, y, FieldText(query.yFormatName), query.yPixels, axes[0]));
  RETURN_IF_FAILED(FindAxis(ccx, x, FieldText(query.xFormatName), query.xPixels, axes[1]));
  axes[0].pixels = query.yPixels;
  axes[1].pixels = query.xPixels;
  // The limit is only for levels, because the number of bins is limited anyway.
  if ((axes[0].hasFormat || axes[1].hasFormat) && ccx.header.flags2 & flag2::groupLimit &&
      ccx.header.actionCount > 0) {
    style.limit = ccx.header.actionCount;
  }
  return FindStyle(ccx, query, style);
}

// Returns no plot if a column has no values, unless the client has set all bounds.
Status MakePlot(RequestContext& ccx, Parameters<PlotQuery>& query, std::vector<PlotAxis>& axes,
                std::vector<Plot>& plots) {
  PlotStyle style;
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PrepareOne(ccx, query, style, axes); }));
  RETURN_IF_FAILED(PrepareAxes(ccx, axes, style));
  query.yMin = axes[0].lowest;
  query.yMax = axes[0].highest;
  query.xMin = axes[1].lowest;
  query.xMax = axes[1].highest;
  if (!axes[0].hasValues || !axes[1].hasValues) return {};
  plots.push_back({&axes[0], &axes[1]});
  RETURN_IF_FAILED(FindPoints(ccx, style, plots));
  return FitLines(ccx, style, axes, plots);
}

// Parameters of a plot for each pair of columns.
struct PlotMatrixQuery : QJPLIM_SCATTERMATRIX_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<double> lowest, highest;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCATTERMATRIX_PARMS>(*this);
    varNameChars == 0 ? list.NumericColumns(columns, 0) : list.Columns(columns, varNameChars, varNameCount);
    ReadEnds(list, lowest);
    ReadEnds(list, highest);
    list.Item("Aggregator=", aggregator);
    list.Item("Category=", category);
    list.Item("Smoothertype=", smootherType);
    list.Item("Weight=", weight);
    list.Item("Xmax=", highest);
    list.Item("Xmin=", lowest);
    list.Item("Xpixels=", xPixels);
    list.Item("Ypixels=", yPixels);
  }

  // Some clients send 1 instead of the number of columns.
  void ReadEnds(ParameterList& list, std::vector<double>& ends) const {
    std::int32_t count = 0;
    list.Record(count);
    list.Elements(ends, count == 1 ? varNameCount : count);
  }
};

Status PrepareAll(RequestContext& ccx, PlotMatrixQuery& query, PlotStyle& style,
                  std::vector<PlotAxis>& axes) {
  for (std::vector<double>* const ends : {&query.lowest, &query.highest}) {
    if (ends->empty()) ends->resize(query.columns.size(), kMissing);
    if (ends->size() != query.columns.size()) return ZOLT_E_INVALID_OPTION;
  }
  for (std::size_t i = 0; i < query.columns.size(); ++i) {
    const qjVar* const column = query.columns[i];
    if (column->type != qjVar::kNumeric && column->measure != 1) {
      return ccx.journal->Report(ZOLT_E_VAR_NEITHER_NUMERIC_NOR_CLASS, {TextView(column->name)});
    }
    axes.push_back({.column = FormatColumns({column}, {}, true).front(),
                    .isClass = column->measure == 1,
                    .pixels = query.yPixels,
                    .lowest = query.lowest[i],
                    .highest = query.highest[i]});
  }
  return FindStyle(ccx, query, style);
}

Status MakePlotMatrix(RequestContext& ccx, Parameters<PlotMatrixQuery>& query, std::vector<PlotAxis>& axes,
                      std::vector<Plot>& plots) {
  PlotStyle style;
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PrepareAll(ccx, query, style, axes); }));
  RETURN_IF_FAILED(PrepareAxes(ccx, axes, style));
  const std::size_t columns = axes.size();
  for (std::size_t i = 0; i < columns; ++i) {
    query.lowest[i] = axes[i].lowest;
    query.highest[i] = axes[i].highest;
  }
  // Columns can have different numbers of bins on horizontal and vertical axes.
  const std::size_t horizontal = query.xPixels == query.yPixels ? 0 : columns;
  const auto layOut = [&]() -> Status {
    axes.reserve(horizontal + columns);
    for (std::size_t i = 0; i < horizontal; ++i) {
      axes.push_back(axes[i]);
      axes.back().pixels = query.xPixels;
      RETURN_IF_FAILED(Divide(ccx, style, axes.back()));
    }
    std::vector<ColumnPair> pairs;
    RETURN_IF_FAILED(PairsOfColumns(ccx, columns, false, sizeof(Plot), pairs));
    for (const auto [y, x] : pairs) plots.push_back({&axes[y], &axes[horizontal + x]});
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, layOut));
  RETURN_IF_FAILED(FindPoints(ccx, style, plots));
  return FitLines(ccx, style, axes, plots);
}

}  // namespace

Status ScatterPlot(RequestContext& ccx) {
  Parameters<PlotQuery> query(ccx);
  std::vector<PlotAxis> axes;
  std::vector<Plot> plots;
  const Status status = SendStatus(ccx, MakePlot(ccx, query, axes, plots), plots);
  for (const Plot& plot : plots) WritePlot(ccx.client, plot, true);
  return status;
}

Status ScatterPlotMatrix(RequestContext& ccx) {
  Parameters<PlotMatrixQuery> query(ccx);
  std::vector<PlotAxis> axes;
  std::vector<Plot> plots;
  const Status status = SendStatus(ccx, MakePlotMatrix(ccx, query, axes, plots), plots);
  const PlotAxis* last = nullptr;
  for (const Plot& plot : plots) WritePlot(ccx.client, plot, std::exchange(last, plot.y) != plot.y);
  return status;
}

}  // namespace zolt
