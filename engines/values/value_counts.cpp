#include "engines/values/value_counts.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <random>

#include "engines/values/percentile_ranks.h"
#include "groups/serialization.h"
#include "request/grants.h"
#include "request/tables.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr std::int64_t kFewRows = 1 << 16;      // all values can be buffered
constexpr std::size_t kMostCuts = 40;           // for more rows: with more cuts, too many values are near one
constexpr std::size_t kMostBuffered = 1 << 24;  // values
constexpr std::size_t kMostCounted = 1 << 18;   // ranges, of all columns and for all kinds
constexpr std::size_t kFewRanges = 1000;        // too few to distinguish rows

// Samples short runs of consecutive rows at random positions of the whole table, so that periodic data isn't
// misrepresented.
struct Sample {
  std::int64_t mostRuns, runLength;

  std::int64_t RunsOf(std::int64_t allRows) const { return std::min(mostRuns, allRows / (8 * runLength)); }
  std::vector<RowChunk> From(const TableFile* file, std::int64_t allRows) const {
    constexpr std::ptrdiff_t kRunsOfAChunk = 64;
    const std::int64_t rows = file ? file->LocalRows() : 0, count = RunsOf(allRows) * rows / allRows;
    std::vector<RowChunk> chunks(1);
    std::minstd_rand random;
    std::size_t block = 0;
    for (std::int64_t i = 0; i < count; ++i) {
      const std::int64_t first = rows * i / count, room = rows * (i + 1) / count - first - runLength;
      const std::int64_t row = first + static_cast<std::int64_t>(random()) % std::max(room, std::int64_t{1});
      while (file->Blocks()[block].firstRow + file->Blocks()[block].block->rows <= row) ++block;
      const TableFile::Place& place = file->Blocks()[block];
      const std::int64_t begin = row - place.firstRow;
      if (std::ssize(chunks.back()) == kRunsOfAChunk) chunks.emplace_back();
      chunks.back().push_back({&place, begin, std::min(begin + runLength, place.block->rows)});
    }
    return chunks;
  }
};
constexpr Sample kCoarse{512, 2}, kFine{8192, 16}, kWide{1 << 15, 2};

// Lists of values that all processes exchange.
struct ValueLists {
  std::vector<std::vector<double>> lists;

  void Append(const ValueLists& others) {
    for (std::size_t i = 0; i < lists.size(); ++i) {
      lists[i].insert(lists[i].end(), others.lists[i].begin(), others.lists[i].end());
    }
  }
  void Save(std::vector<std::byte>& bytes) const {
    for (const std::vector<double>& list : lists) zolt::Append(bytes, list);
  }
  Status Merge(std::span<const std::byte> bytes) {
    for (std::vector<double>& list : lists) {
      std::vector<double> more;
      if (!TakeValue(bytes, more)) return ZOLT_E_INVALID_OPTION;
      list.insert(list.end(), more.begin(), more.end());
    }
    return {};
  }
  Status Exchange(Communicator& grid) {
    if (grid.Size() == 1) return {};
    RETURN_IF_FAILED(MergeObjects(grid, *this));
    if (grid.Rank() + 1 < grid.Size()) lists.assign(lists.size(), {});
    return BroadcastObject(grid, *this);
  }
};

// A column and the ranges of values in which its rows are counted.
struct CountedColumn {
  ValueLocation place;
  IntervalLookup ranges;
  std::vector<char> isBuffered;  // by range: whether a pass buffers its values
  std::vector<double> rows;      // of the last pass: range by range, with a number for each kind

  void Divide(std::vector<double> numbers) {
    ranges = IntervalLookup(std::move(numbers));
    isBuffered.assign(ranges.Ranges(), false);
  }
  bool IsOneValue(std::size_t range) const { return ranges.First(range) == ranges.Last(range); }
};

// The counts of a thread for one column, and the values that it has buffered.
struct FoundValues {
  // A buffered value, with its range and the kind of its row.
  struct Value {
    double value;
    std::uint32_t range, kind;
  };
  std::vector<std::uint64_t> rows;
  std::vector<Value> buffered;

  // Buffers at most `room` values.
  void Add(const SelectedRows& batch, const std::uint32_t* kindOf, std::size_t kinds,
           const CountedColumn& column, std::size_t& room) {
    double values[SelectedRows::kMost];
    std::uint32_t ranges[SelectedRows::kMost];
    std::uint16_t chosen[SelectedRows::kMost];
    batch.Gather(column.place, values);
    column.ranges.Find({values, batch.Size()}, ranges);
    std::uint64_t* const counts = rows.data();
    const char* const isBuffered = column.isBuffered.data();
    std::size_t count = 0;
    for (std::size_t i = 0; i < batch.Size(); ++i) {
      ++counts[ranges[i] * kinds + kindOf[i]];
      chosen[count] = static_cast<std::uint16_t>(i);
      count += isBuffered[ranges[i]];
    }
    count = std::min(count, room);
    room -= count;
    for (const std::uint16_t i : std::span(chosen, count))
      buffered.push_back({values[i], ranges[i], kindOf[i]});
  }
};

// Counts the rows of each kind in ranges of values. The first pass chooses the ranges by samples; a second
// one buffers the values that turn out to be needed.
class ValueCounter {
 public:
  ValueCounter(RequestContext& request, const VisibleTable& itsVisible,
               std::span<const ValueLocation> itsColumns, const RequestedQuantiles& wanted,
               std::span<const double> itsLimits, const RowKinds& itsKinds)
      : ccx(request), visible(itsVisible), cuts(wanted), limits(itsLimits), kinds(itsKinds) {
    for (const ValueLocation& place : itsColumns) {
      CountedColumn& column = columns.emplace_back();
      column.place = place;
      column.Divide({limits.begin(), limits.end()});
      std::ranges::fill(column.isBuffered, true);
    }
  }

  Status Run(std::vector<ColumnCounts>& found) {
    constexpr int kMostPasses = 2;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenVisibleRows(ccx, visible, source); }));
    bool isWorthIt = true;
    RETURN_IF_FAILED(Prepare(isWorthIt));
    for (int pass = 0; isWorthIt && pass < kMostPasses; ++pass) {
      RETURN_IF_FAILED(Count(SplitIntoChunks(source)));
      FindNeighbours();
      RETURN_IF_FAILED(Agreed(ccx, [&] { return CollectBuffered(); }));
      RETURN_IF_FAILED(collected.Exchange(ccx.Grid()));
      if (AreAllBuffered()) return Agreed(ccx, [&] { return Report(found); });
      for (CountedColumn& column : columns) std::ranges::fill(column.isBuffered, false);
      for (const auto& [column, range, begin, end] : neighbours) {
        columns[column].isBuffered[range] = !columns[column].IsOneValue(range);
      }
    }
    return {};
  }

  Status RunEvenly(std::size_t wanted, std::vector<ColumnCounts>& found) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenVisibleRows(ccx, visible, source); }));
    const std::int64_t rows = AllRows();
    const std::size_t most = kMostCounted / (2 * columns.size() * kinds.count);
    // Samples are taken from all rows, so their size would reveal how many are hidden from the client.
    if (!IsPlain() || rows <= kFewRows || most < kFewRanges || HidesRows(visible)) return {};
    ValueLists sample;
    RETURN_IF_FAILED(TakeSample(kWide, rows, sample));
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (sample.lists[i].size() < wanted) return {};
      columns[i].Divide(DivideEvenly(sample.lists[i], std::min(wanted, most)));
    }
    RETURN_IF_FAILED(Count(SplitIntoChunks(source)));
    for (CountedColumn& column : columns) {
      found.push_back({kMissing, {}, std::move(column.ranges), std::move(column.rows)});
    }
    return {};
  }

 private:
  using FindKinds = std::function<void(const SelectedRows&, std::uint32_t*)>;

  // The results of one thread.
  struct ThreadCounts {
    std::vector<FoundValues> columns;
    std::size_t room;

    explicit ThreadCounts(const ValueCounter& counter) : room(counter.spaceOfThread) {
      for (const CountedColumn& column : counter.columns) {
        columns.emplace_back().rows.resize(column.ranges.Ranges() * counter.kinds.count);
      }
    }
  };

  // The accumulator of a row scan; each thread has a copy.
  struct Pass {
    ValueCounter& counter;
    ThreadCounts* ofThread = nullptr;
    const FindKinds* findKinds = nullptr;

    void Begin(PoolThread& thread) {
      ofThread = &counter.threadCounts->Of(thread, counter);
      findKinds = &counter.finders.Of(thread, counter.kinds.find);
    }
    void Add(const SelectedRows& rows) {
      std::uint32_t kindOf[SelectedRows::kMost];
      (*findKinds)(rows, kindOf);
      for (std::size_t i = 0; i < ofThread->columns.size(); ++i) {
        ofThread->columns[i].Add(rows, kindOf, counter.kinds.count, counter.columns[i], ofThread->room);
      }
    }
    void Merge(const Pass&) {}
  };

  // A range that contains the smallest value of the column, or values next to a percentile.
  struct Neighbours {
    std::size_t column, range;
    std::int64_t begin, end;  // ranks among the values of the column
  };

  // Counts the rows of `chunks` in all processes.
  Status Count(std::vector<RowChunk> chunks) {
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      threadCounts.emplace(ccx.Threads());
      Pass pass{*this};
      return RowScan(ccx.Threads(), source, std::move(chunks)).Run(pass);
    }));
    for (std::size_t i = 0; i < columns.size(); ++i) {
      std::vector<double>& rows = columns[i].rows;
      rows.assign(columns[i].ranges.Ranges() * kinds.count, 0);
      threadCounts->ForEach([&](const ThreadCounts& ofThread) {
        std::ranges::transform(rows, ofThread.columns[i].rows, rows.begin(), std::plus());
      });
      AddOverGrid(ccx.Grid(), rows);
    }
    return {};
  }

  bool IsPlain() const {
    const auto isPacked = [](const TableFile::Place& place) { return place.block->compressed; };
    return ccx.Grid().Minimum(!source.file || std::ranges::none_of(source.file->Blocks(), isPacked));
  }
  std::int64_t AllRows() const { return ccx.Grid().Sum(source.file ? source.file->LocalRows() : 0); }

  Status TakeSample(const Sample& wanted, std::int64_t rows, ValueLists& sample) {
    RETURN_IF_FAILED(Count(wanted.From(source.file, rows)));
    sample.lists.resize(columns.size());
    threadCounts->ForEach([&](const ThreadCounts& ofThread) {
      for (std::size_t i = 0; i < columns.size(); ++i) {
        for (const FoundValues::Value& each : ofThread.columns[i].buffered)
          sample.lists[i].push_back(each.value);
      }
    });
    return sample.Exchange(ccx.Grid());
  }

  // Chooses the ranges, and those whose values will be needed.
  Status Prepare(bool& isWorthIt) {
    const std::int64_t rows = AllRows();
    const auto most = limits.size() + static_cast<std::size_t>(2 * kCoarse.mostRuns * kCoarse.runLength);
    isWorthIt = !columns.empty() && IsPlain() && most * columns.size() * kinds.count <= kMostCounted &&
                (rows <= kFewRows || cuts.Count() <= kMostCuts);
    if (!isWorthIt || rows <= kFewRows) return {};

    ValueLists sample;
    RETURN_IF_FAILED(TakeSample(kCoarse, rows, sample));
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i].Divide(ChooseDividers(sample.lists[i]));

    RETURN_IF_FAILED(Count(kFine.From(source.file, rows)));
    double buffered = 0;
    for (CountedColumn& column : columns) buffered += SelectLikelyNeighbours(column, rows);
    buffered *= static_cast<double>(rows) / static_cast<double>(kFine.RunsOf(rows) * kFine.runLength);
    const Status room = Agreed(ccx, [&] {
      return TablesOf(ccx).Limit().CheckTemporaryMemory(buffered * sizeof(FoundValues::Value));
    });
    isWorthIt = buffered <= static_cast<double>(kMostBuffered) && room.Ok();
    return {};
  }

  // Returns the boundaries of ranges that suit the sampled values.
  std::vector<double> ChooseDividers(std::vector<double> sample) const {
    std::ranges::sort(sample);
    // A value that occurs twice in the sample may be frequent. It gets its own range, so it needn't be
    // buffered.
    for (std::size_t i = 1, count = sample.size(); i < count; ++i) {
      if (sample[i] == sample[i - 1]) sample.push_back(std::nextafter(sample[i], kInfinity));
    }
    sample.insert(sample.end(), limits.begin(), limits.end());
    return sample;
  }

  static std::vector<double> DivideEvenly(std::vector<double>& sample, std::size_t ranges) {
    std::ranges::sort(sample);
    std::vector<double> dividers;
    for (std::size_t range = 1; range < ranges; ++range) {
      const std::size_t place = sample.size() * range / ranges;
      dividers.push_back(sample[place]);
      if (sample[place - 1] == sample[place]) dividers.push_back(std::nextafter(sample[place], kInfinity));
    }
    return dividers;
  }

  // Selects ranges by their counts in a sample. Returns how many sampled values are in the selected ones.
  double SelectLikelyNeighbours(CountedColumn& column, std::int64_t rows) const {
    constexpr double kSurely = 4.5;  // standard deviations
    const double count = std::max(std::accumulate(column.rows.begin(), column.rows.end(), 0.0), 1.0);
    const auto placeOf = [&](double below, int direction) {
      const double share = below / count;
      const double error = kSurely * std::sqrt(share * (1 - share) / count) + kSurely * kSurely / count;
      return std::clamp(share + direction * error, 0.0, 1.0) * static_cast<double>(rows);
    };
    double below = 0, buffered = 0;
    for (std::size_t range = 0; range < column.isBuffered.size(); ++range) {
      const double found = RowsIn(column, range);
      const auto begin = static_cast<std::int64_t>(placeOf(below, -1));
      below += found;
      const auto end = static_cast<std::int64_t>(std::ceil(placeOf(below, 1)));
      if (column.IsOneValue(range) || !IsWanted(rows, begin, end)) continue;
      column.isBuffered[range] = true;
      buffered += found;
    }
    return buffered;
  }

  double RowsIn(const CountedColumn& column, std::size_t range) const {
    const double* const first = &column.rows[range * kinds.count];
    return std::accumulate(first, first + kinds.count, 0.0);
  }
  bool IsWanted(std::int64_t rows, std::int64_t begin, std::int64_t end) const {
    bool isWanted = begin == 0 && end > 0;
    places.ForEach(rows, begin, end, [&](std::size_t, std::int64_t) { isWanted = true; });
    return isWanted;
  }

  // Finds the ranges whose values are needed.
  void FindNeighbours() {
    counts.clear();
    neighbours.clear();
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const std::vector<double>& rows = columns[i].rows;
      counts.push_back(static_cast<std::int64_t>(std::accumulate(rows.begin(), rows.end(), 0.0)));
      std::int64_t begin = 0, end = 0;
      for (std::size_t range = 0; range < columns[i].isBuffered.size(); ++range, begin = end) {
        end += static_cast<std::int64_t>(RowsIn(columns[i], range));
        if (IsWanted(counts[i], begin, end)) neighbours.push_back({i, range, begin, end});
      }
    }
  }

  // Collects the buffered values of the neighbouring ranges from all threads.
  Status CollectBuffered() {
    // Of the neighbouring ranges, from 1 on, by column and range.
    std::vector<std::vector<std::uint32_t>> numbers;
    for (const CountedColumn& column : columns) numbers.emplace_back(column.isBuffered.size());
    std::uint32_t number = 0;
    for (const Neighbours& each : neighbours) numbers[each.column][each.range] = ++number;
    const ValueLists none{std::vector<std::vector<double>>(neighbours.size() * kinds.count)};
    std::vector<const ThreadCounts*> all;
    threadCounts->ForEach([&](const ThreadCounts& ofThread) { all.push_back(&ofThread); });
    std::vector<ValueLists> found(all.size(), none);
    RETURN_IF_FAILED(ForEach(all.size(), [&](std::size_t i) {
      ValueLists mine = none;
      for (std::size_t column = 0; column < columns.size(); ++column) {
        const std::uint32_t* const ofRange = numbers[column].data();
        for (const auto& [value, range, kind] : all[i]->columns[column].buffered) {
          if (ofRange[range] > 0) mine.lists[(ofRange[range] - 1) * kinds.count + kind].push_back(value);
        }
      }
      found[i] = std::move(mine);
    }));
    collected = none;
    for (const ValueLists& each : found) collected.Append(each);
    return {};
  }
  std::span<const std::vector<double>> BufferedOf(std::size_t neighbour) const {
    return std::span(collected.lists).subspan(neighbour * kinds.count, kinds.count);
  }
  bool AreAllBuffered() const {
    for (std::size_t i = 0; i < neighbours.size(); ++i) {
      const auto [column, range, begin, end] = neighbours[i];
      std::int64_t found = 0;
      for (const std::vector<double>& values : BufferedOf(i)) found += std::ssize(values);
      if (found != end - begin && !columns[column].IsOneValue(range)) return false;
    }
    return true;
  }

  // Computes the percentiles, then the counts between them.
  Status Report(std::vector<ColumnCounts>& found) {
    mins.assign(columns.size(), std::numeric_limits<double>::max());
    ends.assign(columns.size() * places.Slots(), kMissing);
    RETURN_IF_FAILED(ForEach(neighbours.size(), [&](std::size_t i) { FindCutsAmong(i); }));
    for (std::size_t i = 0; i < columns.size(); ++i) {
      found.push_back({.min = mins[i], .percentiles = {}, .ranges = {}, .rows = {}});
      for (std::size_t slot = i * places.Slots(); slot < (i + 1) * places.Slots(); slot += 2) {
        found[i].percentiles.push_back(places.Between(&ends[slot]));
      }
      TakeCounts(columns[i], found[i]);
    }
    return ForEach(neighbours.size(), [&](std::size_t i) { CountAgain(i, found[neighbours[i].column]); });
  }
  // Finds the percentiles whose neighbouring values lie in a range.
  void FindCutsAmong(std::size_t neighbour) {
    const auto [column, range, begin, end] = neighbours[neighbour];
    double* const slots = &ends[column * places.Slots()];
    if (columns[column].IsOneValue(range)) {
      const double value = columns[column].ranges.First(range) + 0.0;  // + 0.0 turns -0 into 0
      places.ForEach(counts[column], begin, end,
                     [&](std::size_t slot, std::int64_t) { slots[slot] = value; });
      if (begin == 0) mins[column] = value;
      return;
    }
    std::vector<double> values;
    for (const std::vector<double>& each : BufferedOf(neighbour)) {
      values.insert(values.end(), each.begin(), each.end());
    }
    places.Fill(counts[column], begin, values, slots);
    if (begin == 0) mins[column] = std::ranges::min(values);
  }

  // Copies the counts to ranges that are also divided at the percentiles. The values of ranges that this
  // changes have been buffered.
  void TakeCounts(const CountedColumn& column, ColumnCounts& counted) const {
    std::vector<double> numbers;
    for (const double percentile : counted.percentiles) {
      numbers.insert(numbers.end(), {percentile, std::nextafter(percentile, kInfinity)});
    }
    for (std::size_t range = 1; range < column.isBuffered.size(); ++range) {
      numbers.push_back(column.ranges.First(range));
    }
    counted.ranges = IntervalLookup(std::move(numbers));
    counted.rows.resize(counted.ranges.Ranges() * kinds.count);
    for (std::size_t range = 0; range < column.isBuffered.size(); ++range) {
      if (IsDivided(column, range, counted)) continue;
      const std::size_t same = counted.ranges.Find(column.ranges.First(range));
      std::copy_n(&column.rows[range * kinds.count], kinds.count, &counted.rows[same * kinds.count]);
    }
  }
  static bool IsDivided(const CountedColumn& column, std::size_t range, const ColumnCounts& counted) {
    return counted.ranges.Find(column.ranges.First(range)) != counted.ranges.Find(column.ranges.Last(range));
  }
  // Counts the buffered values of a range that a percentile divides.
  void CountAgain(std::size_t neighbour, ColumnCounts& counted) const {
    const Neighbours& here = neighbours[neighbour];
    if (!IsDivided(columns[here.column], here.range, counted)) return;
    for (std::size_t kind = 0; kind < kinds.count; ++kind) {
      const std::vector<double>& values = BufferedOf(neighbour)[kind];
      std::vector<std::uint32_t> ranges(values.size());
      counted.ranges.Find(values, ranges.data());
      for (const std::uint32_t range : ranges) ++counted.rows[range * kinds.count + kind];
    }
  }

  template <typename Job>
  Status ForEach(std::size_t count, Job job) {
    constexpr std::int64_t kWorthAThread = 4096;  // rows
    return RunJobs(ccx.Threads(), count, static_cast<std::size_t>(counts.front() / kWorthAThread),
                   [&](std::size_t i) {
                     job(i);
                     return Status();
                   });
  }

  RequestContext& ccx;
  const VisibleTable& visible;
  const RequestedQuantiles& cuts;
  const std::span<const double> limits;
  const RowKinds& kinds;
  const PercentileRanks places{cuts};
  RowSource source;
  std::vector<CountedColumn> columns;
  const std::size_t spaceOfThread = kMostBuffered / ccx.Threads().Size();
  PerThread<FindKinds> finders{ccx.Threads()};
  std::optional<PerThread<ThreadCounts>> threadCounts;  // of the last pass

  std::vector<std::int64_t> counts;  // of all values, by column
  std::vector<Neighbours> neighbours;
  ValueLists collected;      // for each neighbouring range a list per kind
  std::vector<double> mins;  // by column
  std::vector<double> ends;  // the two adjacent values of each percentile, column by column
};

}  // namespace

Status CountValues(RequestContext& ccx, const VisibleTable& visible, std::span<const ValueLocation> columns,
                   const RequestedQuantiles& cuts, std::span<const double> limits, const RowKinds& kinds,
                   std::vector<ColumnCounts>& found) {
  return ValueCounter(ccx, visible, columns, cuts, limits, kinds).Run(found);
}

Status CountInEvenRanges(RequestContext& ccx, const VisibleTable& visible,
                         std::span<const ValueLocation> columns, std::size_t ranges, const RowKinds& kinds,
                         std::vector<ColumnCounts>& found) {
  const RequestedQuantiles none;
  return ValueCounter(ccx, visible, columns, none, {}, kinds).RunEvenly(ranges, found);
}

}  // namespace zolt
