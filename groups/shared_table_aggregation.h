// Hash aggregation for many groups with many rows each.
//
// The rows are divided into few large chunks. Each has an array of states, indexed by the shared numbers of
// the keys, so no rows are buffered and no keys merged. The states are merged in the order of the chunks.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "groups/by_value.h"
#include "groups/cached_key_numbers.h"
#include "scan/scan.h"

namespace zolt {

// The keys that have occurred, by partition, in an order that depends only on the keys.
class NumberedKeys {
 public:
  NumberedKeys(const SharedKeyTable& itsNumbers, std::size_t ranges, std::size_t partitions)
      : numbers(itsNumbers), partitionCount(partitions), lists(ranges) {}

  // Different threads may process different ranges. `form` has the key columns.
  void Add(std::size_t range, std::span<const std::uint32_t> some, const GroupKeys& form);
  // Creates the groups of a partition, which must be empty. Returns their shared numbers.
  std::vector<std::uint32_t> Fill(std::size_t partition, GroupKeys& keys) const;

 private:
  // A key, given by its shared number.
  struct Entry {
    std::uint64_t hash;
    std::uint32_t number;
  };
  // The keys of one range of numbers, and their distribution over the partitions.
  struct OfRange {
    std::vector<Entry> entries;
    PartitionLists byPartition;
  };

  const SharedKeyTable& numbers;
  const std::size_t partitionCount;
  std::vector<OfRange> lists;
};

// Splits the rows into chunks, given the estimated number of groups. Empty if this method isn't worthwhile.
std::vector<RowChunk> ChunksForSharedTable(const RowSource& source, std::size_t likely,
                                           std::size_t bytesPerGroup);

template <typename States>
class SharedTableAggregation {
 public:
  // `likely` is the number of groups estimated from `sample`.
  SharedTableAggregation(ThreadPool& threadPool, const RowSource& rows, std::vector<RowChunk> itsChunks,
                         const GroupKeys& sample, std::size_t likely)
      : pool(threadPool),
        source(rows),
        chunks(std::move(itsChunks)),
        ofRows(rows, sample, likely, chunks.size()),
        expected(likely + likely / 4),
        found(chunks.size()) {}

  // Sets `isDone` to false if there are many more groups than estimated; then `result` is empty.
  Status Run(Groups<States>& result, const States& fresh, bool& isDone) {
    std::atomic<std::size_t> next = 0;
    const auto add = [&](PoolThread& thread) -> Status {
      RowReader reader(source);
      for (std::size_t i; !numbers.IsFull() && (i = next++) < chunks.size();) {
        ChunkInProgress chunk(ofRows, fresh, expected);
        if constexpr (requires { &States::Expect; }) chunk.found.states.Expect(RowsIn(chunks[i]) / expected);
        RETURN_IF_FAILED(AddRows(thread, reader, chunks[i], chunk));
        chunk.finder.Finish();
        found[i].emplace(std::move(chunk.found));
      }
      return {};
    };
    RETURN_IF_FAILED(pool.Run(std::min(chunks.size(), pool.Size()), add));
    isDone = !numbers.HasTooMany();
    if (isDone) ofRows.Store();
    return isDone ? Merge(result, fresh) : Status();
  }

 private:
  static constexpr std::uint32_t kInRange = 1024;  // numbers per range, whose states are merged together

  // The states of a row chunk, indexed by the shared numbers of the keys.
  struct ChunkStates {
    States states;
    std::size_t count = 0;  // number of states
  };
  // The accumulator of a row chunk.
  struct ChunkInProgress {
    ChunkInProgress(CachedKeyNumbers& all, const States& fresh, std::size_t expected)
        : numbers(all.Keys()), finder(all), found{fresh.Fresh()} {
      Grow(all.AreKnown() ? numbers.End() : std::max(numbers.End(), expected));
    }
    void Add(const SelectedRows& rows) {
      if (numbers.IsFull()) return;
      const std::uint32_t* const groups = finder.Find(rows);
      if (numbers.End() > found.count) Grow(numbers.End());
      found.states.Add(rows, groups);
    }
    void Grow(std::size_t count) {
      found.states.Grow(count);
      found.count = count;
    }

    const SharedKeyTable& numbers;
    CachedKeyNumbers::Finder finder;
    ChunkStates found;
  };

  // Merges the states in memory order; then each group is moved to its partition. If the states are lists of
  // values, they are merged directly into the partition to avoid this copy.
  Status Merge(Groups<States>& result, const States& fresh) {
    const std::size_t ranges = (numbers.End() + kInRange - 1) / kInRange, count = result.partitions.size();
    std::vector<std::optional<States>> merged(StoresValues(fresh) ? 0 : ranges);
    std::vector<std::uint16_t> inRange(merged.size() * kInRange);  // by number
    NumberedKeys keys(numbers, ranges, count);
    RETURN_IF_FAILED(RunJobs(pool, ranges, ranges, [&](std::size_t range) {
      const std::vector<std::uint32_t> all = NumbersIn(range);
      keys.Add(range, all, result.partitions.front().keys);
      if (merged.empty()) return Status();
      for (std::uint16_t i = 0; i < all.size(); ++i) inRange[all[i]] = i;
      MergeChunks(all, merged[range].emplace(fresh.Fresh()));
      return Status();
    }));
    return RunJobs(pool, count, count, [&](std::size_t partition) {
      const std::vector<std::uint32_t> all = keys.Fill(partition, result.partitions[partition].keys);
      States& states = result.partitions[partition].states;
      if (merged.empty()) return MergeChunks(all, states), Status();
      states.Grow(all.size());
      for (std::uint32_t i = 0; i < all.size(); ++i)
        states.Merge(i, *merged[all[i] / kInRange], inRange[all[i]]);
      return Status();
    });
  }
  // The numbers in a range that occur in rows.
  std::vector<std::uint32_t> NumbersIn(std::size_t range) const {
    std::vector<std::uint32_t> all;
    for (auto number = static_cast<std::uint32_t>(range * kInRange); number < (range + 1) * kInRange;
         ++number) {
      if (ofRows.IsUsed(number)) all.push_back(number);
    }
    return all;
  }
  void MergeChunks(std::span<const std::uint32_t> some, States& states) const {
    if constexpr (requires { &States::Expect; }) states.Expect(RowsIn(chunks[0]) * chunks.size() / expected);
    states.Grow(some.size());
    for (const std::optional<ChunkStates>& chunk : found) {
      if constexpr (requires { &States::MergeEach; }) {
        states.MergeEach(chunk->states, some);
      } else {
        for (std::uint32_t i = 0; i < some.size(); ++i) {
          if (some[i] < chunk->count) states.Merge(i, chunk->states, some[i]);
        }
      }
    }
  }

  ThreadPool& pool;
  const RowSource& source;
  const std::vector<RowChunk> chunks;
  CachedKeyNumbers ofRows;
  const SharedKeyTable& numbers = ofRows.Keys();
  const std::size_t expected;
  std::vector<std::optional<ChunkStates>> found;
};

}  // namespace zolt
