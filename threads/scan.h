// A pass over the rows of a table. What is done with them is an accumulator:
//
//   struct CountRows {
//     std::int64_t rows = 0;
//     void Add(const SelectedRows& batch) { rows += batch.Size(); }
//     void Merge(const CountRows& other) { rows += other.rows; }
//   };
//
//   CountRows total;
//   Status status = RowScan(pool, source).Run(total);
//
// Each worker fills a copy of its own from its share of the rows; the copies are merged in the order of the
// rows. Add may return a status, whose failure ends the pass.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>
#include <vector>

#include "threads/pool.h"
#include "threads/row_reader.h"

namespace zolt {

// Several passes over the same rows: every worker gets the same ones each time.
class RowScan {
 public:
  // On as many workers as are worth their while; on `workers` where a row is much work.
  RowScan(WorkerPool& pool, const RowSource& source, std::size_t workers = 0);
  RowScan(WorkerPool& pool, const RowSource& source, std::vector<Share> shares);

  // `total` is empty; it is what each worker begins with and, if nothing failed, what they have found
  // together.
  template <typename Accumulator>
  Status Run(Accumulator& total) {
    PerWorker<Accumulator> parts(pool);
    RETURN_IF_FAILED(ForEachWorker([&](Worker& worker) { return Fill(worker, parts.Of(worker, total)); }));
    parts.ForEach([&](const Accumulator& part) { total.Merge(part); });
    return {};
  }

  // The parts stay with the workers.
  template <typename Accumulator>
  Status Run(PerWorker<Accumulator>& parts) {
    return ForEachWorker([&](Worker& worker) { return Fill(worker, parts.Of(worker)); });
  }

 private:
  Status ForEachWorker(const WorkerPool::Task& task) { return pool.Run(shares.size(), task); }

  template <typename Accumulator>
  Status Fill(Worker& worker, Accumulator& accumulator) {
    for (const RowRun& run : shares[worker.Index()]) {
      RowReader& reader = readers.Of(worker, source);
      RETURN_IF_FAILED(reader.Open(run));
      while (const SelectedRows* rows = reader.Next()) {
        if (worker.MustStop()) return {};
        if (rows->Size() != 0) RETURN_IF_FAILED(Add(accumulator, *rows));
      }
    }
    return {};
  }

  template <typename Accumulator>
  static Status Add(Accumulator& accumulator, const SelectedRows& rows) {
    if constexpr (std::is_void_v<decltype(accumulator.Add(rows))>) {
      return accumulator.Add(rows), Status();
    } else {
      return accumulator.Add(rows);
    }
  }

  WorkerPool& pool;
  const RowSource source;
  const std::vector<Share> shares;
  PerWorker<RowReader> readers;
};

}  // namespace zolt
