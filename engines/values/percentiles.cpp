#include "engines/values/percentiles.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>

#include "engines/values/percentile_ranks.h"
#include "engines/values/series.h"
#include "engines/values/sorted_groups.h"
#include "groups/scan_groups.h"
#include "request/columns.h"
#include "request/tables.h"
#include "scan/column_wise.h"
#include "scan/merge_objects.h"
#include "tables/memory_left.h"

namespace zolt {
namespace {

// Bitmap that quickly excludes most values that are in none of some intervals.
class IntervalFilter {
 public:
  IntervalFilter() = default;
  IntervalFilter(std::uint64_t low, std::uint64_t high)
      : first(low),
        shift(std::max(static_cast<int>(std::bit_width(high - low)) - kBits, 0)),
        marks(1 << kBits) {}

  void Mark(std::uint64_t low, std::uint64_t high) {
    std::fill(marks.begin() + static_cast<std::ptrdiff_t>((low - first) >> shift),
              marks.begin() + static_cast<std::ptrdiff_t>((high - first) >> shift) + 1, char{1});
  }
  bool MayHold(std::uint64_t word) const {
    const std::uint64_t place = (word - first) >> shift;
    return place < marks.size() && marks[place] != 0;
  }

 private:
  static constexpr int kBits = 14;

  std::uint64_t first = 0;
  int shift = 0;
  std::vector<char> marks;
};

// Selects the values at given ranks of many series. Values are counted in the cells of intervals, which
// narrow from pass to pass around these ranks; once an interval has few values, they are buffered and sorted.
class RankSelection {
 public:
  RankSelection(RequestContext& request, const VisibleTable& visible, std::span<const ValueLocation> columns,
                const RequestedQuantiles& wanted, Percentiles& percentiles, ChangeValues change = {})
      : ccx(request),
        places(wanted),
        found(percentiles),
        scan(request, visible, found.groups, columns, std::move(change)) {}

  const std::vector<double>& Neighbours() const { return ends; }

  Status Run() {
    const std::size_t slots = places.Slots();
    const auto begin = [&]() -> Status {
      std::span<const std::byte> noKeys;
      const bool isOfAll = found.groups.Size() == 0 && !found.stats.empty();
      if (isOfAll && found.groups.Load(noKeys) == kNoGroup) return ZOLT_E_INVALID_OPTION;
      const std::size_t bytes = found.stats.size() * slots * sizeof(double);
      RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(2 * static_cast<double>(bytes)));
      ends.assign(found.stats.size() * slots, kMissing);
      for (std::size_t series = 0; series < found.stats.size(); ++series) {
        const SummaryStats& stats = found.stats[series];
        if (stats.n > 0) {
          Open({.series = series,
                .low = OrderWord(stats.min),
                .high = OrderWord(stats.max),
                .below = 0,
                .count = static_cast<std::int64_t>(stats.n)});
        }
      }
      return Plan();
    };
    LimitCells();
    RETURN_IF_FAILED(Agreed(ccx, begin));
    while (!open.empty()) RETURN_IF_FAILED(RunPass());
    Communicator& grid = ccx.Grid();
    if (grid.Size() > 1) grid.Broadcast(std::as_writable_bytes(std::span(ends)), grid.Size() - 1);
    for (std::size_t i = 0; i < ends.size(); i += 2) found.values.push_back(places.Between(&ends[i]));
    return {};
  }

 private:
  static constexpr std::int64_t kFew = 1 << 14;          // values of an interval that can be buffered
  static constexpr std::size_t kMostBuffered = 1 << 24;  // in all intervals, per pass
  static constexpr std::size_t kMostCells = 1 << 19;     // per pass; each thread has a copy
  static constexpr std::size_t kMostCellsOfOne = 1 << 16;

  // An interval of order words that contains requested ranks.
  struct Interval {
    std::size_t series;
    std::uint64_t low, high;
    std::int64_t below;  // values of the series before the interval
    std::int64_t count;
    std::size_t cells = 0;  // counting cells; 0: values are buffered
    int shift = 0;          // log2 of the words per cell, if perUnit is 0
    double perUnit = 0;     // cells per unit, if cells have the same width on the number scale
    std::size_t first = 0;  // index of the first cell or buffered value

    std::size_t CellOf(double value, std::uint64_t word) const {
      if (perUnit == 0) return (word - low) >> shift;
      return std::min(static_cast<std::size_t>((value - NumberOfWord(low)) * perUnit), cells - 1);
    }
  };

  // Stores its smallest and largest value, so that equal values need no further pass.
  struct Cell {
    std::int64_t count = 0;
    double smallest = std::numeric_limits<double>::infinity(), largest = -smallest;

    void Add(double value) {
      ++count;
      smallest = std::min(smallest, value);
      largest = std::max(largest, value);
    }
    void Merge(const Cell& other) {
      count += other.count;
      smallest = std::min(smallest, other.smallest);
      largest = std::max(largest, other.largest);
    }
  };

  // The accumulator of a pass: counts the values in each cell, and buffers those of small intervals.
  struct Counts {
    RankSelection& search;
    std::vector<Cell> cells;

    void Prefetch(std::size_t series) const { __builtin_prefetch(&search.firstOf[series]); }
    void Add(std::size_t series, double value) {
      const std::uint64_t word = OrderWord(value);
      if (!search.filters.empty() && !search.filters[series].MayHold(word)) return;
      for (std::size_t i = search.firstOf[series]; i < search.firstOf[series + 1]; ++i) {
        const Interval& interval = search.open[i];
        if (word < interval.low) return;
        if (word > interval.high) continue;
        if (interval.cells > 0) {
          cells[interval.first + interval.CellOf(value, word)].Add(value);
        } else {
          search.Buffer(i, value);
        }
        return;
      }
    }
    void Merge(const Counts& other) {
      for (std::size_t i = 0; i < cells.size(); ++i) cells[i].Merge(other.cells[i]);
    }
  };

  // The buffer space of an interval.
  struct BufferSpace {
    std::atomic<std::uint32_t> next = 0;
    std::uint32_t end = 0;
  };
  std::span<double> BufferedOf(std::size_t interval) {
    const std::size_t first = open[interval].first,
                      end = std::min(spaces[interval].next.load(), spaces[interval].end);
    return std::span(buffered).subspan(first, end - first);
  }
  void Buffer(std::size_t room, double value) {
    const std::uint32_t place = spaces[room].next.fetch_add(1, std::memory_order_relaxed);
    // There may be more values than before if a clause selects other rows each time.
    if (place < spaces[room].end) buffered[place] = value;
  }

  // With few values, more cells would take more time than they save. With little memory, there are fewer
  // cells and more passes. Collective.
  void LimitCells() {
    constexpr double kPerCell = 16;                // values
    constexpr double kShare = 0.1, kLeast = 4096;  // of the memory, for all threads; cells
    if (std::ranges::all_of(found.stats, [](const SummaryStats& stats) { return stats.n <= kFew; })) return;
    double values = 0;
    for (const SummaryStats& stats : found.stats) values += stats.n;
    const double useful = std::clamp<double>(values / kPerCell, kMostCellsOfOne, kMostCells);
    const double bytes = kShare * MemoryLeft(TablesOf(ccx).Limit());
    const double fitting = bytes / static_cast<double>(ccx.Threads().Size() * sizeof(Cell));
    mostCells = static_cast<std::size_t>(
        ccx.Grid().Minimum(static_cast<std::int64_t>(std::clamp(fitting, kLeast, useful))));
  }

  double* EndsOf(std::size_t series) { return &ends[series * places.Slots()]; }
  std::int64_t CountOf(std::size_t series) const { return static_cast<std::int64_t>(found.stats[series].n); }

  // Adds an interval to the next pass if it contains requested ranks. If all its values are equal, they are
  // known already.
  void Open(const Interval& interval) {
    bool isWanted = false;
    const bool isKnown = interval.low == interval.high;
    places.ForEach(CountOf(interval.series), interval.below, interval.below + interval.count,
                   [&](std::size_t slot, std::int64_t) {
                     isWanted = true;
                     if (isKnown) EndsOf(interval.series)[slot] = NumberOfWord(interval.low);
                   });
    if (isWanted && !isKnown) waiting.push_back(interval);
  }

  // Chooses about as many cells as each then has values, since both are sent between processes. Cells of
  // equal width suit evenly spread values. Otherwise cells are ranges of order words, most of which are near
  // 0, where usually few values lie; a single process therefore takes enough cells to divide each power of
  // two.
  void ChooseCells(std::size_t most, Interval& interval) const {
    constexpr double kMostDeviations = 32;
    constexpr int kWordsOfACell = 47;  // bits; a power of two has 52
    const SummaryStats& stats = found.stats[interval.series];
    const double range = stats.max - stats.min;
    const auto enough = std::bit_ceil(static_cast<std::size_t>(std::sqrt(interval.count)));
    interval.cells = std::min(enough, most);
    interval.perUnit = static_cast<double>(interval.cells) / range;
    const bool fillsRange = interval.count == CountOf(interval.series) && std::isfinite(interval.perUnit) &&
                            range <= kMostDeviations * FinishSimpleStats(stats).std;
    if (fillsRange) return;
    const std::uint64_t wanted = ccx.Grid().Size() > 1 ? 0 : (interval.high - interval.low) >> kWordsOfACell;
    interval.cells = std::min(std::max(2 * enough, std::bit_ceil(wanted)), most);
    interval.perUnit = 0;
    const auto bits = static_cast<int>(std::bit_width(interval.high - interval.low));
    interval.shift = std::max(bits - static_cast<int>(std::bit_width(interval.cells)) + 1, 0);
  }

  // Chooses intervals for the next pass, in the order of their series, and allocates their cells and buffers.
  Status Plan() {
    const auto isLarge = [](const Interval& interval) { return interval.count > kFew; };
    const auto large = static_cast<std::size_t>(std::ranges::count_if(waiting, isLarge));
    const std::size_t cellsOfOne = std::bit_floor(
        std::clamp<std::size_t>(mostCells / std::max<std::size_t>(large, 1), 64, kMostCellsOfOne));
    std::size_t cells = 0, values = 0;
    std::vector<Interval> later;
    open.clear();
    for (Interval& interval : waiting) {
      const bool isCounted = isLarge(interval);
      std::size_t& used = isCounted ? cells : values;
      if (used >= (isCounted ? mostCells : kMostBuffered)) {
        later.push_back(interval);
        continue;
      }
      if (isCounted) ChooseCells(cellsOfOne, interval);
      interval.first = used;
      used += isCounted ? interval.cells : static_cast<std::size_t>(interval.count);
      open.push_back(interval);
    }
    waiting = std::move(later);
    counted.assign(cells, {});
    firstOf.assign(found.stats.size() + 1, 0);
    for (const Interval& interval : open) ++firstOf[interval.series + 1];
    std::partial_sum(firstOf.begin(), firstOf.end(), firstOf.begin());
    MakeFilters();
    RETURN_IF_FAILED(
        TablesOf(ccx).Limit().CheckTemporaryMemory(static_cast<double>(values * sizeof(double))));
    buffered.assign(values, kMissing);
    spaces = std::vector<BufferSpace>(open.size());
    for (std::size_t i = 0; i < open.size(); ++i) {
      if (open[i].cells > 0) continue;
      spaces[i].next = static_cast<std::uint32_t>(open[i].first);
      spaces[i].end = static_cast<std::uint32_t>(open[i].first + static_cast<std::size_t>(open[i].count));
    }
    return {};
  }

  // With few series, most values lie outside all intervals after the first pass.
  void MakeFilters() {
    constexpr std::size_t kMostSeries = 64;
    const std::size_t series = found.stats.size();
    filters.clear();
    const auto isWhole = [this](const Interval& each) { return each.count == CountOf(each.series); };
    if (series > kMostSeries || std::ranges::all_of(open, isWhole)) return;
    for (std::size_t i = 0; i < series; ++i) {
      const auto mine = std::span(open).subspan(firstOf[i], firstOf[i + 1] - firstOf[i]);
      IntervalFilter& filter = filters.emplace_back();
      if (mine.empty()) continue;
      filter = IntervalFilter(mine.front().low, mine.back().high);
      for (const Interval& interval : mine) filter.Mark(interval.low, interval.high);
    }
  }

  Status RunPass() {
    Communicator& grid = ccx.Grid();
    Counts counts{*this, std::move(counted)};
    RETURN_IF_FAILED(scan.Run(counts));
    MergeOverGrid(grid, std::span(counts.cells));
    const Status sent = grid.Size() > 1 && !buffered.empty() ? SendBuffered() : Status();
    return Agreed(ccx, [&] {
      RETURN_IF_FAILED(sent);
      RETURN_IF_FAILED(SortBuffered());
      for (const Interval& interval : open) {
        if (interval.cells > 0) Divide(interval, &counts.cells[interval.first]);
      }
      std::ranges::sort(waiting, {}, [](const Interval& each) { return std::pair(each.series, each.low); });
      return Plan();
    });
  }

  // Continues with those cells of an interval that contain requested ranks.
  void Divide(const Interval& interval, const Cell* cells) {
    std::int64_t below = interval.below;
    for (const auto& [count, smallest, largest] : std::span(cells, interval.cells)) {
      if (count == 0) continue;
      Open({.series = interval.series,
            .low = OrderWord(smallest),
            .high = OrderWord(largest),
            .below = std::exchange(below, below + count),
            .count = count});
    }
  }

  // Sends the buffered values to the coordinator, which evaluates them. Returns the status of this process.
  Status SendBuffered() {
    constexpr int kTag = 0;
    Communicator& grid = ccx.Grid();
    const int general = grid.Size() - 1;
    std::vector<std::byte> bytes;
    Status status;
    if (grid.Rank() != general) {
      status = Attempt([&] { return SaveBuffered(bytes), Status(); });
      if (status.Failed()) bytes.clear();
      SendWhole(grid, bytes, general, kTag);
      return status;
    }
    for (int from = 0; from < general; ++from) {
      KeepFirst(status, ReceiveWhole(grid, bytes, from, kTag));
      if (status.Ok()) status = Attempt([&] { return BufferReceived(bytes); });
    }
    return status;
  }

  void SaveBuffered(std::vector<std::byte>& bytes) {
    for (std::size_t i = 0; i < open.size(); ++i) {
      if (open[i].cells > 0) continue;
      const auto values = std::as_bytes(BufferedOf(i));
      Append(bytes, std::uint64_t{values.size() / sizeof(double)});
      bytes.insert(bytes.end(), values.begin(), values.end());
    }
  }

  // A process that has failed sends nothing.
  Status BufferReceived(std::span<const std::byte> bytes) {
    for (std::size_t i = 0; i < open.size() && !bytes.empty(); ++i) {
      if (open[i].cells > 0) continue;
      std::uint64_t count;
      if (!TakeValue(bytes, count)) return ZOLT_E_INVALID_OPTION;
      for (double value; count > 0; --count) {
        if (!TakeValue(bytes, value)) return ZOLT_E_INVALID_OPTION;
        Buffer(i, value);
      }
    }
    return {};
  }

  Status SortBuffered() {
    constexpr std::size_t kWorthAThread = 4096;  // values
    if (buffered.empty() || !ccx.instance.TalksToClients()) return {};
    return RunJobs(ccx.Threads(), open.size(), buffered.size() / kWorthAThread, [&](std::size_t i) {
      const Interval& interval = open[i];
      if (interval.cells > 0) return Status();
      places.Fill(CountOf(interval.series), interval.below, BufferedOf(i), EndsOf(interval.series));
      return Status();
    });
  }

  RequestContext& ccx;
  const PercentileRanks places;
  Percentiles& found;
  SeriesScan scan;
  std::size_t mostCells = kMostCells;
  std::vector<double> ends;  // the two adjacent values of each quantile, by series

  std::vector<Interval> waiting;
  std::vector<Interval> open;           // sorted by series and position, for the current pass
  std::vector<std::size_t> firstOf;     // first open interval of each series
  std::vector<IntervalFilter> filters;  // by series, or empty
  std::vector<Cell> counted;            // empty cells for the next pass
  std::vector<double> buffered;
  std::vector<BufferSpace> spaces;  // by open interval
};

// Sends the coordinator's groups to all processes, with the statistics and values that are known.
struct KnownSeries {
  Percentiles& found;
  std::size_t columnCount, valueCount = 0;

  void Save(std::vector<std::byte>& bytes) const {
    for (std::uint32_t group = 0; group < found.groups.Size(); ++group) {
      found.groups.Save(group, bytes);
      for (std::size_t i = 0; i < columnCount; ++i) Append(bytes, found.stats[group * columnCount + i]);
      for (std::size_t i = 0; i < valueCount; ++i) Append(bytes, found.values[group * valueCount + i]);
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    while (!bytes.empty()) {
      bool isWhole = found.groups.Load(bytes) != kNoGroup;
      for (std::size_t i = 0; i < columnCount; ++i) isWhole &= TakeValue(bytes, found.stats.emplace_back());
      for (std::size_t i = 0; i < valueCount; ++i) isWhole &= TakeValue(bytes, found.values.emplace_back());
      if (!isWhole) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  }
};

// Drops the groups that other processes own.
Status DropOtherGroups(RequestContext& ccx, const GroupBy& groupBy, Percentiles& found) {
  OwnGroups mine(ccx, groupBy, found.groups);
  const auto keep = [&](auto& all) {
    const std::size_t ofGroup = all.size() / std::max(found.groups.Size(), std::size_t{1});
    std::remove_reference_t<decltype(all)> own;
    for (const std::uint32_t group : mine.numbers) {
      const auto first = all.begin() + static_cast<std::ptrdiff_t>(group * ofGroup);
      own.insert(own.end(), first, first + static_cast<std::ptrdiff_t>(ofGroup));
    }
    all = std::move(own);
  };
  keep(found.stats);
  keep(found.values);
  found.groups = std::move(mine.keys);
  return {};
}

}  // namespace

Status FindPercentiles(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                       const std::vector<const qjVar*>& columns, const RequestedQuantiles& cuts,
                       Percentiles& found, ResultPlace recipients) {
  const std::vector<ValueLocation> places = PlacesOf(columns);
  if (!groupBy.keys.empty()) {
    bool areFound;
    RETURN_IF_FAILED(SortGroups(ccx, visible, groupBy, places, cuts, recipients, found, areFound));
    if (areFound && (recipients != ResultPlace::All || ccx.Grid().Size() == 1)) return {};
    if (!ccx.instance.TalksToClients()) found.groups = GroupKeys(groupBy.keys);
    KnownSeries known{found, cuts.withStats ? columns.size() : 0, columns.size() * cuts.Count()};
    if (areFound) return BroadcastObject(ccx.Grid(), known);
  }
  if (groupBy.keys.empty() && !groupBy.IsTooMany(1)) {
    ColumnWise<SummaryStats> all{places, std::vector<SummaryStats>(places.size())};
    RETURN_IF_FAILED(RowScan(ccx, visible).Run(all));
    found.stats.assign(all.results.begin(), all.results.end());
    return RankSelection(ccx, visible, places, cuts, found).Run();
  }
  Groups<ColumnsPerGroup<SummaryStats>> groups;
  RETURN_IF_FAILED(
      ScanGroups(ccx, visible, groupBy, ColumnsPerGroup<SummaryStats>(places), groups, GroupsAt::General));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    found.groups = GroupKeys(groupBy.keys);
    for (const GroupPlace group : OrderGroups(groups, groupBy.orders)) {
      (void)found.groups.Take(groups.Keys(group), group.number);
      const std::span<const SummaryStats> stats = std::as_const(groups)[group];
      found.stats.insert(found.stats.end(), stats.begin(), stats.end());
    }
    if (groupBy.keys.empty() && found.groups.Size() == 0 && ccx.instance.TalksToClients()) {
      std::span<const std::byte> noKeys;
      (void)found.groups.Load(noKeys);
      found.stats.resize(columns.size());
    }
    return Status();
  }));
  groups = {};
  KnownSeries known{found, columns.size()};
  RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), known));
  RETURN_IF_FAILED(RankSelection(ccx, visible, places, cuts, found).Run());
  return recipients == ResultPlace::Owners ? Agreed(ccx, [&] { return DropOtherGroups(ccx, groupBy, found); })
                                           : Status();
}

Status FindNeighbours(RequestContext& ccx, const VisibleTable& visible, const TransformedColumns& columns,
                      const RequestedQuantiles& cuts, std::vector<double>& neighbours) {
  Percentiles found;
  found.stats.assign(columns.stats.begin(), columns.stats.end());
  RankSelection search(ccx, visible, columns.places, cuts, found, columns.change);
  RETURN_IF_FAILED(search.Run());
  neighbours = search.Neighbours();
  return {};
}

OwnGroups::OwnGroups(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& all) : keys(groupBy.keys) {
  const auto writers = static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1));
  const std::size_t partitions = PartitionCount(ccx.Grid());
  for (std::uint32_t group = 0; group < all.Size(); ++group) {
    if (all.PartitionOf(group, partitions) % writers != static_cast<std::size_t>(ccx.Grid().Rank())) continue;
    (void)keys.Take(all, group);
    numbers.push_back(group);
  }
}

}  // namespace zolt
