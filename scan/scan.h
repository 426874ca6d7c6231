// Scans of the rows of a table. An accumulator defines what is computed:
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
// Each row chunk is added to a copy of the initial accumulator, and the copies are merged in table order. So
// the result is bit-identical for any number of threads. Add may return a status; a failure ends the pass.
// MergeOver merges the results of all processes and reconciles their statuses; without it each process keeps
// its own result.
//
// State that is expensive to create, such as buffers and hash tables, isn't copied for each chunk:
// Begin(thread) is called for each chunk, where the accumulator can get the state of its thread from a
// PerThread.
//
// Iterative algorithms take a scan as their argument. It may read the rows that a request sees in all
// processes, or those of a single group on one thread. DenseScan provides columns of doubles.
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
#include <utility>
#include <vector>

#include "request/request.h"
#include "scan/chunks.h"
#include "scan/row_reader.h"
#include "scan/visible_rows.h"
#include "threads/pool.h"

namespace zolt {

// Calls Add, which may return a status or nothing.
template <typename Accumulator, typename Rows>
Status AddBatch(Accumulator& accumulator, const Rows& rows) {
  return CallStep([&] { return accumulator.Add(rows); });
}

// Adds the selected rows of a chunk, batch by batch. Returns early if the pass is cancelled.
template <typename Accumulator>
Status AddRows(PoolThread& thread, RowReader& reader, const RowChunk& chunk, Accumulator& accumulator) {
  for (const BlockRowRange& run : chunk) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* rows = reader.Next()) {
      if (thread.MustStop()) return {};
      if (rows->Size() > 0) RETURN_IF_FAILED(AddBatch(accumulator, *rows));
    }
  }
  return {};
}

// Runs the pass of this process, then merges the results of all processes. Collective.
template <typename Accumulator, typename Pass>
Status RunOnAllProcesses(RequestContext& ccx, Accumulator& total, Pass pass) {
  const Status mine = AttemptCollective(ccx.Grid(), pass);
  if constexpr (requires { &Accumulator::MergeOver; }) {
    return ReportAgreed(ccx, mine, total.MergeOver(ccx.Grid(), mine));
  } else {
    return ReconcileStatus(ccx, mine);
  }
}

// Base class of scans: the row chunks and the threads that process them.
class ScanBase {
 public:
  // Scans the rows that the request sees in all processes, of its own table or of `itsVisible`. Neither may
  // change until the last pass.
  explicit ScanBase(RequestContext& request, ChunkSizes itsSizes = {})
      : ScanBase(request, request.visible, itsSizes) {}
  ScanBase(RequestContext& request, const VisibleTable& itsVisible, ChunkSizes itsSizes = {})
      : ccx(&request), visible(&itsVisible), sizes(itsSizes), pool(request.Threads()) {}
  // Scans any rows of this process.
  ScanBase(ThreadPool& threads, const RowSource& rows, ChunkSizes itsSizes = {})
      : ScanBase(threads, rows, SplitIntoChunks(rows, itsSizes)) {}
  ScanBase(ThreadPool& threads, const RowSource& rows, std::vector<RowChunk> itsChunks)
      : pool(threads), source(rows), chunks(std::move(itsChunks)) {}

 protected:
  // Calls `add(thread, chunk, part)` for each chunk. Collective for the rows of a request.
  template <typename Accumulator, typename Add>
  Status Run(Accumulator& total, Add add) {
    if (!ccx) return RunChunks(pool, chunks.size(), total, add);
    return RunOnAllProcesses(*ccx, total, [&]() -> Status {
      if (chunks.empty()) RETURN_IF_FAILED(OpenRows());
      return RunChunks(pool, chunks.size(), total, add);
    });
  }

  std::size_t MaxChunks() const { return chunks.empty() ? sizes.maxChunks : chunks.size(); }

 private:
  Status OpenRows();

  RequestContext* const ccx = nullptr;
  const VisibleTable* const visible = nullptr;
  const ChunkSizes sizes{};

 protected:
  ThreadPool& pool;
  RowSource source;
  std::vector<RowChunk> chunks;
};

// Scans rows in their stored form.
class RowScan : ScanBase {
 public:
  using ScanBase::ScanBase;

  template <typename Accumulator>
  Status Run(Accumulator& total) {
    return ScanBase::Run(total, [this](PoolThread& thread, std::size_t chunk, Accumulator& part) {
      return AddRows(thread, readers.Of(thread, source), chunks[chunk], part);
    });
  }

 private:
  PerThread<RowReader> readers{pool};
};

// Runs a single pass.
template <typename Accumulator>
Status ScanRows(ThreadPool& pool, const RowSource& source, Accumulator& total) {
  return RowScan(pool, source).Run(total);
}
template <typename Accumulator>
Status ScanRows(RequestContext& ccx, Accumulator& total) {
  return RowScan(ccx).Run(total);
}

// Counts the rows that the request sees in all processes. Collective.
Status CountRows(RequestContext& ccx, std::int64_t& rows);

}  // namespace zolt
