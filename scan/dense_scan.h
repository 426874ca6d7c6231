// Scans for algorithms that read a few columns of the same rows repeatedly. The first pass gathers the
// columns into a column-wise cache, with the WHERE clause and computed columns applied; rows that exceed the
// memory limit are read again in each pass. Accumulators see no difference:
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

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "scan/scan.h"
#include "tables/memory.h"
#include "tables/reserved_memory.h"

namespace zolt {

// What a scan gathers from each row.
struct DenseColumns {
  // Determines the level or group of each row: kNoLevel if it has none.
  using LevelFinder = std::function<void(const SelectedRows& rows, std::uint32_t* levels)>;
  static constexpr std::uint32_t kNoLevel = 0xFFFFFFFF;

  // Additional numbers and levels that the algorithm derives from each row, stored column by column,
  // SelectedRows::kMost values apart.
  struct Finder {
    std::size_t numbers = 0, levels = 0;
    std::function<void(const SelectedRows& rows, double* numbers, std::uint32_t* levels)> find{};
  };

  std::vector<ValueLocation> numbers;  // including weights
  std::vector<LevelFinder> levels{};   // each thread has its own copies, also of the finder
  bool onlyComplete = false;           // skips rows that lack a number or a level
  Finder further{};                    // its columns follow those above

  std::size_t Numbers() const { return numbers.size() + further.numbers; }
  std::size_t Levels() const { return levels.size() + further.levels; }
};

// A batch of rows, stored column by column.
class DenseRows {
 public:
  static constexpr std::size_t kMost = SelectedRows::kMost;

  std::size_t Size() const { return size; }
  const double* Column(std::size_t i) const { return numbers + i * stride; }
  std::size_t Stride() const { return stride; }  // distance between consecutive columns
  const std::uint32_t* Levels(std::size_t i) const { return levels + i * stride; }
  // The row's number within the process, by which algorithms store their data about it.
  std::int64_t Number(std::size_t i) const { return rows[i]; }

 private:
  friend class DenseReader;
  friend class DenseRowCache;

  static std::size_t Bytes(const DenseColumns& columns, std::size_t rows);
  DenseRows(const DenseColumns& columns, std::size_t mostRows, std::byte* memory);

  double* numbers;
  std::int64_t* rows;
  std::uint32_t* levels;
  std::size_t stride;
  std::size_t size = 0;
};

// Gathers rows for one thread.
class DenseReader {
 public:
  DenseReader(const RowSource& source, const DenseColumns& itsColumns);

  void Open(const RowChunk& chunk);
  // Reads the next batch: kMost rows, or fewer in the last one; then an empty one.
  Status Next(PoolThread& thread);
  const DenseRows& Rows() const { return batch; }

 private:
  Status NextSource(PoolThread& thread);
  void Take(std::size_t count);
  void DropIncomplete(std::size_t begin);

  const DenseColumns columns;
  RowReader reader;
  std::span<const BlockRowRange> runs;  // not read yet
  const SelectedRows* source = nullptr;
  std::size_t taken = 0;              // rows of `source` that have been copied
  std::vector<std::uint32_t> levels;  // levels of the rows in `source`, column by column
  std::vector<double> found;          // the additional numbers, likewise
  std::vector<std::byte> memory;
  DenseRows batch;
};

// The cached rows of one chunk.
struct CachedDenseRows {
  std::vector<DenseRows> batches;
  bool isComplete = false;
  bool isTooLarge = false;  // exceeds the memory limit, so every pass reads the rows
};

// Stores the cached rows of one thread. Columns are contiguous across batches and chunks, so that the
// processor can prefetch them.
class DenseRowCache {
 public:
  // Begins a chunk; all rows are added to it until the next call.
  void BeginChunk();
  // Discards the whole chunk if the rows exceed the memory limit. All threads use the same `reserved`.
  void Add(const DenseColumns& columns, const DenseRows& rows, const MemoryLimit& limit,
           ReservedMemory& reserved, CachedDenseRows& chunk);

 private:
  // Memory for the rows of several batches.
  struct Area {
    RowMemory memory;
    DenseRows rows;
    std::size_t most;  // capacity in rows
  };
  bool AllocateArea(const DenseColumns& columns, std::size_t count, const MemoryLimit& limit,
                    ReservedMemory& reserved);

  std::vector<Area> areas;
  // Number of areas before this chunk, and of rows in the last of them.
  std::size_t areasBefore = 0, rowsBefore = 0;
};

// Scans these columns repeatedly; see above.
class DenseScan : ScanBase {
 public:
  // `rows` are the constructor arguments of Passes.
  template <typename... Rows>
  explicit DenseScan(DenseColumns itsColumns, Rows&&... rows)
      : ScanBase(std::forward<Rows>(rows)...), columns(std::move(itsColumns)) {}

  template <typename Accumulator>
  Status Run(Accumulator& total) {
    const auto add = [this](PoolThread& thread, std::size_t chunk, Accumulator& part) {
      return cachedRows[chunk].isComplete ? AddCached(thread, chunk, part) : ReadAndAdd(thread, chunk, part);
    };
    const Status status = ScanBase::Run(total, add);
    reserved.Release();
    return status;
  }

 private:
  template <typename Accumulator>
  Status AddCached(PoolThread& thread, std::size_t chunk, Accumulator& part) {
    constexpr std::size_t kBatchesPerCheck = 16;
    const std::vector<DenseRows>& batches = cachedRows[chunk].batches;
    for (std::size_t i = 0; i < batches.size(); ++i) {
      if (i % kBatchesPerCheck == 0 && thread.MustStop()) return {};
      RETURN_IF_FAILED(AddBatch(part, batches[i]));
    }
    return {};
  }

  template <typename Accumulator>
  Status ReadAndAdd(PoolThread& thread, std::size_t chunk, Accumulator& part) {
    DenseReader& reader = readers.Of(thread, source, columns);
    DenseRowCache& cache = caches.Of(thread);
    CachedDenseRows& mine = cachedRows[chunk];
    mine.batches.clear();  // left by a failed pass
    cache.BeginChunk();
    reader.Open(chunks[chunk]);
    for (;;) {
      RETURN_IF_FAILED(reader.Next(thread));
      if (thread.MustStop()) return {};
      if (reader.Rows().Size() == 0) break;
      RETURN_IF_FAILED(AddBatch(part, reader.Rows()));
      if (!mine.isTooLarge) cache.Add(columns, reader.Rows(), source.file->Limit(), reserved, mine);
    }
    mine.isComplete = !mine.isTooLarge;
    return {};
  }

  const DenseColumns columns;
  PerThread<DenseReader> readers{pool};
  PerThread<DenseRowCache> caches{pool};
  std::vector<CachedDenseRows> cachedRows{MaxChunks()};
  ReservedMemory reserved{ReservedMemory::Purpose::Cache};
};

}  // namespace zolt
