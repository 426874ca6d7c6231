#include "actions/stats/plot_points.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "actions/stats/client_stats.h"
#include "actions/stats/cross_tables.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/precision.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr std::uint64_t kOutside = ~std::uint64_t{0};

// The nonempty cells of a plot. A cell is identified by a number that combines its positions on both axes and
// its category.
class PlotCells {
 public:
  explicit PlotCells(const qjVar* weight) : cellStates(weight) {}

  std::size_t Size() const { return cellNumbers.Size(); }
  std::uint64_t NumberOf(std::uint32_t cell) const {
    std::uint64_t number;
    std::memcpy(&number, cellNumbers[cell].data(), sizeof number);
    return number;
  }
  SummaryStats operator[](std::uint32_t cell) const { return cellStates[cell]; }

  void Add(const SelectedRows& rows, const std::uint64_t* numbers) {
    std::uint32_t cells[SelectedRows::kMost];
    const auto bytesOf = [=](std::size_t i) { return reinterpret_cast<const char*>(&numbers[i]); };
    const bool areAllKnown = cellNumbers.FindMany(rows.Size(), bytesOf, cells);
    for (std::size_t i = 0; !areAllKnown && i < rows.Size(); ++i) {
      if (cells[i] == kNoGroup && numbers[i] != kOutside) cells[i] = cellNumbers.FindOrAdd(bytesOf(i));
    }
    cellStates.Grow(cellNumbers.Size());
    cellStates.Add(rows, cells);
  }
  void Merge(const PlotCells& other) {
    for (std::uint32_t cell = 0; cell < other.Size(); ++cell) {
      cellStates.Merge(Take(other.cellNumbers[cell].data()), other.cellStates, cell);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    Append(bytes, std::uint64_t{Size()});
    for (std::uint32_t cell = 0; cell < Size(); ++cell) {
      Append(bytes, cellNumbers[cell]);
      cellStates.Save(cell, bytes);
    }
  }
  Status Merge(std::span<const std::byte>& bytes) {
    std::uint64_t count, number;
    if (!TakeValue(bytes, count)) return ZOLT_E_INVALID_OPTION;
    for (; count > 0; --count) {
      if (!TakeValue(bytes, number)) return ZOLT_E_INVALID_OPTION;
      RETURN_IF_FAILED(cellStates.Merge(Take(reinterpret_cast<const char*>(&number)), bytes));
    }
    return {};
  }

 private:
  std::uint32_t Take(const char* number) {
    const std::uint32_t cell = cellNumbers.FindOrAdd(number);
    cellStates.Grow(cellNumbers.Size());
    return cell;
  }

  Numbering cellNumbers{sizeof(std::uint64_t)};
  CrossTabCells cellStates;
};

// Several plots and their axes, without duplicates.
struct PlotLayout {
  struct Pair {
    std::size_t y, x;  // indexes of axes
  };
  const PlotStyle& style;
  std::vector<const PlotAxis*> axes{};
  std::vector<Pair> plots{};

  void Add(const Plot& plot) { plots.push_back({NumberOf(plot.y), NumberOf(plot.x)}); }
  std::size_t Categories() const { return style.category ? style.category->Size() : 1; }

 private:
  std::size_t NumberOf(const PlotAxis* axis) {
    const auto cellNumbers = std::ranges::find(axes, axis);
    const auto number = static_cast<std::size_t>(cellNumbers - axes.begin());
    if (cellNumbers == axes.end()) axes.push_back(axis);
    return number;
  }
};

// Finds the levels of rows on an axis.
class LevelFinder {
 public:
  explicit LevelFinder(const PlotAxis& axis) : levels(*axis.levels) {
    const Levels& all = levels.Column(0);
    if (all.Key().keepsMissing || !all.AreValues()) return;
    for (std::uint32_t i = 0; i < all.Size(); ++i) {
      if (all.IsMissingLevel(i)) missing.push_back(i);
    }
  }

  void Find(const SelectedRows& rows, std::uint32_t* found) {
    levels.Find(rows, found);
    for (const std::uint32_t level : missing) std::replace(found, found + rows.Size(), level, kNoGroup);
  }

 private:
  GroupKeys levels;
  std::vector<std::uint32_t> missing;  // missing levels of a class column that excludes them
};

// Finds the positions of rows on all axes, for one thread. Rows outside an axis get a position past its end.
class PositionFinder {
 public:
  explicit PositionFinder(const PlotLayout& itsLayout)
      : layout(itsLayout), positions(layout.axes.size() * SelectedRows::kMost) {
    for (const PlotAxis* const axis : layout.axes) levels.push_back(LevelsOf(*axis));
    if (layout.style.category) categories = LevelsOf(*layout.style.category);
  }

  void Find(const SelectedRows& rows) {
    for (std::size_t i = 0; i < levels.size(); ++i) {
      std::uint32_t* const found = &positions[i * SelectedRows::kMost];
      levels[i] ? levels[i]->Find(rows, found) : FindBins(*layout.axes[i], rows, found);
    }
    std::fill_n(categoryOf, rows.Size(), 0);
    if (categories) categories->Find(rows, categoryOf);
    if (!layout.style.weight) return;
    double weights[SelectedRows::kMost];
    rows.Gather(PlaceOf(*layout.style.weight), weights);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (IsMissing(weights[i])) categoryOf[i] = kNoGroup;
    }
  }

  // Returns the cell of each row in one plot.
  void Combine(const PlotLayout::Pair& plot, std::size_t rows, std::uint64_t* cells) const {
    const std::uint32_t* const y = &positions[plot.y * SelectedRows::kMost];
    const std::uint32_t* const x = &positions[plot.x * SelectedRows::kMost];
    const std::uint64_t height = layout.axes[plot.y]->Size(), width = layout.axes[plot.x]->Size();
    const std::uint64_t depth = layout.Categories();
    for (std::size_t i = 0; i < rows; ++i) {
      const bool isInside = y[i] < height && x[i] < width && categoryOf[i] < depth;
      cells[i] = isInside ? (y[i] * width + x[i]) * depth + categoryOf[i] : kOutside;
    }
  }

 private:
  static std::optional<LevelFinder> LevelsOf(const PlotAxis& axis) {
    return axis.levels ? std::optional(LevelFinder(axis)) : std::nullopt;
  }
  static void FindBins(const PlotAxis& axis, const SelectedRows& rows, std::uint32_t* found) {
    double values[SelectedRows::kMost];
    rows.Gather(PlaceOf(*axis.column.column), values);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const bool isInside = values[i] >= axis.lowest && values[i] <= axis.highest;
      found[i] = isInside ? static_cast<std::uint32_t>(axis.bins->Find(values[i])) : kNoGroup;
    }
  }

  const PlotLayout& layout;
  std::vector<std::optional<LevelFinder>> levels;  // empty for axes with bins
  std::optional<LevelFinder> categories;
  std::vector<std::uint32_t> positions;  // axis by axis
  std::uint32_t categoryOf[SelectedRows::kMost];
};

// Scan accumulator: finds the cells of all plots.
struct CellPass {
  const PlotLayout& layout;
  PerThread<PositionFinder>& finders;
  std::vector<PlotCells> plots;
  PositionFinder* finder = nullptr;
  std::size_t cells = 0;

  void Begin(PoolThread& thread) { finder = &finders.Of(thread, layout); }
  Status Add(const SelectedRows& rows) {
    std::uint64_t numbers[SelectedRows::kMost];
    finder->Find(rows);
    const std::size_t before = cells;
    for (std::size_t i = 0; i < plots.size(); ++i) {
      finder->Combine(layout.plots[i], rows.Size(), numbers);
      cells -= plots[i].Size();
      plots[i].Add(rows, numbers);
      cells += plots[i].Size();
      if (std::cmp_greater_equal(plots[i].Size(), layout.style.limit)) return ZOLT_W_GROUP_LIMIT;
    }
    // A large plot checks for memory itself, but many small ones can also need much.
    constexpr std::size_t kMany = std::size_t{1} << 16, kBytes = 64;
    if (before / kMany != cells / kMany) CheckInterruption(cells * kBytes);
    return {};
  }
  void Merge(const CellPass& other) {
    for (std::size_t i = 0; i < plots.size(); ++i) plots[i].Merge(other.plots[i]);
  }

  void Save(std::vector<std::byte>& bytes) const {
    for (const PlotCells& plot : plots) plot.Save(bytes);
  }
  Status Merge(std::span<const std::byte> bytes) {
    for (PlotCells& plot : plots) RETURN_IF_FAILED(plot.Merge(bytes));
    return {};
  }
};

// Returns a statistic of a cell. In contrast to StatisticOf, the dispersion of equal weights or a single row
// is 0, and coefficients of variation aren't percentages.
double StatisticOfCell(const SummaryStats& cell, std::int32_t aggregator) {
  constexpr std::int32_t kDispersion =
      statistic::stdDev | statistic::stdErr | statistic::var | statistic::t | statistic::prT | statistic::cv;
  const SimpleStats stats = FinishSimpleStats(cell);
  if (!(aggregator & kDispersion) || IsMissing(stats.css)) return StatisticOf(stats, aggregator);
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

void ListPoints(const PlotStyle& style, const PlotCells& cells, Plot& plot) {
  std::vector<std::pair<std::uint64_t, std::uint32_t>> order;
  for (std::uint32_t cell = 0; cell < cells.Size(); ++cell) order.emplace_back(cells.NumberOf(cell), cell);
  std::ranges::sort(order);
  const std::uint64_t width = plot.x->Size(), depth = style.category ? style.category->Size() : 1;
  ReserveMemory(plot.points, order.size());
  for (const auto& [number, cell] : order) {
    QJPLIM_POINT& point = plot.points.emplace_back();
    point.y = plot.y->ValueAt(number / depth / width);
    point.x = plot.x->ValueAt(number / depth % width);
    point.value = style.weight ? StatisticOfCell(cells[cell], style.aggregator) : cells[cell].n;
    point.category = static_cast<std::int32_t>(number % depth);
  }
}

// Computes the points of several plots.
Status FindPointsOf(RequestContext& ccx, const PlotStyle& style, std::span<Plot* const> plots) {
  PlotLayout layout{style};
  for (const Plot* const plot : plots) {
    layout.Add(*plot);
    const double cells = static_cast<double>(plot->y->Size()) * static_cast<double>(plot->x->Size()) *
                         static_cast<double>(layout.Categories());
    if (cells >= 0x1p63) return ZOLT_E_NO_MEMORY;
  }
  PerThread<PositionFinder> finders(ccx.Threads());
  CellPass pass{layout, finders, std::vector(plots.size(), PlotCells(style.weight))};
  RETURN_IF_FAILED(RowScan(ccx).Run(pass));
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), pass));
  const auto listAll = [&]() -> Status {
    for (std::size_t i = 0; i < plots.size(); ++i) {
      if (std::cmp_greater_equal(pass.plots[i].Size(), style.limit)) return ZOLT_W_GROUP_LIMIT;
      ListPoints(style, pass.plots[i], *plots[i]);
    }
    return {};
  };
  return Agreed(ccx, [&] { return ccx.instance.TalksToClients() ? Supervise(ccx, listAll) : Status(); });
}

}  // namespace

Status FindPoints(RequestContext& ccx, const PlotStyle& style, std::vector<Plot>& plots) {
  constexpr std::size_t kAtOnce = 4096;
  std::vector<Plot*> nonempty;
  for (Plot& plot : plots) {
    if (plot.y->Size() > 0 && plot.x->Size() > 0) nonempty.push_back(&plot);
  }
  for (std::span<Plot* const> rest = nonempty; !rest.empty();) {
    const auto some = rest.first(std::min(rest.size(), kAtOnce));
    RETURN_IF_FAILED(FindPointsOf(ccx, style, some));
    rest = rest.subspan(some.size());
  }
  return {};
}

}  // namespace zolt
