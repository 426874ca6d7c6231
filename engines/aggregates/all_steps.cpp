#include "engines/aggregates/all_steps.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>

#include "engines/aggregates/step_finder.h"

namespace zolt {
namespace {

constexpr std::uint32_t kNoStep = kNoGroup;

// The time series that a thread has encountered.
struct ThreadSeries {
  ThreadSeries(std::span<const KeyColumn> columns, const Axis& axis) : keys(columns), stepOf(axis) {}

  // Makes space for newly found series.
  void Grow() {
    partitionOf.resize(keys.Size(), kNoPartition);
    numbers.resize(keys.Size(), kNoGroup);
  }

  GroupKeys keys;
  StepFinder stepOf;
  std::vector<std::uint16_t> partitionOf{};  // kNoPartition until a row has a step
  std::vector<std::uint32_t> numbers{};      // of the series in their partitions
  std::vector<char> dropped{};               // buffer for rows without a step, which are dropped
};

// Aggregates all steps of all time series of this process. Threads aggregate the steps of one row chunk after
// another. If there are too many steps for that, rows are buffered with their steps until all threads add
// them to the partitions of the result. Both happen in row order, so the result doesn't depend on the number
// of threads.
class StepPass {
 public:
  StepPass(ThreadPool& threadPool, const RowSource& rows, std::span<const KeyColumn> keys,
           const Aggregates& itsFresh)
      : pool(threadPool),
        source(rows),
        time(keys.back()),
        seriesKeys(keys.first(keys.size() - 1)),
        fresh(itsFresh),
        steps(static_cast<std::size_t>(time.axis->Last()) + 1),
        chunks(SplitForAggregation(rows)),
        readers(pool),
        threads(pool) {}

  // Sets `isDone` to false, without a result, if most steps would have no rows or if rows lie outside the
  // axis.
  Status Run(Groups<Aggregates>& result, bool& isDone) {
    RETURN_IF_FAILED(pool.Run(1, [&](PoolThread&) { return ChooseMethod(); }));
    while (!isTooMuch && seriesOfPartitions.size() < result.partitions.size())
      seriesOfPartitions.emplace_back(seriesKeys);
    while (next < chunks.size() && !isTooMuch) {
      RETURN_IF_FAILED(ReadChunks());
      RETURN_IF_FAILED(RunJobs(pool, seriesOfPartitions.size(), waiting / kWorthAThread, [&](std::size_t i) {
        for (std::optional<Chunk>& chunk : found) {
          if (chunk && !isTooMuch) MergeInto(result.partitions[i].states, i, *chunk);
        }
        return Status();
      }));
    }
    isDone = !isTooMuch;
    return isDone ? NameGroups(result) : Status();
  }

 private:
  static constexpr std::size_t kMostWaiting = std::size_t{64} << 20;  // bytes
  static constexpr std::size_t kWorthAThread = std::size_t{64} << 10;

  // The aggregate states or the buffered rows of a row chunk.
  struct Chunk {
    ThreadSeries* thread;
    Aggregates states;                     // of all steps of a series, then of the next one
    std::vector<BufferedRows> buffered{};  // by partition, if rows are buffered
    std::size_t seriesCount = 0;           // series that have states
  };
  // Precedes the values of a buffered row.
  struct BufferedStep {
    std::uint32_t series, step;
  };

  // Adds batches of rows to a Chunk.
  struct ChunkAccumulator {
    StepPass& pass;
    Chunk& chunk;

    void Add(const SelectedRows& rows) {
      ThreadSeries& thread = *chunk.thread;
      std::uint32_t seriesOfRows[SelectedRows::kMost];
      double times[SelectedRows::kMost];
      std::uint32_t stepsOfRows[SelectedRows::kMost];
      thread.keys.Find(rows, seriesOfRows);
      const std::size_t count = thread.keys.Size();
      if (pass.IsTooMuch(count)) return;
      if (thread.partitionOf.size() < count) thread.Grow();
      rows.Gather(pass.time.place, times);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const double step = seriesOfRows[i] == kNoGroup ? kMissing : thread.stepOf(times[i]);
        if (step < 0 || step >= static_cast<double>(pass.steps)) return void(pass.isTooMuch = true);
        stepsOfRows[i] = IsMissing(step) ? kNoStep : static_cast<std::uint32_t>(step);
        if (stepsOfRows[i] == kNoStep) continue;
        std::uint16_t& partition = thread.partitionOf[seriesOfRows[i]];
        if (partition == kNoPartition) {
          partition = static_cast<std::uint16_t>(
              thread.keys.PartitionOf(seriesOfRows[i], pass.seriesOfPartitions.size()));
        }
      }
      pass.buffersRows ? Buffer(rows, seriesOfRows, stepsOfRows)
                       : AddUp(rows, seriesOfRows, stepsOfRows, count);
    }

   private:
    void AddUp(const SelectedRows& rows, std::uint32_t* seriesOfRows, const std::uint32_t* stepsOfRows,
               std::size_t count) {
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        seriesOfRows[i] =
            stepsOfRows[i] == kNoStep ? kNoGroup : pass.PlaceOf(seriesOfRows[i], stepsOfRows[i]);
      }
      chunk.seriesCount = count;
      chunk.states.Grow(count * pass.steps);
      chunk.states.Add(rows, seriesOfRows);
    }

    void Buffer(const SelectedRows& rows, const std::uint32_t* seriesOfRows,
                const std::uint32_t* stepsOfRows) {
      const std::size_t stride = pass.Stride();
      std::vector<char>& dropped = chunk.thread->dropped;
      dropped.resize(stride);
      const std::uint16_t* const partitionOf = chunk.thread->partitionOf.data();
      char* places[SelectedRows::kMost];
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const BufferedStep step{seriesOfRows[i], stepsOfRows[i]};
        places[i] =
            step.step == kNoStep ? dropped.data() : chunk.buffered[partitionOf[step.series]].Add(stride);
        std::memcpy(places[i], &step, sizeof step);
        places[i] += sizeof step;
      }
      pass.fresh.BufferRows(rows, places);
    }
  };

  std::uint32_t PlaceOf(std::uint32_t series, std::uint32_t step) const {
    return static_cast<std::uint32_t>(series * steps + step);
  }
  std::size_t Stride() const { return sizeof(BufferedStep) + (fresh.BufferedLength() + 7) / 8 * 8; }

  // Whether `count` series have too many steps, which ends the pass. Any thread can tell, since none finds
  // more series than there are.
  bool IsTooMuch(std::size_t count) {
    if (count * steps > mostSteps) isTooMuch = true;
    return isTooMuch;
  }

  // Estimates the number of series from sample rows of the whole table.
  Status ChooseMethod() {
    constexpr std::size_t kSamples = 16, kMany = 2048;  // series in these
    // Minimum number of rows per step for direct aggregation: each list of values takes memory of its own.
    const std::size_t worthAdding = fresh.StoresValues() ? 256 : 8;
    constexpr std::size_t kFew = 1024, kMost = std::size_t{1} << 31;
    std::size_t rowCount = 0;
    for (const RowChunk& chunk : chunks) rowCount += RowsIn(chunk);
    rowsOfChunk = rowCount / chunks.size();
    mostSteps = std::clamp(2 * rowCount, kFew, kMost);
    if (IsTooMuch(1)) return {};
    RowReader reader(source);
    GroupKeys keys(seriesKeys);
    for (std::size_t i = 0; i < kSamples; ++i) {
      const RowChunk& chunk = chunks[i * chunks.size() / kSamples];
      buffersRows = !seriesKeys.empty() && !chunk.empty() && chunk.front().place->block->compressed;
      if (chunk.empty() || buffersRows) break;
      RETURN_IF_FAILED(reader.Open(chunk.front()));
      std::uint32_t numbers[SelectedRows::kMost];
      if (const SelectedRows* const rows = reader.Next()) keys.Find(*rows, numbers);
    }
    const std::size_t count = std::max<std::size_t>(keys.Size(), 1);
    buffersRows |= count >= kMany || count * steps * worthAdding > rowsOfChunk;
    if (!buffersRows) mostSteps = rowsOfChunk;
    return {};
  }

  // Reads the next chunks until their buffers reach kMostWaiting.
  Status ReadChunks() {
    const std::size_t first = next, end = chunks.size();
    found.clear();
    found.resize(end - first);
    waiting = 0;
    RETURN_IF_FAILED(pool.Run(std::min(end - first, pool.Size()),
                              [&](PoolThread& thread) { return ReadChunks(thread, first, end); }));
    next = std::min<std::size_t>(next, end);
    return {};
  }

  Status ReadChunks(PoolThread& thread, std::size_t first, std::size_t end) {
    RowReader& reader = readers.Of(thread, source);
    ThreadSeries& mine = threads.Of(thread, seriesKeys, *time.axis);
    for (std::size_t i; !isTooMuch && waiting < kMostWaiting && (i = next++) < end;) {
      Chunk chunk{&mine, fresh.Fresh()};
      if (buffersRows)
        chunk.buffered = BufferedRows::CreateMany(seriesOfPartitions.size(), rowsOfChunk, Stride());
      ChunkAccumulator accumulator{*this, chunk};
      RETURN_IF_FAILED(AddRows(thread, reader, chunks[i], accumulator));
      std::size_t bytes = chunk.seriesCount * steps * fresh.BytesPerGroup();
      for (const BufferedRows& rows : chunk.buffered) bytes += rows.Bytes();
      waiting += bytes;
      found[i - first].emplace(std::move(chunk));
    }
    return {};
  }

  // Returns the number of a series in its partition. Different threads may do so for different partitions.
  std::uint32_t SeriesNumberIn(GroupKeys& partition, ThreadSeries& thread, std::uint32_t series) {
    std::uint32_t& number = thread.numbers[series];
    if (number != kNoGroup) return number;
    const std::size_t before = partition.Size();
    number = partition.Take(thread.keys, series);
    if (partition.Size() > before) (void)IsTooMuch(++seriesCount);
    return number;
  }

  void MergeInto(Aggregates& states, std::size_t partition, Chunk& chunk) {
    GroupKeys& keys = seriesOfPartitions[partition];
    ThreadSeries& thread = *chunk.thread;
    if (buffersRows) {
      return std::exchange(chunk.buffered[partition], {}).ForEach([&](const char* rows, std::size_t bytes) {
        AddBuffered(states, keys, thread, rows, bytes);
      });
    }
    Effort effort;
    for (std::uint32_t series = 0; series < chunk.seriesCount; ++series) {
      if (thread.partitionOf[series] != partition) continue;
      const std::uint32_t mine = PlaceOf(SeriesNumberIn(keys, thread, series), 0),
                          theirs = PlaceOf(series, 0);
      if (isTooMuch) return;
      states.Grow(keys.Size() * steps);
      for (std::uint32_t i = 0; i < steps; ++i) {
        effort.Spend(5);
        states.Merge(mine + i, chunk.states, theirs + i);
      }
    }
  }

  void AddBuffered(Aggregates& states, GroupKeys& keys, ThreadSeries& thread, const char* row,
                   std::size_t bytes) {
    const std::size_t stride = Stride();
    std::uint32_t places[SelectedRows::kMost];
    for (std::size_t left = bytes / stride, many; left > 0; left -= many) {
      many = std::min(left, SelectedRows::kMost);
      BufferedStep step{};
      for (std::size_t i = 0; i < many; ++i) {
        std::memcpy(&step, row + i * stride, sizeof step);
        places[i] = PlaceOf(SeriesNumberIn(keys, thread, step.series), step.step);
      }
      if (isTooMuch) return;
      states.Grow(keys.Size() * steps);
      states.AddBuffered(row + sizeof step, stride, {places, many});
      row += many * stride;
    }
  }

  // Groups of a partition are numbered like the steps of its series.
  Status NameGroups(Groups<Aggregates>& result) {
    constexpr std::size_t kWorthNaming = 1024;  // steps
    return RunJobs(pool, seriesOfPartitions.size(), seriesCount * steps / kWorthNaming,
                   [&](std::size_t partition) {
                     const GroupKeys& keys = seriesOfPartitions[partition];
                     auto& [groups, states] = result.partitions[partition];
                     Effort effort;
                     for (std::uint32_t series = 0; series < keys.Size(); ++series) {
                       std::vector<std::byte> key;
                       keys.Save(series, key);
                       // The first step as a level and as its value.
                       for (int i = 0; i < 2; ++i) Append(key, 0.0);
                       std::span<const std::byte> rest = key;
                       const std::uint32_t first = groups.Load(rest);
                       for (std::uint32_t step = 1; step < steps; ++step) {
                         effort.Spend(20);
                         (void)groups.AtStep(first, step);
                       }
                     }
                     states.Grow(groups.Size());
                     return Status();
                   });
  }

  ThreadPool& pool;
  const RowSource& source;
  const KeyColumn& time;
  const std::span<const KeyColumn> seriesKeys;
  const Aggregates& fresh;
  const std::size_t steps;
  const std::vector<RowChunk> chunks;
  PerThread<RowReader> readers;
  PerThread<ThreadSeries> threads;
  std::size_t rowsOfChunk = 0, mostSteps = 0;
  bool buffersRows = false;
  std::vector<GroupKeys> seriesOfPartitions;  // the keys of the series, by partition
  std::vector<std::optional<Chunk>> found;
  std::atomic<std::size_t> next = 0;         // chunk
  std::atomic<std::size_t> waiting = 0;      // bytes
  std::atomic<std::size_t> seriesCount = 0;  // in all partitions
  std::atomic<bool> isTooMuch = false;
};

// Computes the statistics of this process.
Status FindSteps(RequestContext& ccx, const GroupBy& groupBy, const Aggregates& fresh,
                 Groups<Aggregates>& found, bool& haveAll) {
  const std::size_t partitions = PartitionCount(ccx.Grid());
  RowSource rows;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, ccx.visible, rows));
  found = Groups<Aggregates>(groupBy.keys, fresh, partitions);
  RETURN_IF_FAILED(StepPass(ccx.Threads(), rows, groupBy.keys, fresh).Run(found, haveAll));
  if (haveAll) return {};
  found = Groups<Aggregates>(groupBy.keys, fresh, partitions);
  std::vector<bool> tooManyLevels(groupBy.keys.size());
  return FindGroups(ccx, ccx.visible, groupBy, fresh, found, tooManyLevels);
}

}  // namespace

bool CanBufferSteps(const GroupBy& groupBy, const Aggregates& fresh) {
  return fresh.MayBufferRows() && !groupBy.chosen && groupBy.mergeLimit == 0;
}

Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    StepLimit most, Groups<Aggregates>& found) {
  if (!CanBufferSteps(groupBy, fresh))
    return ScanTimeSeries(ccx, ccx.visible, groupBy, fresh, Gaps::Fill, place, found, most);
  bool haveAll = false;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindSteps(ccx, groupBy, fresh, found, haveAll); }));
  if (ccx.Grid().Size() == 1 && haveAll) {
    return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  }
  RETURN_IF_FAILED(MergeOverGrid(ccx, found, place));
  return FillGaps(ccx, groupBy, found, most);
}

}  // namespace zolt
