// Parallel hash aggregation of the rows of a process.
//
// Each thread finds the groups of one row chunk after the other. When their states reach a memory limit, all
// threads merge them into the partitions of the result, chunk by chunk in table order. So the result is the
// same for any number of threads, and no thread needs a copy of all groups.
#pragma once

#include <atomic>
#include <deque>
#include <optional>

#include "groups/buffered_rows.h"
#include "groups/code_counts.h"
#include "groups/grouped_states.h"
#include "groups/shared_table_aggregation.h"
#include "groups/thread_groups.h"
#include "scan/scan.h"

namespace zolt {

// Splits the rows into chunks large enough for parallel aggregation, independently of the number of threads.
std::vector<RowChunk> SplitForAggregation(const RowSource& source);

// Moves the beginning of a row range to a pseudorandom position. Values often repeat periodically, so that
// samples at regular distances would be biased.
BlockRowRange SampleRange(const BlockRowRange& run, std::size_t sampleNumber);

// Whether the states support buffered rows.
template <typename States>
concept CanBufferRows = requires(States states) {
  states.BufferedLength();
};

// The same for a single object, since some types support it only with certain options.
template <typename States>
bool MayBufferRows(const States& states) {
  if constexpr (requires { states.MayBufferRows(); }) return states.MayBufferRows();
  return CanBufferRows<States>;
}

// Whether the states only count rows, so that many rows of a group can be added at once.
template <typename States>
concept CanCountRows = requires(States states) {
  states.AddRows(0u, 1.0);
};
template <typename States>
bool CountsRows(const States& states) {
  if constexpr (requires { states.CountsRows(); }) return states.CountsRows();
  return CanCountRows<States>;
}

// Whether the states always need all rows, for any number of groups.
template <typename States>
concept NeedsAllRows = CanBufferRows<States> && States::kNeedsAllRows;

// The number of rows of a group that take as long to send to its owner as a state takes to be sent and
// merged.
template <typename States>
constexpr std::size_t MinRowsForMerging() {
  if constexpr (requires { States::kWorthMerging; }) return States::kWorthMerging;
  return 4;
}

// Estimates the number of distinct values from the number in a random sample: the fewer repetitions, the more
// there are.
inline std::size_t EstimateDistinctCount(std::size_t different, std::size_t rows) {
  return rows * rows / (2 * (rows - std::min(different, rows)) + 1);
}

template <typename States>
class HashAggregation {
 public:
  // `columns` and `itsChosen` are owned by the caller. If `mayRepartitionRows` is true, the pass may leave
  // the aggregation to RowRepartitioning.
  HashAggregation(ThreadPool& threadPool, const RowSource& rows, std::span<const KeyColumn> columns,
                  const SelectedGroups* itsChosen = nullptr, bool mayRepartitionRows = false)
      : pool(threadPool),
        source(rows),
        keyColumns(columns),
        chosen(itsChosen),
        mayRepartition(mayRepartitionRows && !itsChosen),
        chunks(SplitForAggregation(rows)),
        readers(pool),
        threads(pool) {}

  // Calls `mayContinue` with parts of the result from time to time; the pass ends early if it returns false.
  template <typename MayContinue>
  Status Run(Groups<States>& result, const States& fresh, MayContinue mayContinue) {
    return Run(result, fresh, mayContinue, [](std::size_t) {});
  }
  // Calls finish(i) as soon as partition i is complete; several threads do this at once.
  template <typename MayContinue, typename Finish>
  Status Run(Groups<States>& result, const States& fresh, MayContinue mayContinue, Finish finish) {
    mayBuffer = MayBufferRows(fresh);
    const bool takesSample = !chosen && (mayBuffer || fresh.BytesPerGroup() >= kLargeGroup);
    if (takesSample) RETURN_IF_FAILED(pool.Run(1, [&](PoolThread&) { return ChooseMethod(fresh); }));
    if (mustRepartition) return {};
    if constexpr (kMayShareTable) {
      bool isDone = false;
      if (sharedTable) RETURN_IF_FAILED(std::exchange(sharedTable, nullptr)->Run(result, fresh, isDone));
      if (isDone) {
        for (const GroupedStates<States>& partition : result.partitions) (void)mayContinue(partition.keys);
        return RunJobs(pool, result.partitions.size(), pool.Size(),
                       [&](std::size_t i) { return finish(i), Status(); });
      }
    }
    for (next = 0; next < chunks.size();) {
      found.clear();
      found.resize(chunks.size() - next);
      const std::size_t first = next;
      waiting = 0;
      RETURN_IF_FAILED(pool.Run(std::min(chunks.size() - first, pool.Size()), [&](PoolThread& thread) {
        return FindGroups(thread, first, result.partitions.size(), fresh);
      }));
      next = std::min<std::size_t>(next, chunks.size());
      const auto merge = [&](std::size_t i) {
        MergeInto(result.partitions[i], i);
        if (next == chunks.size()) finish(i);
        return Status();
      };
      RETURN_IF_FAILED(RunJobs(pool, result.partitions.size(), waiting / kMinPerThread, merge));
      bool isFine = true;
      for (const GroupedStates<States>& partition : result.partitions) isFine &= mayContinue(partition.keys);
      if (!isFine) return {};
    }
    return {};
  }

  // Whether groups have so few rows that aggregating them here and merging the states takes longer than
  // sending the rows to their owners (see RowRepartitioning). The result is empty in this case.
  bool MustRepartition() const { return mustRepartition; }

 private:
  static constexpr bool kMayShareTable = CanBufferRows<States> && !NeedsAllRows<States>;
  static constexpr std::size_t kMostWaiting = std::size_t{512} << 20;  // in bytes
  static constexpr std::size_t kMuch = std::size_t{1} << 20;
  static constexpr std::size_t kMinPerThread = std::size_t{64} << 10;
  static constexpr std::size_t kLargeGroup = std::size_t{64} << 10;
  static constexpr std::size_t kWorthRow = 32;  // bytes of states whose merging takes as long as adding a row
  static constexpr std::size_t kMaxGroupsInChunk = 2048;  // groups; further rows are buffered
  // Exception: the groups of a chunk fit the L2 cache and have enough rows each.
  static constexpr std::size_t kNearCache = std::size_t{1} << 20, kRowsOfGroup = 16;
  static constexpr std::size_t kFewPairs = 4;  // pairs of rows with equal keys in a sample

  // The groups that a thread has found in a row chunk, and the rows that it has buffered.
  struct FinishedChunk {
    ThreadGroups* thread;
    ChunkGroups groups;
    States states;
    std::vector<BufferedRows> buffered;  // by partition; empty if there are few groups
  };
  // Layout of a buffered row.
  struct BufferedRowLayout {
    BufferedRowLayout(const ThreadGroups& thread, const States& states)
        : keyLength(thread.BufferedLength()), stride((keyLength + states.BufferedLength() + 7) / 8 * 8) {}
    std::size_t keyLength, stride;
  };
  // The accumulator of a row chunk: finds the groups of its rows, or buffers the rows.
  struct ChunkInProgress {
    ThreadGroups& thread;
    std::size_t partitions;
    std::size_t rowCount;
    bool buffersAll;
    std::size_t mostGroups;  // further rows are buffered
    States states;
    std::vector<BufferedRows> buffered{};
    CodeCounts counts{};

    void Add(const SelectedRows& rows) {
      if (!buffersAll && CountsRows(states) && counts.Add(rows, thread)) return;
      if constexpr (CanBufferRows<States>) {
        if (buffersAll || thread.CountInChunk() >= mostGroups) return BufferRows(rows);
      }
      if constexpr (!NeedsAllRows<States>) {
        std::uint32_t groups[SelectedRows::kMost];
        if (!counts.Find(rows, thread, groups)) thread.Find(rows, groups);
        states.Grow(thread.CountInChunk());
        states.Add(rows, groups);
      }
    }
    void Finish() {
      if constexpr (CanCountRows<States>) {
        const std::span<const std::uint32_t> counted = counts.Finish();
        states.Grow(thread.CountInChunk());
        for (std::uint32_t group = 0; group < counted.size(); ++group) states.AddRows(group, counted[group]);
      }
    }
    void BufferRows(const SelectedRows& rows) {
      const BufferedRowLayout form(thread, states);
      // Most rows will follow.
      if (buffered.empty()) buffered = BufferedRows::CreateMany(partitions, rowCount, form.stride);
      char* places[SelectedRows::kMost];
      thread.BufferRows(rows, buffered, form.stride, places);
      states.BufferRows(rows, places);
    }
  };

  // Chooses the fastest method by a sample of rows from the whole table. If states are large, checks that
  // there is enough memory for the groups, as this would be too late when many threads allocate them. Where a
  // chunk has many groups, hardly any other chunk has few.
  Status ChooseMethod(const States& fresh) {
    constexpr std::size_t kSamples = 16;
    const std::size_t bytesPerGroup = fresh.BytesPerGroup();
    GroupKeys keys(keyColumns);
    const bool isLarge = bytesPerGroup >= kLargeGroup;
    if (!isLarge && (!mayBuffer || chunks.size() < kSamples)) return {};
    const auto mayShareTable = [&] {
      return SharedKeyTable::Supports(keys) && !(mayRepartition && StoresValues(fresh));
    };
    if (!isLarge && mayShareTable() &&
        UseSharedTable(keys, CachedKeyNumbers::CachedEstimate(source, keys), fresh))
      return {};
    RowReader reader(source);
    std::size_t samples = std::min(kSamples, chunks.size());
    std::size_t seen = 0;  // in rows
    for (std::size_t i = 0; i < samples; ++i) {
      const RowChunk& chunk = chunks[i * chunks.size() / samples];
      if (chunk.empty() || chunk.front().place->block->compressed) {
        samples = i;
        break;
      }
      RETURN_IF_FAILED(reader.Open(SampleRange(chunk.front(), i)));
      const SelectedRows* const rows = reader.Next();
      std::uint32_t groups[SelectedRows::kMost];
      if (!rows) continue;
      keys.Find(*rows, groups);
      seen += rows->Size();
    }
    if (isLarge) CheckInterruption(keys.Size() * bytesPerGroup);
    const std::size_t rows = chunks.empty() ? 0 : RowsIn(chunks[0]) * chunks.size();
    if (!mayBuffer || samples < kSamples || keys.Size() < kMaxGroupsInChunk) {
      const std::size_t bytes = keys.Size() * bytesPerGroup;
      const std::size_t worthwhile = bytes < kMuch ? chunks.size() : kWorthRow * rows / bytes;
      if (worthwhile < chunks.size()) chunks = DivideRowsEvenly(source, std::max(worthwhile, std::size_t{1}));
      return {};
    }
    const std::size_t likely = EstimateDistinctCount(keys.Size(), seen);
    const std::size_t most = std::min(rows / (likely * kRowsOfGroup), chunks.size());
    const bool fitNearCache =
        most >= kSamples && likely * bytesPerGroup <= kNearCache && !StoresValues(fresh);
    // The codes of column blocks find few groups equally fast, unless their numbers can be cached for the
    // next request.
    if (mayShareTable() && !(fitNearCache && source.where)) (void)UseSharedTable(keys, likely, fresh);
    if (fitNearCache) {
      maxGroupsInChunk = 2 * likely;            // samples may underestimate
      chunks = DivideRowsEvenly(source, most);  // larger chunks, since the groups of each must be merged
      return {};
    }
    const bool canWait = keys.CanBuffer();
    const bool areSingle = seen - keys.Size() < kFewPairs || rows < MinRowsForMerging<States>() * likely;
    mustRepartition = mayRepartition && canWait && (areSingle || StoresValues(fresh));
    buffersAll = canWait || NeedsAllRows<States>;
    return {};
  }

  // Returns false if a table shared by all threads isn't worthwhile.
  bool UseSharedTable(const GroupKeys& sample, std::size_t likely, const States& fresh) {
    if constexpr (kMayShareTable) {
      std::vector<RowChunk> few = ChunksForSharedTable(source, likely, fresh.BytesPerGroup());
      if (!few.empty()) {
        sharedTable =
            std::make_unique<SharedTableAggregation<States>>(pool, source, std::move(few), sample, likely);
      }
    }
    return sharedTable != nullptr;
  }

  Status FindGroups(PoolThread& thread, std::size_t first, std::size_t partitions, const States& fresh) {
    RowReader& reader = readers.Of(thread, source);
    ThreadGroups& groups = threads.Of(thread, keyColumns, partitions, chosen);
    for (std::size_t i; waiting < kMostWaiting && (i = next++) < chunks.size();) {
      ChunkInProgress chunk{
          groups,       partitions, RowsIn(chunks[i]), buffersAll, mayBuffer ? maxGroupsInChunk : kNoGroup,
          fresh.Fresh()};
      RETURN_IF_FAILED(AddRows(thread, reader, chunks[i], chunk));
      chunk.Finish();
      std::size_t bytes = groups.CountInChunk() * chunk.states.BytesPerGroup();
      for (const BufferedRows& rows : chunk.buffered) bytes += rows.Bytes();
      waiting += bytes;
      if (bytes >= kMuch) CheckInterruption(bytes);  // the next chunk probably needs as much
      found[i - first].emplace(
          FinishedChunk{&groups, groups.EndChunk(), std::move(chunk.states), std::move(chunk.buffered)});
    }
    return {};
  }

  // Finds all groups before merging, so that the states are allocated with their final size.
  void MergeInto(GroupedStates<States>& target, std::size_t partition) {
    std::vector<std::uint32_t> groups;
    for (const std::optional<FinishedChunk>& chunk : found) {
      if (!chunk) break;
      for (const std::uint32_t number : chunk->groups.Of(partition)) {
        groups.push_back(chunk->thread->FindIn(target.keys, chunk->groups.groups[number]));
      }
      if (!chunk->buffered.empty()) FindBuffered(*chunk, partition, target, groups);
    }
    target.states.Grow(target.keys.Size());
    const std::uint32_t* ofRows = groups.data();
    for (std::optional<FinishedChunk>& chunk : found) {
      if (!chunk) break;
      if constexpr (!NeedsAllRows<States>) {
        for (const std::uint32_t number : chunk->groups.Of(partition)) {
          target.states.Merge(*ofRows++, chunk->states, number);
        }
      }
      if constexpr (CanBufferRows<States>) {
        if (chunk->buffered.empty()) continue;
        const BufferedRowLayout form(*chunk->thread, target.states);
        std::exchange(chunk->buffered[partition], {}).ForEach([&](const char* rows, std::size_t bytes) {
          const std::size_t count = bytes / form.stride;
          target.states.AddBuffered(rows + form.keyLength, form.stride, {ofRows, count});
          ofRows += count;
        });
      }
    }
  }

  static void FindBuffered(const FinishedChunk& chunk, std::size_t partition, GroupedStates<States>& target,
                           std::vector<std::uint32_t>& groups) {
    if constexpr (CanBufferRows<States>) {
      const BufferedRowLayout form(*chunk.thread, target.states);
      chunk.buffered[partition].ForEach([&](const char* rows, std::size_t bytes) {
        for (std::size_t left = bytes / form.stride, many; left > 0; left -= many) {
          many = std::min(left, SelectedRows::kMost);
          groups.resize(groups.size() + many);
          chunk.thread->FindBuffered(rows, form.stride, many, target.keys, &groups[groups.size() - many]);
          rows += many * form.stride;
        }
      });
    }
  }

  ThreadPool& pool;
  const RowSource& source;
  const std::span<const KeyColumn> keyColumns;
  const SelectedGroups* const chosen;
  const bool mayRepartition;
  bool mustRepartition = false;
  std::vector<RowChunk> chunks;
  PerThread<RowReader> readers;
  PerThread<ThreadGroups> threads;
  bool buffersAll = NeedsAllRows<States>;  // buffers all rows from the first one on
  bool mayBuffer = CanBufferRows<States>;
  std::size_t maxGroupsInChunk = kMaxGroupsInChunk;
  std::unique_ptr<SharedTableAggregation<States>> sharedTable;  // tried first, if not null
  std::vector<std::optional<FinishedChunk>> found;
  std::atomic<std::size_t> next = 0;     // next chunk
  std::atomic<std::size_t> waiting = 0;  // in bytes
};

}  // namespace zolt
