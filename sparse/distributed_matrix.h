// A sparse matrix distributed by rows over the processes of a grid, for passes that give the same result as
// in a single process. Each process begins with some of the entries and receives the rows of its chunks.
//
//   DistributedMatrix<double> matrix;
//   // `mine` contains rows from `first` on, of `total`.
//   RETURN_IF_FAILED(matrix.Distribute(tasks, mine, first, total));
//   RETURN_IF_FAILED(matrix.Run(tasks, squares));
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "scan/task_group.h"
#include "sparse/sparse_matrix.h"

namespace zolt {

template <typename Value>
class DistributedMatrix {
 public:
  // Several processes may have entries of the same row; they are joined in rank order. A single process uses
  // `mine` in place. For load balancing, each row counts as `rowCost` additional entries. Must be called
  // within TaskGroup::Do, like the following functions.
  Status Distribute(const TaskGroup& tasks, const SparseMatrix<Value>& mine, std::uint32_t first,
                    std::uint32_t total, std::size_t rowCost = 0) {
    RETURN_IF_FAILED(Cut(tasks, mine, first, total, rowCost));
    if (!tasks.IsAlone()) return ReceiveRows(tasks, mine, first);
    all = &mine;
    return {};
  }
  // Distributes the rows like those of another matrix. `mine` may be empty.
  Status DistributeLike(const TaskGroup& tasks, const DistributedMatrix& other,
                        const SparseMatrix<Value>& mine, std::uint32_t first) {
    cuts = other.cuts;
    begins = other.begins;
    if (!tasks.IsAlone()) return ReceiveRows(tasks, mine, first);
    all = &mine;
    if (mine.Rows() == 0) cuts = {0, 0};
    return {};
  }

  std::uint32_t Rows() const { return cuts.back(); }
  // Begin of each process's rows, followed by the end.
  const std::vector<std::size_t>& Begins() const { return begins; }
  // First row and end of the rows of this process.
  std::uint32_t First() const { return firstRow; }
  std::uint32_t End() const { return all ? all->Rows() : firstRow + ownRows.Rows(); }
  // A row of this process.
  SparseRow<Value> operator[](std::uint32_t row) const { return (all ? *all : ownRows)[row - firstRow]; }

  // Like SparseMatrix::Run.
  template <typename Accumulator>
  Status Run(const TaskGroup& tasks, Accumulator& total) const {
    return tasks.RunChunks(cuts.size() - 1, total,
                           [&](PoolThread& thread, std::size_t chunk, Accumulator& part) -> Status {
                             for (std::uint32_t row = cuts[chunk]; row < cuts[chunk + 1]; ++row) {
                               if (row % 1024 == 0 && thread.MustStop()) return {};
                               part.Add(row, (*this)[row]);
                             }
                             return {};
                           });
  }
  // Shares `width` numbers per row, computed in a pass, with all processes.
  void ShareResults(const TaskGroup& tasks, std::span<double> numbers, std::size_t width) const {
    tasks.ShareResults(cuts.size() - 1, numbers, [&](std::size_t chunk) { return cuts[chunk] * width; });
  }

 private:
  // The first entry of a row within `mine`, whose rows begin with `first`.
  static std::size_t BeginOf(const SparseMatrix<Value>& mine, std::size_t first, std::size_t row) {
    return mine.BeginOf(static_cast<std::uint32_t>(std::clamp(row, first, first + mine.Rows()) - first));
  }

  // Splits all rows into the same chunks as a single process would.
  Status Cut(const TaskGroup& tasks, const SparseMatrix<Value>& mine, std::uint32_t first,
             std::uint32_t total, std::size_t rowCost) {
    // Number of entries before a row: first those of this process, after merging those of all.
    struct Place {
      std::size_t begin;
      void Merge(const Place& other) { begin += other.begin; }
    };
    constexpr std::size_t kAtOnce = std::size_t{1} << 16;
    std::vector<std::size_t> ofRows;
    ReserveMemory(ofRows, std::size_t{total} + 1);
    for (std::vector<Place> places; ofRows.size() <= total; places.clear()) {
      for (std::size_t row = ofRows.size(); row <= total && places.size() < kAtOnce; ++row) {
        places.push_back({BeginOf(mine, first, row)});
      }
      RETURN_IF_FAILED(tasks.Agree());
      tasks.Merge(std::span(places));
      for (const Place& place : places) ofRows.push_back(place.begin + ofRows.size() * rowCost);
    }
    cuts = SplitEvenly(ofRows);
    begins.clear();
    for (int i = 0; i <= tasks.Size(); ++i) begins.push_back(cuts[tasks.BeginOf(i, cuts.size() - 1)]);
    return {};
  }

  // Half-open range of the records that are sent to one process.
  struct Range {
    std::size_t begin, end;
  };
  template <typename Record>
  using FromEach = std::vector<std::vector<Record>>;

  // Receives the rows of this process's chunks from all processes that have entries of them, a few chunks at
  // a time.
  Status ReceiveRows(const TaskGroup& tasks, const SparseMatrix<Value>& mine, std::uint32_t first) {
    constexpr std::size_t kChunksPerRound = 8;
    const auto size = static_cast<std::size_t>(tasks.Size()), rank = static_cast<std::size_t>(tasks.Rank());
    FromEach<std::uint32_t> sizes, columns;
    FromEach<Value> values;
    RETURN_IF_FAILED(FetchSizes(tasks, mine, first, sizes));
    firstRow = static_cast<std::uint32_t>(begins[rank]);
    AreaVector<std::size_t> ends{0};
    for (std::size_t row = 0; row < sizes[0].size(); ++row) {
      ends.push_back(ends.back());
      for (const auto& its : sizes) ends.back() += its[row];
    }
    const auto room = ownRows.Shape(std::move(ends), mine.Columns());
    const std::size_t chunks = cuts.size() - 1;
    for (std::size_t done = 0; done * size < chunks; done += kChunksPerRound) {
      const auto cutOf = [&](int process, std::size_t chunk) {
        return cuts[std::min(tasks.BeginOf(process, chunks) + chunk, tasks.BeginOf(process + 1, chunks))];
      };
      std::vector<Range> sent;
      for (int i = 0; i < tasks.Size(); ++i) {
        sent.push_back(
            {BeginOf(mine, first, cutOf(i, done)), BeginOf(mine, first, cutOf(i, done + kChunksPerRound))});
      }
      const std::uint32_t begin = cutOf(tasks.Rank(), done) - firstRow,
                          end = cutOf(tasks.Rank(), done + kChunksPerRound) - firstRow;
      std::vector<std::size_t> counts, next(size);
      for (const auto& its : sizes)
        counts.push_back(std::accumulate(its.data() + begin, its.data() + end, std::size_t{0}));
      RETURN_IF_FAILED(Exchange(tasks, mine.All().columns, sent, counts, columns));
      RETURN_IF_FAILED(Exchange(tasks, mine.All().values, sent, counts, values));
      for (std::size_t row = begin, place = ownRows.BeginOf(begin); row < end; ++row) {
        for (std::size_t i = 0; i < size; place += sizes[i][row], next[i] += sizes[i][row], ++i) {
          room.Put(place, {{columns[i].data() + next[i], sizes[i][row]},
                           {values[i].data() + next[i], sizes[i][row]}});
        }
      }
    }
    return {};
  }
  // Receives the number of entries that each process has of each row of this process.
  Status FetchSizes(const TaskGroup& tasks, const SparseMatrix<Value>& mine, std::uint32_t first,
                    FromEach<std::uint32_t>& received) const {
    std::vector<std::uint32_t> sizes(begins.back());
    for (std::size_t row = 0; row < sizes.size(); ++row) {
      sizes[row] = static_cast<std::uint32_t>(BeginOf(mine, first, row + 1) - BeginOf(mine, first, row));
    }
    std::vector<Range> sent;
    for (std::size_t i = 1; i < begins.size(); ++i) sent.push_back({begins[i - 1], begins[i]});
    const Range own = sent[static_cast<std::size_t>(tasks.Rank())];
    return Exchange<std::uint32_t>(tasks, sizes, sent, std::vector(sent.size(), own.end - own.begin),
                                   received);
  }

  // Sends a range of the records to each process; `counts` are the numbers of records to receive.
  template <typename Record>
  static Status Exchange(const TaskGroup& tasks, std::span<const Record> records,
                         const std::vector<Range>& sent, const std::vector<std::size_t>& counts,
                         FromEach<Record>& received) {
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    received.resize(counts.size());
    for (std::size_t i = 0; i < counts.size(); ++i) {
      out.push_back(std::as_bytes(records.subspan(sent[i].begin, sent[i].end - sent[i].begin)));
      CheckCapacity(received[i], counts[i]);
      received[i].resize(counts[i]);
      in.push_back(std::as_writable_bytes(std::span(received[i])));
    }
    return tasks.Exchange(out, in);
  }

  const SparseMatrix<Value>* all = nullptr;
  std::vector<std::uint32_t> cuts;  // begin of each chunk, then the end
  std::vector<std::size_t> begins;  // begin of each process's rows, then the end
  SparseMatrix<Value> ownRows;      // rows of this process, unless it uses `all`
  std::uint32_t firstRow = 0;
};

}  // namespace zolt
