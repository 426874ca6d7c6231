// Passes over the rows of a table. What is done with them is an accumulator:
//
//   struct CountRows {
//     std::int64_t rows = 0;
//     void Add(const SelectedRows& batch) { rows += batch.Size(); }
//     void Merge(const CountRows& other) { rows += other.rows; }
//   };
//
//   CountRows total;
//   Status status = ScanRows(ccx, total);
//
// Workers fill copies of it, each from rows of its own, and the copies are merged in the order of the rows.
// Add may return a status, whose failure ends the pass.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <mutex>
#include <optional>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "request/request.h"
#include "scan/computed.h"
#include "scan/row_reader.h"
#include "workers/pool.h"

namespace zolt {

template <typename Accumulator>
Status AddRows(Worker& worker, RowReader& reader, const Share& share, Accumulator& accumulator) {
  for (const RowRun& run : share) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* rows = reader.Next()) {
      if (worker.MustStop()) return {};
      if (rows->Size() == 0) continue;
      if constexpr (std::is_void_v<decltype(accumulator.Add(*rows))>) {
        accumulator.Add(*rows);
      } else {
        RETURN_IF_FAILED(accumulator.Add(*rows));
      }
    }
  }
  return {};
}

// One pass, for accumulators that are copied and merged in no time. Workers take one piece of the rows after
// the other, so none waits long for a slower one, and the result is the same for any number of them. After a
// failure `total` has no meaning.
template <typename Accumulator>
Status ScanRows(WorkerPool& pool, const RowSource& source, Accumulator& total) {
  const std::vector<Share> pieces = CutRows(source);
  const Accumulator fresh = total;
  std::atomic<std::size_t> next = 0;
  std::mutex merging;
  std::size_t merged = 0;
  std::vector<std::optional<Accumulator>> found(pieces.size());

  const auto task = [&](Worker& worker) -> Status {
    RowReader reader(source);
    for (std::size_t piece; (piece = next++) < pieces.size();) {
      Accumulator mine = fresh;
      RETURN_IF_FAILED(AddRows(worker, reader, pieces[piece], mine));
      const std::lock_guard guard(merging);
      found[piece] = std::move(mine);
      for (; merged < found.size() && found[merged]; ++merged) {
        total.Merge(*found[merged]);
        found[merged].reset();
      }
    }
    return {};
  };
  return pool.Run(std::min(pieces.size(), pool.Size()), task);
}

// Over the rows that a request sees, in all its processes. What they have found stays with each.
template <typename Accumulator>
Status ScanRows(RequestContext& ccx, Accumulator& total) {
  return Agreed(ccx, [&] {
    RowSource rows;
    RETURN_IF_FAILED(FindRows(ccx, rows));
    return ScanRows(ccx.Workers(), rows, total);
  });
}

// The same for accumulators such as ColumnWise, whose `results` all processes get.
template <typename Accumulator>
Status ScanColumns(RequestContext& ccx, Accumulator& total) {
  RETURN_IF_FAILED(ScanRows(ccx, total));
  MergeOverGrid(ccx.Grid(), std::span(total.results));
  return {};
}

// One pass for accumulators that take long to make or to merge: each worker has one, which `make` gives it by
// `parts[i].emplace(...)`, and fills it from rows that lie one after the other.
template <typename Accumulator, typename Make>
Status ScanShares(WorkerPool& pool, const RowSource& source, std::vector<std::optional<Accumulator>>& parts,
                  Make make) {
  const std::size_t workers = std::min(CutRows(source).size(), pool.Size());
  const std::vector<Share> shares = DealRows(source, workers);
  parts.resize(workers);
  return pool.Run(workers, [&](Worker& worker) -> Status {
    RowReader reader(source);
    std::optional<Accumulator>& part = parts[worker.Index()];
    make(part);
    return AddRows(worker, reader, shares[worker.Index()], *part);
  });
}

// Many passes, or accumulators as large as a tree of groups: every worker gets the same rows each time and
// goes on with the accumulator that it has.
class RowScan {
 public:
  // On as many workers as are worth their while; on `workers` where a row is much work.
  RowScan(WorkerPool& pool, const RowSource& source, std::size_t workers = 0);
  // Shares cut in another way, such as a partition each. Workers take them in turn when there are more.
  RowScan(WorkerPool& pool, const RowSource& source, std::vector<Share> shares);

  template <typename Accumulator>
  Status Run(PerWorker<Accumulator>& parts) {
    return pool.Run(std::min(shares.size(), pool.Size()), [&](Worker& worker) -> Status {
      RowReader& reader = readers.Of(worker, source);
      Accumulator& part = parts.Of(worker);
      for (std::size_t share = worker.Index(); share < shares.size(); share += worker.Count()) {
        RETURN_IF_FAILED(AddRows(worker, reader, shares[share], part));
      }
      return {};
    });
  }

 private:
  WorkerPool& pool;
  const RowSource source;
  const std::vector<Share> shares;
  PerWorker<RowReader> readers;
};

}  // namespace zolt
