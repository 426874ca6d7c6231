// Parallel hash aggregation of the rows of a process.
//
// Each thread finds the groups of one row chunk after the other. When their states reach a memory limit, all
// threads merge them into the partitions of the result, chunk by chunk in table order. So the result is the
// same for any number of threads, and no thread needs a copy of all groups.
#pragma once

#include <atomic>
#include <deque>
#include <optional>

#include "groups/by_group.h"
#include "groups/code_counts.h"
#include "groups/common_pass.h"
#include "groups/kept_rows.h"
#include "groups/worker_groups.h"
#include "scan/scan.h"

namespace zolt {

// Splits the rows into chunks large enough for parallel aggregation, independently of the number of threads.
std::vector<Share> CutForGroups(const RowSource& source);

// Moves the beginning of a row range to a pseudorandom position. Values often repeat periodically, so that
// samples at regular distances would be biased.
RowRun SampleOf(const RowRun& run, std::size_t lot);

// Whether the states support buffered rows.
template <typename Parts>
concept CanKeepRows = requires(Parts parts) {
  parts.KeptLength();
};

// The same for a single object, since some types support it only with certain options.
template <typename Parts>
bool MayKeepRows(const Parts& parts) {
  if constexpr (requires { parts.MayKeepRows(); }) return parts.MayKeepRows();
  return CanKeepRows<Parts>;
}

// Whether the states only count rows, so that many rows of a group can be added at once.
template <typename Parts>
concept CanCountRows = requires(Parts parts) {
  parts.AddRows(0u, 1.0);
};
template <typename Parts>
bool CountsRows(const Parts& parts) {
  if constexpr (requires { parts.CountsRows(); }) return parts.CountsRows();
  return CanCountRows<Parts>;
}

// Whether the states always need all rows, for any number of groups.
template <typename Parts>
concept KeepsAllRows = CanKeepRows<Parts> && Parts::kKeepsAllRows;

// The number of rows of a group that take as long to send to its owner as a state takes to be sent and
// merged.
template <typename Parts>
constexpr std::size_t RowsWorthMerging() {
  if constexpr (requires { Parts::kWorthMerging; }) return Parts::kWorthMerging;
  return 4;
}

// Estimates the number of distinct values from the number in a random sample: the fewer repetitions, the more
// there are.
inline std::size_t LikelyCount(std::size_t different, std::size_t rows) {
  return rows * rows / (2 * (rows - std::min(different, rows)) + 1);
}

template <typename Parts>
class GroupPass {
 public:
  // `columns` and `itsChosen` are owned by the caller. If `mayLeaveGroups` is true, the pass may leave all
  // rows to the owners of their groups.
  GroupPass(WorkerPool& threadPool, const RowSource& rows, std::span<const KeyColumn> columns,
            const ChosenGroups* itsChosen = nullptr, bool mayLeaveGroups = false)
      : pool(threadPool),
        source(rows),
        keyColumns(columns),
        chosen(itsChosen),
        mayLeave(mayLeaveGroups && !itsChosen),
        chunks(CutForGroups(rows)),
        readers(pool),
        threads(pool) {}

  // Calls `mayContinue` with parts of the result from time to time; the pass ends early if it returns false.
  template <typename MayContinue>
  Status Run(Groups<Parts>& result, const Parts& fresh, MayContinue mayContinue) {
    return Run(result, fresh, mayContinue, [](std::size_t) {});
  }
  // Calls finish(i) as soon as partition i is complete; several threads do this at once.
  template <typename MayContinue, typename Finish>
  Status Run(Groups<Parts>& result, const Parts& fresh, MayContinue mayContinue, Finish finish) {
    mayBuffer = MayKeepRows(fresh);
    const bool looksAhead = !chosen && (mayBuffer || fresh.BytesPerGroup() >= kLargeGroup);
    if (looksAhead) RETURN_IF_FAILED(pool.Run(1, [&](Worker&) { return LookAhead(fresh); }));
    if (isLeft) return {};
    if constexpr (kMayBeCommon) {
      bool isDone = false;
      if (common) RETURN_IF_FAILED(std::exchange(common, nullptr)->Run(result, fresh, isDone));
      if (isDone) {
        for (const ByGroup<Parts>& partition : result.partitions) (void)mayContinue(partition.keys);
        return RunJobs(pool, result.partitions.size(), pool.Size(),
                       [&](std::size_t i) { return finish(i), Status(); });
      }
    }
    for (next = 0; next < chunks.size();) {
      found.clear();
      found.resize(chunks.size() - next);
      const std::size_t first = next;
      waiting = 0;
      RETURN_IF_FAILED(pool.Run(std::min(chunks.size() - first, pool.Size()), [&](Worker& thread) {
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
      for (const ByGroup<Parts>& partition : result.partitions) isFine &= mayContinue(partition.keys);
      if (!isFine) return {};
    }
    return {};
  }

  // Whether groups have so few rows that aggregating them here and merging the states takes longer than
  // sending the rows to their owners (see RowsForOwners). The result is empty in this case.
  bool AreLeft() const { return isLeft; }

 private:
  static constexpr bool kMayBeCommon = CanKeepRows<Parts> && !KeepsAllRows<Parts>;
  static constexpr std::size_t kMostWaiting = std::size_t{512} << 20;  // in bytes
  static constexpr std::size_t kMuch = std::size_t{1} << 20;
  static constexpr std::size_t kMinPerThread = std::size_t{64} << 10;
  static constexpr std::size_t kLargeGroup = std::size_t{64} << 10;
  static constexpr std::size_t kMaxGroupsInChunk = 2048;  // groups; further rows are buffered
  // Exception: the groups of a chunk fit the L2 cache and have enough rows each.
  static constexpr std::size_t kNearCache = std::size_t{1} << 20, kRowsOfGroup = 16;
  static constexpr std::size_t kFewPairs = 4;  // pairs of rows with equal keys in a sample

  struct FinishedChunk {
    WorkerGroups* thread;
    PieceGroups groups;
    Parts parts;
    std::vector<KeptRows> buffered;  // by partition; empty if there are few groups
  };
  // Layout of a buffered row.
  struct KeptForm {
    KeptForm(const WorkerGroups& thread, const Parts& parts)
        : keyLength(thread.KeptLength()), stride((keyLength + parts.KeptLength() + 7) / 8 * 8) {}
    std::size_t keyLength, stride;
  };
  struct ChunkInProgress {
    WorkerGroups& thread;
    std::size_t partitions;
    std::size_t rowCount;
    bool buffersAll;
    std::size_t mostGroups;  // further rows are buffered
    Parts parts;
    std::vector<KeptRows> buffered{};
    CodeCounts counts{};

    void Add(const SelectedRows& rows) {
      if (!buffersAll && CountsRows(parts) && counts.Add(rows, thread)) return;
      if constexpr (CanKeepRows<Parts>) {
        if (buffersAll || thread.CountInPiece() >= mostGroups) return Keep(rows);
      }
      if constexpr (!KeepsAllRows<Parts>) {
        std::uint32_t groups[SelectedRows::kMost];
        if (!counts.Find(rows, thread, groups)) thread.Find(rows, groups);
        parts.Grow(thread.CountInPiece());
        parts.Add(rows, groups);
      }
    }
    void Finish() {
      if constexpr (CanCountRows<Parts>) {
        const std::span<const std::uint32_t> counted = counts.Finish();
        parts.Grow(thread.CountInPiece());
        for (std::uint32_t group = 0; group < counted.size(); ++group) parts.AddRows(group, counted[group]);
      }
    }
    void Keep(const SelectedRows& rows) {
      const KeptForm form(thread, parts);
      if (buffered.empty())
        buffered = KeptRows::Lists(partitions, rowCount, form.stride);  // most rows will follow
      char* places[SelectedRows::kMost];
      thread.Keep(rows, buffered, form.stride, places);
      parts.Keep(rows, places);
    }
  };

  // Samples rows from the whole table. If states are large, checks that there is enough memory for the
  // groups, as this would be too late when many threads allocate them. Also chooses the fastest strategy:
  // where a chunk has many groups, hardly any other chunk has few.
  Status LookAhead(const Parts& fresh) {
    constexpr std::size_t kSamples = 16;
    const std::size_t bytesPerGroup = fresh.BytesPerGroup();
    GroupKeys keys(keyColumns);
    const bool isLarge = bytesPerGroup >= kLargeGroup;
    if (!isLarge && (!mayBuffer || chunks.size() < kSamples)) return {};
    const auto mayBeCommon = [&] { return CommonNumbers::Take(keys) && !(mayLeave && KeepsValues(fresh)); };
    if (!isLarge && mayBeCommon() && BeCommon(keys, NumbersOfRows::WereLikely(source, keys), fresh))
      return {};
    RowReader reader(source);
    const std::size_t samples = std::min(kSamples, chunks.size());
    std::size_t seen = 0;  // in rows
    for (std::size_t i = 0; i < samples; ++i) {
      const Share& chunk = chunks[i * chunks.size() / samples];
      if (chunk.empty() || chunk.front().place->block->compressed) return {};
      RETURN_IF_FAILED(reader.Open(SampleOf(chunk.front(), i)));
      const SelectedRows* const rows = reader.Next();
      std::uint32_t groups[SelectedRows::kMost];
      if (!rows) continue;
      keys.Find(*rows, groups);
      seen += rows->Size();
    }
    if (isLarge) CheckInterruption(keys.Size() * bytesPerGroup);
    if (!mayBuffer || samples < kSamples || keys.Size() < kMaxGroupsInChunk) return {};
    const std::size_t likely = LikelyCount(keys.Size(), seen), rows = RowsIn(chunks[0]) * chunks.size();
    const std::size_t most = std::min(rows / (likely * kRowsOfGroup), chunks.size());
    const bool areAtHand = most >= kSamples && likely * bytesPerGroup <= kNearCache && !KeepsValues(fresh);
    // The codes of column blocks find few groups equally fast, unless their numbers can be cached for the
    // next request.
    if (mayBeCommon() && !(areAtHand && source.where)) (void)BeCommon(keys, likely, fresh);
    if (areAtHand) {
      maxGroupsInChunk = 2 * likely;    // samples may underestimate
      chunks = DealRows(source, most);  // larger chunks, since the groups of each must be merged
      return {};
    }
    const bool canWait = keys.CanWait();
    const bool areSingle = seen - keys.Size() < kFewPairs || rows < RowsWorthMerging<Parts>() * likely;
    isLeft = mayLeave && canWait && (areSingle || KeepsValues(fresh));
    buffersAll = canWait || KeepsAllRows<Parts>;
    return {};
  }

  // Returns false if a common pass isn't worthwhile.
  bool BeCommon(const GroupKeys& sample, std::size_t likely, const Parts& fresh) {
    if constexpr (kMayBeCommon) {
      std::vector<Share> few = CutForCommonPass(source, likely, fresh.BytesPerGroup());
      if (!few.empty())
        common = std::make_unique<CommonPass<Parts>>(pool, source, std::move(few), sample, likely);
    }
    return common != nullptr;
  }

  Status FindGroups(Worker& thread, std::size_t first, std::size_t partitions, const Parts& fresh) {
    RowReader& reader = readers.Of(thread, source);
    WorkerGroups& groups = threads.Of(thread, keyColumns, partitions, chosen);
    for (std::size_t i; waiting < kMostWaiting && (i = next++) < chunks.size();) {
      ChunkInProgress chunk{
          groups,       partitions, RowsIn(chunks[i]), buffersAll, mayBuffer ? maxGroupsInChunk : kNoGroup,
          fresh.Fresh()};
      RETURN_IF_FAILED(AddRows(thread, reader, chunks[i], chunk));
      chunk.Finish();
      std::size_t bytes = groups.CountInPiece() * chunk.parts.BytesPerGroup();
      for (const KeptRows& rows : chunk.buffered) bytes += rows.Bytes();
      waiting += bytes;
      if (bytes >= kMuch) CheckInterruption(bytes);  // the next chunk probably needs as much
      found[i - first].emplace(
          FinishedChunk{&groups, groups.EndPiece(), std::move(chunk.parts), std::move(chunk.buffered)});
    }
    return {};
  }

  // Finds all groups before merging, so that the states are allocated with their final size.
  void MergeInto(ByGroup<Parts>& target, std::size_t partition) {
    std::vector<std::uint32_t> groups;
    for (const std::optional<FinishedChunk>& chunk : found) {
      if (!chunk) break;
      for (const std::uint32_t number : chunk->groups.Of(partition)) {
        groups.push_back(chunk->thread->FindIn(target.keys, chunk->groups.groups[number]));
      }
      if (!chunk->buffered.empty()) FindKept(*chunk, partition, target, groups);
    }
    target.parts.Grow(target.keys.Size());
    const std::uint32_t* ofRows = groups.data();
    for (std::optional<FinishedChunk>& chunk : found) {
      if (!chunk) break;
      if constexpr (!KeepsAllRows<Parts>) {
        for (const std::uint32_t number : chunk->groups.Of(partition)) {
          target.parts.Merge(*ofRows++, chunk->parts, number);
        }
      }
      if constexpr (CanKeepRows<Parts>) {
        if (chunk->buffered.empty()) continue;
        const KeptForm form(*chunk->thread, target.parts);
        std::exchange(chunk->buffered[partition], {}).ForEach([&](const char* rows, std::size_t bytes) {
          const std::size_t count = bytes / form.stride;
          target.parts.AddKept(rows + form.keyLength, form.stride, {ofRows, count});
          ofRows += count;
        });
      }
    }
  }

  static void FindKept(const FinishedChunk& chunk, std::size_t partition, ByGroup<Parts>& target,
                       std::vector<std::uint32_t>& groups) {
    if constexpr (CanKeepRows<Parts>) {
      const KeptForm form(*chunk.thread, target.parts);
      chunk.buffered[partition].ForEach([&](const char* rows, std::size_t bytes) {
        for (std::size_t left = bytes / form.stride, many; left > 0; left -= many) {
          many = std::min(left, SelectedRows::kMost);
          groups.resize(groups.size() + many);
          chunk.thread->FindKept(rows, form.stride, many, target.keys, &groups[groups.size() - many]);
          rows += many * form.stride;
        }
      });
    }
  }

  WorkerPool& pool;
  const RowSource& source;
  const std::span<const KeyColumn> keyColumns;
  const ChosenGroups* const chosen;
  const bool mayLeave;
  bool isLeft = false;
  std::vector<Share> chunks;
  PerWorker<RowReader> readers;
  PerWorker<WorkerGroups> threads;
  bool buffersAll = KeepsAllRows<Parts>;  // buffers all rows from the first one on
  bool mayBuffer = CanKeepRows<Parts>;
  std::size_t maxGroupsInChunk = kMaxGroupsInChunk;
  std::unique_ptr<CommonPass<Parts>> common;  // tried first
  std::vector<std::optional<FinishedChunk>> found;
  std::atomic<std::size_t> next = 0;     // next chunk
  std::atomic<std::size_t> waiting = 0;  // in bytes
};

}  // namespace zolt
