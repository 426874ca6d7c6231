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

// Of parts that can add rows later.
template <typename Parts>
struct KeptRowsOf {
  struct Type {};
  static constexpr bool kAreThere = false;
};
template <typename Parts>
requires requires { typename Parts::KeptRows; }
struct KeptRowsOf<Parts> {
  using Type = typename Parts::KeptRows;
  static constexpr bool kAreThere = true;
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

  // `goesOn` is shown the groups of each worker now and then: the pass ends early when it doesn't like them.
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
      if (!isFine) return {};
    }
    return {};
  }

 private:
  static constexpr std::size_t kMostWaiting = std::size_t{128} << 20;  // bytes
  static constexpr std::size_t kWorthAWorker = std::size_t{64} << 10;
  static constexpr std::size_t kMostInPiece = 2048;  // groups, before rows are kept instead
  static constexpr bool kCanKeep = KeptRowsOf<Parts>::kAreThere;
  using KeptRows =
      std::vector<typename KeptRowsOf<Parts>::Type>;  // by partition; none are kept of few groups

  struct Piece {
    WorkerGroups* worker;
    PieceGroups groups;
    Parts parts;
    KeptRows kept;
  };
  struct PieceInWork {
    WorkerGroups& worker;
    std::size_t partitions;
    Parts parts;
    KeptRows kept{};
    void Add(const SelectedRows& rows) {
      std::uint32_t groups[SelectedRows::kMost];
      if constexpr (kCanKeep) {
        if (worker.CountInPiece() >= kMostInPiece) {
          kept.resize(partitions);
          worker.FindHere(rows, groups);
          return parts.Keep(rows, groups, worker.Partitions(), kept);
        }
      }
      worker.Find(rows, groups);
      parts.Grow(worker.CountInPiece());
      parts.Add(rows, groups);
    }
  };

  Status FindGroups(Worker& worker, std::size_t first, std::size_t partitions, const Parts& fresh) {
    RowReader& reader = readers.Of(worker, source);
    WorkerGroups& groups = workers.Of(worker, keyColumns, partitions, chosen);
    for (std::size_t i; waiting < kMostWaiting && (i = next++) < pieces.size();) {
      PieceInWork piece{groups, partitions, fresh.Fresh()};
      RETURN_IF_FAILED(AddRows(worker, reader, pieces[i], piece));
      waiting += groups.CountInPiece() * piece.parts.BytesPerGroup();
      if constexpr (kCanKeep) {
        for (const auto& rows : piece.kept) waiting += rows.Bytes();
      }
      found[i - first].emplace(
          Piece{&groups, groups.EndPiece(), std::move(piece.parts), std::move(piece.kept)});
    }
    return {};
  }

  void MergeInto(ByGroup<Parts>& target, std::size_t partition) {
    for (const std::optional<Piece>& piece : found) {
      if (!piece) return;
      for (const std::uint32_t number : piece->groups.Of(partition)) {
        const std::uint32_t mine = piece->worker->FindIn(target.keys, piece->groups.groups[number]);
        target.parts.Grow(target.keys.Size());
        target.parts.Merge(mine, piece->parts, number);
      }
      if constexpr (kCanKeep) {
        if (!piece->kept.empty()) AddKept(*piece->worker, piece->kept[partition], target);
      }
    }
  }

  static void AddKept(WorkerGroups& worker, const typename KeptRowsOf<Parts>::Type& rows,
                      ByGroup<Parts>& target) {
    std::vector<std::uint32_t> groups;
    groups.reserve(rows.groups.size());
    for (const std::uint32_t group : rows.groups) groups.push_back(worker.FindIn(target.keys, group));
    target.parts.Grow(target.keys.Size());
    target.parts.Add(rows, groups);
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
