// Passes over the rows of a table. What is done with them is an accumulator:
//
//   struct CountRows {
//     double rows = 0;
//     void Add(const SelectedRows& batch) { rows += batch.Size(); }
//     void Merge(const CountRows& other) { rows += other.rows; }
//     Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, {&rows, 1}); }
//   };
//
//   CountRows total;
//   Status status = ScanRows(ccx, total);
//
// Workers add pieces of the rows to copies of it, as it was at first, and the copies are merged in the order
// of the rows. The result is the same to the last bit for any number of workers. Add may return a status,
// whose failure ends the pass. MergeOver agrees on the status that each process has then; without it each
// keeps what it has found.
//
// What is dear to make, such as buffers and tables of known keys, isn't copied for each piece: an accumulator
// finds that of its worker in a PerWorker when it gets a piece and its Begin(worker) is called.
//
// Engines that come back to the same rows keep a scan, and needn't know whose rows they get: those that a
// request sees in all its processes, or a group's on one worker alone. DenseScan gives them columns of
// doubles.
//
//   Status Fit(RowScan& rows, Model& model) {
//     do {
//       Gradient gradient(model);
//       RETURN_IF_FAILED(rows.Run(gradient));
//       model.Step(gradient);
//     } while (!model.IsDone());
//     return {};
//   }
#pragma once

#include <cstddef>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "request/request.h"
#include "scan/computed.h"
#include "scan/pieces.h"
#include "scan/row_reader.h"
#include "workers/pool.h"

namespace zolt {

template <typename Accumulator, typename Rows>
Status AddBatch(Accumulator& accumulator, const Rows& rows) {
  if constexpr (std::is_void_v<decltype(accumulator.Add(rows))>) {
    accumulator.Add(rows);
    return {};
  } else {
    return accumulator.Add(rows);
  }
}

template <typename Accumulator>
Status AddRows(Worker& worker, RowReader& reader, const Share& share, Accumulator& accumulator) {
  for (const RowRun& run : share) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* rows = reader.Next()) {
      if (worker.MustStop()) return {};
      if (rows->Size() > 0) RETURN_IF_FAILED(AddBatch(accumulator, *rows));
    }
  }
  return {};
}

// Runs a pass of this process over its share of the rows, then merges the totals of all. Collective.
template <typename Accumulator, typename Pass>
Status RunTogether(RequestContext& ccx, Accumulator& total, Pass pass) {
  const Status mine = AttemptTogether(ccx.Grid(), pass);
  if constexpr (requires { &Accumulator::MergeOver; }) {
    return TellAgreed(ccx, mine, total.MergeOver(ccx.Grid(), mine));
  } else {
    return ReconcileStatus(ccx, mine);
  }
}

// What all scans have: rows in pieces, and workers for them.
class Passes {
 public:
  // Over the rows that a request sees, in all its processes: of its table, or of another one that it works
  // on. Neither may change until the last pass.
  explicit Passes(RequestContext& request, Cut howFine = {}) : Passes(request, request.work, howFine) {}
  Passes(RequestContext& request, const Work& itsWork, Cut howFine = {})
      : ccx(&request), work(&itsWork), cut(howFine), pool(request.Workers()) {}
  // Over any rows, in this process.
  Passes(WorkerPool& workers, const RowSource& rows, Cut howFine = {})
      : Passes(workers, rows, CutRows(rows, howFine)) {}
  Passes(WorkerPool& workers, const RowSource& rows, std::vector<Share> itsPieces)
      : pool(workers), source(rows), pieces(std::move(itsPieces)) {}

 protected:
  // Calls `add(worker, piece, part)` for each piece. Collective when the rows are those of a request.
  template <typename Accumulator, typename Add>
  Status Run(Accumulator& total, Add add) {
    if (!ccx) return RunPieces(pool, pieces.size(), total, add);
    return RunTogether(*ccx, total, [&]() -> Status {
      if (pieces.empty()) RETURN_IF_FAILED(Find());
      return RunPieces(pool, pieces.size(), total, add);
    });
  }

  std::size_t MostPieces() const { return pieces.empty() ? cut.mostPieces : pieces.size(); }

 private:
  Status Find();

  RequestContext* const ccx = nullptr;
  const Work* const work = nullptr;
  const Cut cut{};

 protected:
  WorkerPool& pool;
  RowSource source;
  std::vector<Share> pieces;
};

// Passes over rows as they are stored.
class RowScan : Passes {
 public:
  using Passes::Passes;

  template <typename Accumulator>
  Status Run(Accumulator& total) {
    return Passes::Run(total, [this](Worker& worker, std::size_t piece, Accumulator& part) {
      return AddRows(worker, readers.Of(worker, source), pieces[piece], part);
    });
  }

 private:
  PerWorker<RowReader> readers{pool};
};

// One pass.
template <typename Accumulator>
Status ScanRows(WorkerPool& pool, const RowSource& source, Accumulator& total) {
  return RowScan(pool, source).Run(total);
}
template <typename Accumulator>
Status ScanRows(RequestContext& ccx, Accumulator& total) {
  return RowScan(ccx).Run(total);
}

// How many rows the request sees in all its processes. Collective.
Status CountRows(RequestContext& ccx, std::int64_t& rows);

}  // namespace zolt
