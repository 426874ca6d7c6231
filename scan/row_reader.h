// Reads the rows of a pass in batches of up to 256, from plain or compressed blocks, without rows that are
// deleted or excluded by the WHERE clause.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "row_language/where.h"
#include "scan/batch_columns.h"
#include "tables/columns/computed.h"
#include "tables/file.h"

namespace zolt {

// The rows of one pass in this process. OpenVisibleRows provides those of a request.
struct RowSource {
  const TableFile* file = nullptr;                      // null if this process has no rows
  const WhereClause* where = nullptr;                   // null selects all rows
  std::shared_ptr<const ComputedValues> computed = {};  // null without computed columns
  // Columns that each reader computes on the fly. They follow those in `computed`.
  const ComputedColumns* fresh = nullptr;
};

// Consecutive rows of a block, which one thread reads.
struct BlockRowRange {
  const TableFile::Place* place;
  std::int64_t begin;  // from the beginning of the block
  std::int64_t end;
};

// The rows of one chunk, in reading order.
using RowChunk = std::vector<BlockRowRange>;
std::size_t RowsIn(const RowChunk& chunk);

// Divides the rows evenly into chunks, in table order. Compressed blocks aren't split.
std::vector<RowChunk> DivideRowsEvenly(const RowSource& source, std::size_t chunkCount);

// Chunk sizes for threads that take one chunk after the other.
struct ChunkSizes {
  std::int64_t leastRows = 4096;  // rows per chunk; use fewer if a row needs much computation
  std::size_t maxChunks = 128;    // use fewer if the state of a chunk is large or slow to merge
};
// Splits the rows into chunks, independently of the number of threads.
std::vector<RowChunk> SplitIntoChunks(const RowSource& source, ChunkSizes sizes = {});

// Splits blocks into ranges of 1 MiB for parallel copying. Compressed blocks aren't split.
std::vector<BlockRowRange> SplitBlocks(const TableFile& file);

// The selected rows of a batch of consecutive rows, read in place.
class SelectedRows : public RowBatch {
 public:
  static constexpr std::size_t kMost = 256;  // most batches of this size fit the L1 cache

  std::size_t Size() const { return size; }
  const char* Row(std::size_t i) const { return first + Place(i) * rowLength; }
  const char* Computed(std::size_t i) const { return computed + Place(i) * computedLength; }
  std::int64_t Number(std::size_t i) const { return number + static_cast<std::int64_t>(Place(i)); }
  // The row's number in the whole grid.
  std::int64_t GlobalRowNumber(std::size_t i) const {
    return firstAmongAll + static_cast<std::int64_t>(Place(i));
  }
  std::size_t Place(std::size_t i) const { return selected ? selected[i] : i; }  // relative to `first`

  // Dictionary codes of a column, if it is known to have few distinct values; indexed by Place().
  ColumnCodes Codes(const ValueLocation& column) const {
    return columns ? columns->FindCodes(column) : ColumnCodes();
  }

  // Dictionary codes of a column, if it is known to have few distinct numbers; indexed by Place().
  DictionaryNumbers Few(const ValueLocation& column) const {
    return columns ? columns->FindDictionary(column) : DictionaryNumbers();
  }

  // Copies a numeric column to `values`, which has space for kMost numbers.
  void Gather(const ValueLocation& column, double* values) const { Gather(column, 0, size, values); }
  // Copies `many` numbers, beginning with row `begin`.
  void Gather(const ValueLocation& column, std::size_t begin, std::size_t many, double* values) const;
  // Returns the numbers in place if they are contiguous, else copies them to `buffer`.
  std::span<const double> Numbers(const ValueLocation& column, double* buffer) const;
  // Copies whole rows contiguously; returns the end of the last one.
  std::byte* Copy(std::byte* target) const;

  // Selects rows by their index in this batch. `buffer` must live as long as the result.
  SelectedRows Choose(std::span<const std::uint16_t> rows, std::uint16_t* buffer) const;

 private:
  friend class RowReader;

  // Decodes dictionary codes, which reads less memory. Returns false for columns without them.
  bool GatherFromDictionary(const ValueLocation& column, std::size_t begin, std::size_t many,
                            double* values) const;

  std::size_t size = 0;
  const std::uint16_t* selected = nullptr;  // null if all rows are selected
  std::int64_t number = 0;                  // of the first row, within the process
  std::int64_t firstAmongAll = 0;
  BatchColumns* columns = nullptr;
};

// For use by one thread.
class RowReader {
 public:
  explicit RowReader(const RowSource& rows);

  Status Open(const BlockRowRange& run);
  // The next batch of the range, possibly without selected rows; null at the end. Valid until the next call.
  const SelectedRows* Next();

 private:
  void ComputeFresh();
  void DropDeleted();

  const RowSource source;
  const std::unique_ptr<WhereProgram> where;
  const std::unique_ptr<RowProgram> program;  // for source.fresh
  std::vector<char> freshValues;
  const char* cached = nullptr;    // values in source.computed
  const RowMark* marks = nullptr;  // null if no row is deleted
  BlockReader blocks;
  BatchColumns columns;
  SelectedRows batch;
  std::size_t left = 0;
  std::array<std::uint16_t, SelectedRows::kMost> live;
};

}  // namespace zolt
