// Passes for engines that come back to a few columns of the same rows. These are gathered once, with clause
// and computed columns applied, and kept as long as there is memory; rows that find no room are read again in
// each pass. Accumulators see no difference:
//
//   struct Products {
//     double sum = 0;
//     void Add(const DenseRows& rows) {
//       const double *x = rows.Column(0), *y = rows.Column(1);
//       for (std::size_t i = 0; i < rows.Size(); ++i) sum += x[i] * y[i];
//     }
//     void Merge(const Products& other) { sum += other.sum; }
//   };
//
//   DenseScan rows({.numbers = PlacesOf(columns)}, ccx);
//   RETURN_IF_FAILED(rows.Run(products));
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "scan/scan.h"
#include "tables/memory.h"

namespace zolt {

struct DenseColumns {
  // Tells what levels rows have in a column, or in which groups they are: kNoLevel for none.
  using LevelFinder = std::function<void(const SelectedRows& rows, std::uint32_t* levels)>;
  static constexpr std::uint32_t kNoLevel = 0xFFFFFFFF;

  // What rows have only in the eyes of an engine: further numbers and levels, column by column. Columns stand
  // SelectedRows::kMost apart.
  struct Finder {
    std::size_t numbers = 0, levels = 0;
    std::function<void(const SelectedRows& rows, double* numbers, std::uint32_t* levels)> find{};
  };

  std::vector<ValuePlace> numbers;    // a weight is a number like the others
  std::vector<LevelFinder> levels{};  // each worker has copies of its own, and of the finder
  bool onlyComplete = false;          // without rows that lack a number or a level
  Finder further{};                   // behind the others

  std::size_t Numbers() const { return numbers.size() + further.numbers; }
  std::size_t Levels() const { return levels.size() + further.levels; }
};

// Some rows, column by column.
class DenseRows {
 public:
  static constexpr std::size_t kMost = SelectedRows::kMost;

  std::size_t Size() const { return size; }
  const double* Column(std::size_t i) const { return numbers + i * stride; }
  std::size_t Stride() const { return stride; }  // from one column to the next
  const std::uint32_t* Levels(std::size_t i) const { return levels + i * stride; }
  // Of the row within the process: where an engine keeps what it knows about it.
  std::int64_t Number(std::size_t i) const { return rows[i]; }

 private:
  friend class DenseReader;
  friend class DenseMemory;

  static std::size_t Bytes(const DenseColumns& columns, std::size_t rows);
  DenseRows(const DenseColumns& columns, std::size_t mostRows, std::byte* memory);

  double* numbers;
  std::int64_t* rows;
  std::uint32_t* levels;
  std::size_t stride;
  std::size_t size = 0;
};

// Gathers rows for one worker.
class DenseReader {
 public:
  DenseReader(const RowSource& source, const DenseColumns& itsColumns);

  void Open(const Share& piece);
  // Finds the next rows: kMost of them but for the last; after these none.
  Status Next(Worker& worker);
  const DenseRows& Rows() const { return batch; }

 private:
  Status NextSource(Worker& worker);
  void Take(std::size_t count);
  void DropIncomplete(std::size_t begin);

  const DenseColumns columns;
  RowReader reader;
  std::span<const RowRun> runs;  // that are still to be read
  const SelectedRows* source = nullptr;
  std::size_t taken = 0;              // rows of the source
  std::vector<std::uint32_t> levels;  // of the rows of the source, column by column
  std::vector<double> found;          // the further numbers, too
  std::vector<std::byte> memory;
  DenseRows batch;
};

// The rows of one piece.
struct KeptDenseRows {
  std::vector<DenseRows> batches;
  bool isComplete = false;
  bool isTooLarge = false;
};

// Where a worker keeps rows. A column goes on from batch to batch and from piece to piece, so that processors
// can fetch it ahead.
class DenseMemory {
 public:
  // What is added from now on belongs to one piece.
  void BeginPiece();
  // Without room for the rows the whole piece goes. `taken` counts the bytes of all workers.
  void Add(const DenseColumns& columns, const DenseRows& rows, const MemoryLimit& limit,
           std::atomic<std::size_t>& taken, KeptDenseRows& piece);

 private:
  struct Area {
    RowMemory memory;
    DenseRows rows;
    std::size_t most;  // rows
  };
  bool AddArea(const DenseColumns& columns, std::size_t count, const MemoryLimit& limit,
               std::atomic<std::size_t>& taken);

  std::vector<Area> areas;
  std::size_t areasBefore = 0, rowsBefore = 0;  // the piece, in the last of these areas
};

class DenseScan : Passes {
 public:
  // `rows` are the arguments of Passes.
  template <typename... Rows>
  explicit DenseScan(DenseColumns itsColumns, Rows&&... rows)
      : Passes(std::forward<Rows>(rows)...), columns(std::move(itsColumns)) {}

  template <typename Accumulator>
  Status Run(Accumulator& total) {
    return Passes::Run(total, [this](Worker& worker, std::size_t piece, Accumulator& part) {
      return kept[piece].isComplete ? AddKept(worker, piece, part) : AddNew(worker, piece, part);
    });
  }

 private:
  template <typename Accumulator>
  Status AddKept(Worker& worker, std::size_t piece, Accumulator& part) {
    constexpr std::size_t kBatchesPerLook = 16;
    const std::vector<DenseRows>& batches = kept[piece].batches;
    for (std::size_t i = 0; i < batches.size(); ++i) {
      if (i % kBatchesPerLook == 0 && worker.MustStop()) return {};
      RETURN_IF_FAILED(AddBatch(part, batches[i]));
    }
    return {};
  }

  template <typename Accumulator>
  Status AddNew(Worker& worker, std::size_t piece, Accumulator& part) {
    DenseReader& reader = readers.Of(worker, source, columns);
    DenseMemory& memory = memories.Of(worker);
    KeptDenseRows& mine = kept[piece];
    mine.batches.clear();  // of a pass that has failed
    memory.BeginPiece();
    reader.Open(pieces[piece]);
    for (;;) {
      RETURN_IF_FAILED(reader.Next(worker));
      if (worker.MustStop()) return {};
      if (reader.Rows().Size() == 0) break;
      RETURN_IF_FAILED(AddBatch(part, reader.Rows()));
      if (!mine.isTooLarge) memory.Add(columns, reader.Rows(), source.file->Limit(), taken, mine);
    }
    mine.isComplete = !mine.isTooLarge;
    return {};
  }

  const DenseColumns columns;
  PerWorker<DenseReader> readers{pool};
  PerWorker<DenseMemory> memories{pool};
  std::vector<KeptDenseRows> kept{MostPieces()};
  std::atomic<std::size_t> taken = 0;
};

}  // namespace zolt
