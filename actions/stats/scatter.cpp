// Plots of pairs of columns: the cells into which their values fall, and how many rows or how much weight
// each has.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <optional>

#include "actions/stats/actions.h"
#include "actions/stats/client_stats.h"
#include "actions/stats/cross_tables.h"
#include "actions/stats/wire.h"
#include "engines/curves.h"
#include "engines/min_max.h"
#include "groups/list_levels.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/precision.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "tables/table.h"

namespace zolt {
namespace {

// The vertical or the horizontal one of a plot. Columns with levels are drawn level by level.
struct Axis {
  FormattedColumn column;
  bool hasFormat = false;     // of the request, or of a text
  bool keepsMissing = false;  // among the levels, whatever the request says
  std::int32_t pixels = 0;
  double lowest = kMissing, highest = kMissing;
  KeyColumn key{};
  LevelOrder order{};
  LevelList levels{};

  bool HasLevels() const { return hasFormat || column.column->measure == 1; }
};

struct Plot {
  const Axis* y;
  const Axis* x;
  std::vector<QJPLIM_POINT> points{};
  std::optional<QJPLIM_REGRESSION> line{};
};

// What all plots of a request have in common.
struct Style {
  std::optional<Axis> category{};
  const qjVar* weight = nullptr;
  std::int32_t aggregator = 0;
  bool withLines = false;
};

Status FindStyle(RequestContext& ccx, TextView category, TextView weight, std::int32_t aggregator,
                 Style& style) {
  if (!category.empty()) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, category, column));
    if (column->measure != 1) return ccx.journal->Report(ZOLT_E_DTREE_813, {category});
    style.category = Axis{FormatColumns({column}, {}, true).front()};
    style.category->keepsMissing = true;
  }
  RETURN_IF_FAILED(FindWeight(ccx, weight, style.weight));
  if (!style.weight) return {};
  const auto known = static_cast<std::uint32_t>(aggregator) & QJPLIM_SUMMARY_PARMS::kAggregators;
  if (aggregator != 0 && known == 0) return ccx.journal->Report(ZOLT_E_UNKNOWN_KEYWORD_825);
  style.aggregator = aggregator == 0 ? statistic::mean : std::int32_t{1} << std::countr_zero(known);
  return {};
}

// Collective.
Status FindLevels(RequestContext& ccx, Axis& axis) {
  GroupBy groupBy;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.Add(ccx, axis.column); }));
  groupBy.keys.front().keepsMissing |= axis.keepsMissing;
  if (axis.hasFormat) groupBy.mergeLimit = std::max(ccx.header.subAction, 0);
  groupBy.binCount = std::max(ccx.header.mergeBins, 1);
  RETURN_IF_FAILED(ListLevels(ccx, groupBy, axis.levels));
  axis.key = groupBy.keys.front();
  axis.order = groupBy.orders.front();
  return {};
}

// Lays bins over the values, or over what the client wants to see of them. False for a column without values.
// Collective.
Status DivideAxis(RequestContext& ccx, Axis& axis, bool& hasValues) {
  const qjVar& column = *axis.column.column;
  RETURN_IF_FAILED(FindEnds(ccx, column, axis.lowest, axis.highest));
  hasValues = !IsMissing(axis.lowest) && !IsMissing(axis.highest);
  if (!hasValues) return {};
  axis.key.place = PlaceOf(column);
  axis.key.lowest = axis.lowest;
  axis.key.highest = axis.highest;
  Bins bins;
  const Status status = SetBinning({.minimum = axis.lowest,
                                    .maximum = axis.highest,
                                    .rows = ccx.work.file->liveRows,
                                    .count = axis.pixels},
                                   bins);
  axis.key.bins = bins;
  if (status.Failed()) (void)ccx.journal->Report(ZOLT_E_SCATTER_841, {TextView(column.name)});
  return status;
}

Status PrepareAxis(RequestContext& ccx, Axis& axis, bool& hasValues) {
  return axis.HasLevels() ? FindLevels(ccx, axis) : DivideAxis(ccx, axis, hasValues);
}

// Cells whose weights are all the same have no spread, also those of one row, and coefficients of variation
// are no percentages.
double ValueOf(const SummaryStats& cell, std::int32_t aggregator) {
  constexpr std::int32_t kOfSpread =
      statistic::stdDev | statistic::stdErr | statistic::var | statistic::t | statistic::prT | statistic::cv;
  const SimpleStats stats = FinishSimpleStats(cell);
  if (!(aggregator & kOfSpread) || IsMissing(stats.css)) return StatisticOf(stats, aggregator);
  const double n = stats.n, variance = stats.css > 0 && n > 1 ? stats.css / (n - 1) : 0;
  const double error = std::sqrt(variance / n);
  if (aggregator & (statistic::t | statistic::prT)) {
    if (n < 2 || (error <= kRounding && stats.mean >= kRounding)) return kMissing;
    const double t = error > kRounding ? stats.mean / error : 0;
    return aggregator == statistic::t ? t : zprbf(t * t, 1, n - 1);
  }
  if (variance == 0) return 0;
  if (aggregator == statistic::cv)
    return stats.mean == 0 ? kMissing : std::abs(std::sqrt(variance) / stats.mean);
  return aggregator == statistic::var      ? variance
         : aggregator == statistic::stdErr ? error
                                           : std::sqrt(variance);
}

// Where the level or the bin of a cell stands on its axis.
double PlaceOn(const Axis& axis, const Groups<CrossTabCells>& cells, GroupPlace cell, std::size_t key) {
  const GroupKeys& keys = cells.Keys(cell);
  if (axis.HasLevels()) return axis.levels.PlaceOf(keys, cell.number, key);
  return axis.key.bins->Anchor(
      static_cast<std::int64_t>(keys.Column(key).Number(keys.Level(cell.number, key))));
}

// Collective.
Status FindPoints(RequestContext& ccx, const Style& style, std::int64_t limit, Plot& plot) {
  GroupBy groupBy;
  groupBy.limit = limit;
  std::vector<const Axis*> axes{plot.y, plot.x};
  if (style.category) axes.push_back(&*style.category);
  for (const Axis* const axis : axes) {
    groupBy.columns.push_back(axis->column);
    groupBy.keys.push_back(axis->key);
    groupBy.orders.push_back(axis->order);
  }
  Groups<CrossTabCells> cells;
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, CrossTabCells(style.weight), cells));
  return Agreed(ccx, [&] {
    for (const GroupPlace cell : OrderGroups(cells, groupBy.orders)) {
      if (cells[cell].n == 0) continue;
      QJPLIM_POINT& point = plot.points.emplace_back();
      point.y = PlaceOn(*plot.y, cells, cell, 0);
      point.x = PlaceOn(*plot.x, cells, cell, 1);
      point.value = style.weight ? ValueOf(cells[cell], style.aggregator) : cells[cell].n;
      if (style.category)
        point.category = static_cast<std::int32_t>(PlaceOn(*style.category, cells, cell, 2));
    }
    return Status();
  });
}

// Through the rows that the plots show. There is none where a column has texts. Collective.
Status FitLines(RequestContext& ccx, const Style& style, std::vector<Plot>& plots) {
  constexpr double kEndless = std::numeric_limits<double>::infinity();
  if (!style.withLines) return {};
  for (Plot& plot : plots) {
    const std::vector<const qjVar*> columns{plot.y->column.column, plot.x->column.column};
    if (columns[0]->type != qjVar::kNumeric || columns[1]->type != qjVar::kNumeric) continue;
    CurveRows rows{.weight = style.weight};
    for (const Axis* const axis : {plot.y, plot.x}) {
      rows.ranges.push_back(axis->HasLevels() ? CurveRows::Range{-kEndless, kEndless}
                                              : CurveRows::Range{axis->lowest, axis->highest});
    }
    std::vector<PolynomialFit> fits;
    RETURN_IF_FAILED(FitCurves(ccx, columns, {{0, 1}}, 1, nullptr, fits, rows));
    plot.line = LineForClient(fits.front());
  }
  return {};
}

std::int32_t LevelBytes(const Axis& axis) {
  std::size_t bytes = 0;
  for (const std::string& level : axis.levels.texts) bytes += level.size() + 1;
  return static_cast<std::int32_t>(bytes);
}

void WriteLevels(ClientLink& client, const Axis& axis) {
  for (const std::string& level : axis.levels.texts) {
    client.WriteBytes(level);
    client.Write('\0');
  }
}

void WritePlot(ClientLink& client, const Plot& plot, bool withLevelsOfY) {
  QJPLIM_SCATTERPLOT record{};
  FillField(record.yName, plot.y->column.column->name);
  FillField(record.xName, plot.x->column.column->name);
  record.points = static_cast<std::int32_t>(plot.points.size());
  const auto describe = [](const Axis& axis, double& anchor, double& width, std::int32_t& bins) {
    const bool hasBins = !axis.HasLevels() && axis.key.bins;
    anchor = hasBins ? axis.key.bins->anchor : 0;
    width = hasBins ? axis.key.bins->width : 1;
    bins = hasBins          ? static_cast<std::int32_t>(axis.key.bins->count)
           : axis.hasFormat ? 0
                            : static_cast<std::int32_t>(axis.levels.Size());
  };
  describe(*plot.y, record.yAnchor, record.yWidth, record.yBins);
  describe(*plot.x, record.xAnchor, record.xWidth, record.xBins);
  record.yLevelBytes = withLevelsOfY ? LevelBytes(*plot.y) : 0;
  record.xLevelBytes = LevelBytes(*plot.x);
  client.Write(record);
  client.Write(std::as_bytes(std::span(plot.points)));
  client.Write(std::int32_t{plot.line.has_value()});
  if (plot.line) client.Write(*plot.line);
  if (withLevelsOfY) WriteLevels(client, *plot.y);
  WriteLevels(client, *plot.x);
}

// One plot of two columns.
struct PlotQuestion : QJPLIM_SCATTERPLOT_PARMS {
  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCATTERPLOT_PARMS>(*this);
    list.Item("Yvarname=", yName);
    list.Item("Xvarname=", xName);
    list.Item("Yvarid=", yId);
    list.Item("Xvarid=", xId);
    list.Item("Category=", category);
    list.Item("Weight=", weight);
    list.Item("Xformatname=", xFormatName);
    list.Item("Yformatname=", yFormatName);
    list.Item("Xpixels=", xPixels);
    list.Item("Ypixels=", yPixels);
    list.Item("Xmin=", xMin);
    list.Item("Xmax=", xMax);
    list.Item("Ymin=", yMin);
    list.Item("Ymax=", yMax);
    list.Item("Smoothertype=", smootherType);
    list.Item("Aggregator=", aggregator);
  }
};

Status FindAxis(RequestContext& ccx, TextView name, TextView format, std::int32_t pixels, double lowest,
                double highest, Axis& axis) {
  const qjVar* column;
  RETURN_IF_FAILED(FindColumn(ccx, name, column));
  axis.column = FormatColumns({column}, format, true).front();
  axis.hasFormat = !format.empty() || (column->type != qjVar::kNumeric && column->measure != 1);
  axis.pixels = format.empty() ? pixels : 0;
  axis.lowest = lowest;
  axis.highest = highest;
  return axis.pixels < 0 ? ccx.journal->Report(ZOLT_E_SUMMARY_83C) : Status();
}

Status PrepareOne(RequestContext& ccx, const PlotQuestion& question, Style& style, std::vector<Axis>& axes) {
  const TextView y = FieldText(question.yName), x = FieldText(question.xName);
  if (y.empty() || x.empty()) return ccx.journal->Report(ZOLT_E_VAR_NAME_MISSING);
  axes.resize(2);
  RETURN_IF_FAILED(FindAxis(ccx, y, FieldText(question.yFormatName), question.yPixels, question.yMin,
                            question.yMax, axes[0]));
  RETURN_IF_FAILED(FindAxis(ccx, x, FieldText(question.xFormatName), question.xPixels, question.xMin,
                            question.xMax, axes[1]));
  style.withLines = question.smootherType == question.kLine;
  return FindStyle(ccx, FieldText(question.category), FieldText(question.weight), question.aggregator, style);
}

Status DrawOne(RequestContext& ccx, Parameters<PlotQuestion>& question, std::vector<Axis>& axes,
               std::vector<Plot>& plots) {
  Style style;
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PrepareOne(ccx, question, style, axes); }));
  if (style.category) RETURN_IF_FAILED(FindLevels(ccx, *style.category));
  bool hasValues = true;
  for (Axis& axis : axes) {
    if (hasValues) RETURN_IF_FAILED(PrepareAxis(ccx, axis, hasValues));
  }
  if (!hasValues) return {};
  // Only levels can be more than a plot has room for.
  const bool isLimited = (axes[0].hasFormat || axes[1].hasFormat) && ccx.header.flags2 & flag2::groupLimit &&
                         ccx.header.actionCount > 0;
  plots.push_back({&axes[0], &axes[1]});
  RETURN_IF_FAILED(FindPoints(ccx, style,
                              isLimited ? ccx.header.actionCount : std::numeric_limits<std::int64_t>::max(),
                              plots.front()));
  return FitLines(ccx, style, plots);
}

// A plot of each two columns.
struct MatrixQuestion : QJPLIM_SCATTERMATRIX_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<double> lowest, highest;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCATTERMATRIX_PARMS>(*this);
    varNameChars == 0 ? list.NumericColumns(columns, 0) : list.Columns(columns, varNameChars, varNameCount);
    list.Counted("Xmin=", lowest);
    list.Counted("Xmax=", highest);
    list.Item("Category=", category);
    list.Item("Weight=", weight);
    list.Item("Xpixels=", xPixels);
    list.Item("Ypixels=", yPixels);
    list.Item("Smoothertype=", smootherType);
    list.Item("Aggregator=", aggregator);
  }
};

Status PrepareAll(RequestContext& ccx, const MatrixQuestion& question, Style& style,
                  std::vector<Axis>& axes) {
  if (question.xPixels < 0 || question.yPixels < 0) return ccx.journal->Report(ZOLT_E_SUMMARY_83C);
  for (const std::vector<double>* const ends : {&question.lowest, &question.highest}) {
    if (!ends->empty() && ends->size() != question.columns.size()) return ZOLT_E_INVALID_OPTION;
  }
  for (std::size_t i = 0; i < question.columns.size(); ++i) {
    const qjVar* const column = question.columns[i];
    if (column->type != qjVar::kNumeric && column->measure != 1) {
      return ccx.journal->Report(ZOLT_E_SCATTER_84B, {TextView(column->name)});
    }
    Axis& axis = axes.emplace_back(Axis{FormatColumns({column}, {}, true).front()});
    if (!question.lowest.empty()) axis.lowest = question.lowest[i];
    if (!question.highest.empty()) axis.highest = question.highest[i];
  }
  style.withLines = question.smootherType == QJPLIM_SCATTERPLOT_PARMS::kLine;
  return FindStyle(ccx, FieldText(question.category), FieldText(question.weight), question.aggregator, style);
}

// Columns stand on the vertical axis with other bins than on the horizontal one: `axes` has them twice.
Status DrawAll(RequestContext& ccx, Parameters<MatrixQuestion>& question, std::vector<Axis>& axes,
               std::vector<Plot>& plots) {
  Style style;
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PrepareAll(ccx, question, style, axes); }));
  if (style.category) RETURN_IF_FAILED(FindLevels(ccx, *style.category));
  const std::size_t columns = axes.size();
  std::vector<bool> hasValues(columns, true);
  for (std::size_t i = 0; i < columns; ++i) {
    axes[i].pixels = question.yPixels;
    bool isThere = true;
    RETURN_IF_FAILED(PrepareAxis(ccx, axes[i], isThere));
    hasValues[i] = isThere;
  }
  const std::vector<Axis> horizontal = axes;
  axes.insert(axes.end(), horizontal.begin(), horizontal.end());
  for (std::size_t i = 0; i < columns; ++i) {
    axes[columns + i].pixels = question.xPixels;
    if (axes[i].HasLevels() || !hasValues[i]) continue;
    bool isThere;
    RETURN_IF_FAILED(DivideAxis(ccx, axes[columns + i], isThere));
  }
  for (std::size_t y = 0; y < columns; ++y) {
    for (std::size_t x = y + 1; x < columns; ++x) {
      Plot& plot = plots.emplace_back(Plot{&axes[y], &axes[columns + x]});
      if (!hasValues[y] || !hasValues[x]) continue;
      RETURN_IF_FAILED(FindPoints(ccx, style, std::numeric_limits<std::int64_t>::max(), plot));
    }
  }
  return FitLines(ccx, style, plots);
}

}  // namespace

Status ScatterPlot(RequestContext& ccx) {
  Parameters<PlotQuestion> question(ccx);
  std::vector<Axis> axes;
  std::vector<Plot> plots;
  const Status status = Answer(ccx, DrawOne(ccx, question, axes, plots));
  if (status.Failed()) plots.clear();
  ccx.client.Write(static_cast<std::int32_t>(plots.size()));
  for (const Plot& plot : plots) WritePlot(ccx.client, plot, true);
  return status;
}

Status ScatterPlotMatrix(RequestContext& ccx) {
  Parameters<MatrixQuestion> question(ccx);
  std::vector<Axis> axes;
  std::vector<Plot> plots;
  const Status status = Answer(ccx, DrawAll(ccx, question, axes, plots));
  if (status.Failed()) plots.clear();
  ccx.client.Write(static_cast<std::int32_t>(plots.size()));
  const Axis* last = nullptr;
  for (const Plot& plot : plots) WritePlot(ccx.client, plot, std::exchange(last, plot.y) != plot.y);
  return status;
}

}  // namespace zolt
