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
#include "groups/worker_groups.h"
#include "scan/scan.h"

namespace zolt {

// Into pieces that are worth a worker's while, whatever the number of workers.
std::vector<Share> CutForGroups(const RowSource& source);

// Rows of one partition that wait. Some parts can't add rows later.
template <typename Parts>
struct KeptRows {
  static constexpr bool kArePossible = false;
};
template <typename Parts>
requires requires { typename Parts::KeptValues; }
struct KeptRows<Parts> {
  static constexpr bool kArePossible = true;
  KeptKeys keys;
  typename Parts::KeptValues values;
};

template <typename Parts>
class GroupPass {
 public:
  // `columns` and the choice are the caller's.
  GroupPass(WorkerPool& workerPool, const RowSource& rows, std::span<const KeyColumn> columns,
            const ChosenGroups* itsChosen = nullptr)
      : pool(workerPool),
        source(rows),
        keyColumns(columns),
        chosen(itsChosen),
        pieces(CutForGroups(rows)),
        readers(pool),
        workers(pool) {}

  // `goesOn` is shown some of the groups now and then: the pass ends early when it doesn't like them.
  template <typename GoesOn>
  Status Run(Groups<Parts>& result, const Parts& fresh, GoesOn goesOn) {
    for (next = 0; next < pieces.size();) {
      found.clear();
      found.resize(pieces.size() - next);
      const std::size_t first = next;
      waiting = 0;
      RETURN_IF_FAILED(pool.Run(std::min(pieces.size() - first, pool.Size()), [&](Worker& worker) {
        return FindGroups(worker, first, result.partitions.size(), fresh);
      }));
      next = std::min<std::size_t>(next, pieces.size());
      RETURN_IF_FAILED(RunJobs(pool, result.partitions.size(), waiting / kWorthAWorker,
                               [&](std::size_t i) { return MergeInto(result.partitions[i], i), Status(); }));
      bool isFine = true;
      workers.ForEach([&](const WorkerGroups& groups) { isFine &= goesOn(groups.Keys()); });
      for (const ByGroup<Parts>& partition : result.partitions) isFine &= goesOn(partition.keys);
      if (!isFine) return {};
    }
    return {};
  }

 private:
  static constexpr std::size_t kMostWaiting = std::size_t{128} << 20;  // bytes
  static constexpr std::size_t kMuch = std::size_t{1} << 20;
  static constexpr std::size_t kWorthAWorker = std::size_t{64} << 10;
  static constexpr std::size_t kMostInPiece = 2048;  // groups, before rows are kept instead
  static constexpr bool kCanKeep = KeptRows<Parts>::kArePossible;

  struct Piece {
    WorkerGroups* worker;
    PieceGroups groups;
    Parts parts;
    std::vector<KeptRows<Parts>> kept;  // by partition; none of few groups
  };
  struct PieceInWork {
    WorkerGroups& worker;
    std::size_t partitions;
    std::size_t rowCount;
    Parts parts;
    std::vector<KeptRows<Parts>> kept{};
    void Add(const SelectedRows& rows) {
      if constexpr (kCanKeep) {
        if (worker.CountInPiece() >= kMostInPiece) return Keep(rows);
      }
      std::uint32_t groups[SelectedRows::kMost];
      worker.Find(rows, groups);
      parts.Grow(worker.CountInPiece());
      parts.Add(rows, groups);
    }
    void Keep(const SelectedRows& rows) {
      if (kept.empty()) BeginKeeping();
      std::uint16_t ofRows[SelectedRows::kMost];
      worker.Keep(
          rows, [this](std::size_t i) -> KeptKeys& { return kept[i].keys; }, ofRows);
      parts.Keep(
          rows, ofRows, [this](std::size_t i) -> auto& { return kept[i].values; });
    }
    // Most of a piece's rows will come, and about as many for each partition.
    void BeginKeeping() {
      const std::size_t rows = rowCount / partitions * 9 / 8;
      kept.resize(partitions);
      for (auto& [keys, values] : kept) {
        worker.Reserve(keys, rows);
        parts.Reserve(values, rows);
      }
    }
  };

  Status FindGroups(Worker& worker, std::size_t first, std::size_t partitions, const Parts& fresh) {
    RowReader& reader = readers.Of(worker, source);
    WorkerGroups& groups = workers.Of(worker, keyColumns, partitions, chosen);
    for (std::size_t i; waiting < kMostWaiting && (i = next++) < pieces.size();) {
      PieceInWork piece{groups, partitions, RowsIn(pieces[i]), fresh.Fresh()};
      RETURN_IF_FAILED(AddRows(worker, reader, pieces[i], piece));
      std::size_t bytes = groups.CountInPiece() * piece.parts.BytesPerGroup();
      if constexpr (kCanKeep) {
        for (const auto& rows : piece.kept) bytes += rows.keys.Bytes() + rows.values.Bytes();
      }
      waiting += bytes;
      if (bytes >= kMuch) CheckInterruption(bytes);  // the next one will take as much
      found[i - first].emplace(
          Piece{&groups, groups.EndPiece(), std::move(piece.parts), std::move(piece.kept)});
    }
    return {};
  }

  static std::size_t RowsIn(const Share& piece) {
    std::int64_t rows = 0;
    for (const RowRun& run : piece) rows += run.end - run.begin;
    return static_cast<std::size_t>(rows);
  }

  void MergeInto(ByGroup<Parts>& target, std::size_t partition) {
    for (std::optional<Piece>& piece : found) {
      if (!piece) return;
      for (const std::uint32_t number : piece->groups.Of(partition)) {
        const std::uint32_t mine = piece->worker->FindIn(target.keys, piece->groups.groups[number]);
        target.parts.Grow(target.keys.Size());
        target.parts.Merge(mine, piece->parts, number);
      }
      if constexpr (kCanKeep) {
        if (!piece->kept.empty()) AddKept(*piece->worker, std::exchange(piece->kept[partition], {}), target);
      }
    }
  }

  static void AddKept(WorkerGroups& worker, const KeptRows<Parts>& rows, ByGroup<Parts>& target) {
    const std::vector<std::uint32_t> groups = worker.FindKept(rows.keys, target.keys);
    target.parts.Grow(target.keys.Size());
    target.parts.Add(rows.values, groups);
  }

  WorkerPool& pool;
  const RowSource& source;
  const std::span<const KeyColumn> keyColumns;
  const ChosenGroups* const chosen;
  const std::vector<Share> pieces;
  PerWorker<RowReader> readers;
  PerWorker<WorkerGroups> workers;
  std::vector<std::optional<Piece>> found;
  std::atomic<std::size_t> next = 0;     // piece
  std::atomic<std::size_t> waiting = 0;  // bytes
};

}  // namespace zolt
