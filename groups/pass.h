// A pass over the rows that fills groups, on all workers of a process.
//
// Each worker finds the groups of one piece of the rows after the other. When enough of them wait, all
// workers merge them into the partitions of the result, piece by piece in the order of the rows: so the
// result is the same for any number of workers, and no worker keeps more than the groups of its piece.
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

// Into pieces that are worth a worker's while, whatever the number of workers.
std::vector<Share> CutForGroups(const RowSource& source);

// The rest of a run from a row that a lot chooses: values often come round in turns, and samples must not
// keep step with them.
RowRun SampleOf(const RowRun& run, std::size_t lot);

// Some parts can't add rows that have waited.
template <typename Parts>
concept CanKeepRows = requires(Parts parts) {
  parts.KeptLength();
};

// Or only some of their kind can.
template <typename Parts>
bool MayKeepRows(const Parts& parts) {
  if constexpr (requires { parts.MayKeepRows(); }) return parts.MayKeepRows();
  return CanKeepRows<Parts>;
}

// Some only count rows, and take many of a group at once.
template <typename Parts>
concept CanCountRows = requires(Parts parts) {
  parts.AddRows(0u, 1.0);
};
template <typename Parts>
bool CountsRows(const Parts& parts) {
  if constexpr (requires { parts.CountsRows(); }) return parts.CountsRows();
  return CanCountRows<Parts>;
}

// Others want nothing else, however few groups there are.
template <typename Parts>
concept KeepsAllRows = CanKeepRows<Parts> && Parts::kKeepsAllRows;

// So many rows of a group take as long to be sent to its owner as its part to be sent and merged there.
template <typename Parts>
constexpr std::size_t RowsWorthMerging() {
  if constexpr (requires { Parts::kWorthMerging; }) return Parts::kWorthMerging;
  return 4;
}

// How many values there may be, as so many different ones are among some rows: the fewer come twice, the more
// there are.
inline std::size_t LikelyCount(std::size_t different, std::size_t rows) {
  return rows * rows / (2 * (rows - std::min(different, rows)) + 1);
}

template <typename Parts>
class GroupPass {
 public:
  // `columns` and the choice are the caller's. The pass may leave all groups to the processes that own them.
  GroupPass(WorkerPool& workerPool, const RowSource& rows, std::span<const KeyColumn> columns,
            const ChosenGroups* itsChosen = nullptr, bool mayLeaveGroups = false)
      : pool(workerPool),
        source(rows),
        keyColumns(columns),
        chosen(itsChosen),
        mayLeave(mayLeaveGroups && !itsChosen),
        pieces(CutForGroups(rows)),
        readers(pool),
        workers(pool) {}

  // `goesOn` is shown a part of the groups now and then: the pass ends early when it doesn't like it.
  template <typename GoesOn>
  Status Run(Groups<Parts>& result, const Parts& fresh, GoesOn goesOn) {
    return Run(result, fresh, goesOn, [](std::size_t) {});
  }
  // Tells `finish` of each partition as soon as it has all its rows. Many workers call it.
  template <typename GoesOn, typename Finish>
  Status Run(Groups<Parts>& result, const Parts& fresh, GoesOn goesOn, Finish finish) {
    mayKeep = MayKeepRows(fresh);
    const bool looksAhead = !chosen && (mayKeep || fresh.BytesPerGroup() >= kLargeGroup);
    if (looksAhead) RETURN_IF_FAILED(pool.Run(1, [&](Worker&) { return LookAhead(fresh); }));
    if (isLeft) return {};
    if constexpr (kMayBeCommon) {
      bool isDone = false;
      if (common) RETURN_IF_FAILED(std::exchange(common, nullptr)->Run(result, fresh, isDone));
      if (isDone) {
        for (const ByGroup<Parts>& partition : result.partitions) (void)goesOn(partition.keys);
        return RunJobs(pool, result.partitions.size(), pool.Size(),
                       [&](std::size_t i) { return finish(i), Status(); });
      }
    }
    for (next = 0; next < pieces.size();) {
      found.clear();
      found.resize(pieces.size() - next);
      const std::size_t first = next;
      waiting = 0;
      RETURN_IF_FAILED(pool.Run(std::min(pieces.size() - first, pool.Size()), [&](Worker& worker) {
        return FindGroups(worker, first, result.partitions.size(), fresh);
      }));
      next = std::min<std::size_t>(next, pieces.size());
      const auto merge = [&](std::size_t i) {
        MergeInto(result.partitions[i], i);
        if (next == pieces.size()) finish(i);
        return Status();
      };
      RETURN_IF_FAILED(RunJobs(pool, result.partitions.size(), waiting / kWorthAWorker, merge));
      bool isFine = true;
      for (const ByGroup<Parts>& partition : result.partitions) isFine &= goesOn(partition.keys);
      if (!isFine) return {};
    }
    return {};
  }

  // Whether there are so few rows of each group that finding it here and merging it with those of others is
  // more work than sending them (RowsForOwners). Then the result is empty.
  bool AreLeft() const { return isLeft; }

 private:
  static constexpr bool kMayBeCommon = CanKeepRows<Parts> && !KeepsAllRows<Parts>;
  static constexpr std::size_t kMostWaiting = std::size_t{512} << 20;  // bytes
  static constexpr std::size_t kMuch = std::size_t{1} << 20;
  static constexpr std::size_t kWorthAWorker = std::size_t{64} << 10;
  static constexpr std::size_t kLargeGroup = std::size_t{64} << 10;
  static constexpr std::size_t kMostInPiece = 2048;  // groups, before rows are kept instead
  // Unless those of a piece stay in a cache, and have enough rows each.
  static constexpr std::size_t kNearCache = std::size_t{1} << 20, kRowsOfGroup = 16;
  static constexpr std::size_t kFewPairs = 4;  // of rows in one group, among those that were looked at

  struct FinishedPiece {
    WorkerGroups* worker;
    PieceGroups groups;
    Parts parts;
    std::vector<KeptRows> kept;  // by partition; none of few groups
  };
  // Where a row that waits has its values, and the next row begins.
  struct KeptForm {
    KeptForm(const WorkerGroups& worker, const Parts& parts)
        : keyLength(worker.KeptLength()), stride((keyLength + parts.KeptLength() + 7) / 8 * 8) {}
    std::size_t keyLength, stride;
  };
  struct PieceInWork {
    WorkerGroups& worker;
    std::size_t partitions;
    std::size_t rowCount;
    bool keepsAll;
    std::size_t mostGroups;  // before rows are kept instead
    Parts parts;
    std::vector<KeptRows> kept{};
    CodeCounts counts{};

    void Add(const SelectedRows& rows) {
      if (!keepsAll && CountsRows(parts) && counts.Add(rows, worker)) return;
      if constexpr (CanKeepRows<Parts>) {
        if (keepsAll || worker.CountInPiece() >= mostGroups) return Keep(rows);
      }
      if constexpr (!KeepsAllRows<Parts>) {
        std::uint32_t groups[SelectedRows::kMost];
        if (!counts.Find(rows, worker, groups)) worker.Find(rows, groups);
        parts.Grow(worker.CountInPiece());
        parts.Add(rows, groups);
      }
    }
    void Finish() {
      if constexpr (CanCountRows<Parts>) {
        const std::span<const std::uint32_t> counted = counts.Finish();
        parts.Grow(worker.CountInPiece());
        for (std::uint32_t group = 0; group < counted.size(); ++group) parts.AddRows(group, counted[group]);
      }
    }
    void Keep(const SelectedRows& rows) {
      const KeptForm form(worker, parts);
      if (kept.empty())
        kept = KeptRows::Lists(partitions, rowCount, form.stride);  // most of its rows will come
      char* places[SelectedRows::kMost];
      worker.Keep(rows, kept, form.stride, places);
      parts.Keep(rows, places);
    }
  };

  // Some rows from all over the table tell whether there is room for their groups, which is too late to ask
  // once many workers fill large ones. They also tell what is less work: where pieces have many groups each,
  // hardly any could do with few.
  Status LookAhead(const Parts& fresh) {
    constexpr std::size_t kSamples = 16;
    const std::size_t bytesPerGroup = fresh.BytesPerGroup();
    GroupKeys keys(keyColumns);
    const bool isLarge = bytesPerGroup >= kLargeGroup;
    if (!isLarge && (!mayKeep || pieces.size() < kSamples)) return {};
    const auto mayBeCommon = [&] { return CommonNumbers::Take(keys) && !(mayLeave && KeepsValues(fresh)); };
    if (!isLarge && mayBeCommon() && BeCommon(keys, NumbersOfRows::WereLikely(source, keys), fresh))
      return {};
    RowReader reader(source);
    const std::size_t samples = std::min(kSamples, pieces.size());
    std::size_t seen = 0;  // rows
    for (std::size_t i = 0; i < samples; ++i) {
      const Share& piece = pieces[i * pieces.size() / samples];
      if (piece.empty() || piece.front().place->block->compressed) return {};
      RETURN_IF_FAILED(reader.Open(SampleOf(piece.front(), i)));
      const SelectedRows* const rows = reader.Next();
      std::uint32_t groups[SelectedRows::kMost];
      if (!rows) continue;
      keys.Find(*rows, groups);
      seen += rows->Size();
    }
    if (isLarge) CheckInterruption(keys.Size() * bytesPerGroup);
    if (!mayKeep || samples < kSamples || keys.Size() < kMostInPiece) return {};
    const std::size_t likely = LikelyCount(keys.Size(), seen), rows = RowsIn(pieces[0]) * pieces.size();
    const std::size_t most = std::min(rows / (likely * kRowsOfGroup), pieces.size());
    const bool areAtHand = most >= kSamples && likely * bytesPerGroup <= kNearCache && !KeepsValues(fresh);
    // Codes of blocks find few groups as fast, unless their numbers can stay for the next question.
    if (mayBeCommon() && !(areAtHand && source.where)) (void)BeCommon(keys, likely, fresh);
    if (areAtHand) {
      mostInPiece = 2 * likely;         // samples may err
      pieces = DealRows(source, most);  // fewer, as the groups of each are to be merged
      return {};
    }
    const bool canWait = keys.CanWait();
    const bool areSingle = seen - keys.Size() < kFewPairs || rows < RowsWorthMerging<Parts>() * likely;
    isLeft = mayLeave && canWait && (areSingle || KeepsValues(fresh));
    keepsAll = canWait || KeepsAllRows<Parts>;
    return {};
  }

  // False where that wouldn't pay.
  bool BeCommon(const GroupKeys& sample, std::size_t likely, const Parts& fresh) {
    if constexpr (kMayBeCommon) {
      std::vector<Share> few = CutForCommonPass(source, likely, fresh.BytesPerGroup());
      if (!few.empty())
        common = std::make_unique<CommonPass<Parts>>(pool, source, std::move(few), sample, likely);
    }
    return common != nullptr;
  }

  Status FindGroups(Worker& worker, std::size_t first, std::size_t partitions, const Parts& fresh) {
    RowReader& reader = readers.Of(worker, source);
    WorkerGroups& groups = workers.Of(worker, keyColumns, partitions, chosen);
    for (std::size_t i; waiting < kMostWaiting && (i = next++) < pieces.size();) {
      PieceInWork piece{
          groups, partitions, RowsIn(pieces[i]), keepsAll, mayKeep ? mostInPiece : kNoGroup, fresh.Fresh()};
      RETURN_IF_FAILED(AddRows(worker, reader, pieces[i], piece));
      piece.Finish();
      std::size_t bytes = groups.CountInPiece() * piece.parts.BytesPerGroup();
      for (const KeptRows& rows : piece.kept) bytes += rows.Bytes();
      waiting += bytes;
      if (bytes >= kMuch) CheckInterruption(bytes);  // the next one will take as much
      found[i - first].emplace(
          FinishedPiece{&groups, groups.EndPiece(), std::move(piece.parts), std::move(piece.kept)});
    }
    return {};
  }

  // All groups come first, so that there is room for as many parts as there are, and not for twice as many.
  void MergeInto(ByGroup<Parts>& target, std::size_t partition) {
    std::vector<std::uint32_t> groups;
    for (const std::optional<FinishedPiece>& piece : found) {
      if (!piece) break;
      for (const std::uint32_t number : piece->groups.Of(partition)) {
        groups.push_back(piece->worker->FindIn(target.keys, piece->groups.groups[number]));
      }
      if (!piece->kept.empty()) FindKept(*piece, partition, target, groups);
    }
    target.parts.Grow(target.keys.Size());
    const std::uint32_t* ofRows = groups.data();
    for (std::optional<FinishedPiece>& piece : found) {
      if (!piece) break;
      if constexpr (!KeepsAllRows<Parts>) {
        for (const std::uint32_t number : piece->groups.Of(partition)) {
          target.parts.Merge(*ofRows++, piece->parts, number);
        }
      }
      if constexpr (CanKeepRows<Parts>) {
        if (piece->kept.empty()) continue;
        const KeptForm form(*piece->worker, target.parts);
        std::exchange(piece->kept[partition], {}).ForEach([&](const char* rows, std::size_t bytes) {
          const std::size_t count = bytes / form.stride;
          target.parts.AddKept(rows + form.keyLength, form.stride, {ofRows, count});
          ofRows += count;
        });
      }
    }
  }

  static void FindKept(const FinishedPiece& piece, std::size_t partition, ByGroup<Parts>& target,
                       std::vector<std::uint32_t>& groups) {
    if constexpr (CanKeepRows<Parts>) {
      const KeptForm form(*piece.worker, target.parts);
      piece.kept[partition].ForEach([&](const char* rows, std::size_t bytes) {
        for (std::size_t left = bytes / form.stride, many; left > 0; left -= many) {
          many = std::min(left, SelectedRows::kMost);
          groups.resize(groups.size() + many);
          piece.worker->FindKept(rows, form.stride, many, target.keys, &groups[groups.size() - many]);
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
  std::vector<Share> pieces;
  PerWorker<RowReader> readers;
  PerWorker<WorkerGroups> workers;
  bool keepsAll = KeepsAllRows<Parts>;  // rows, from the first one on
  bool mayKeep = CanKeepRows<Parts>;
  std::size_t mostInPiece = kMostInPiece;
  std::unique_ptr<CommonPass<Parts>> common;  // to be tried first
  std::vector<std::optional<FinishedPiece>> found;
  std::atomic<std::size_t> next = 0;     // piece
  std::atomic<std::size_t> waiting = 0;  // bytes
};

}  // namespace zolt
