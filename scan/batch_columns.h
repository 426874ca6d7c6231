// Column-wise copies of row blocks, as seen by a reader that processes the rows in batches.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "row_language/where.h"
#include "tables/file.h"

namespace zolt {

// Dictionary codes of a column for the rows of a batch, beginning with the first row.
struct ColumnCodes {
  const CachedColumn::Code* first = nullptr;  // null if the column has no dictionary
  std::size_t count = 0;                      // number of distinct codes; all codes are smaller
  std::uint64_t column = 0;                   // codes are comparable only within the column of this number
};

// A column with few distinct numbers: one byte per row of the batch refers to a dictionary.
struct DictionaryNumbers {
  const std::uint8_t* codes = nullptr;  // null if the column isn't known to have few distinct numbers
  const double* numbers = nullptr;      // the dictionary, indexed by code
  bool areSmall = false;                // see CachedColumn
};

// Finds the column-wise copies of one block at a time. For use by one thread.
class BatchColumns final : public DenseColumnSource {
 public:
  explicit BatchColumns(const MemoryLimit& itsLimit) : limit(itsLimit) {}

  // Opens a block; the next batch begins at its row `begin`. Compressed blocks have no column copies, because
  // they were compressed to save memory.
  void Open(const FileBlock& block, const PlainRows& rows, std::size_t begin);
  void NextBatch(std::size_t count) {
    batchBegin = batchEnd;
    batchEnd += count;
    areFew = false;
  }
  // Announces how many rows of the batch will be read.
  void Choose(std::size_t count) {
    // With larger gaps between the rows, prefetching would load mostly unused values.
    constexpr std::size_t kGap = 32;
    areFew = count * kGap < batchEnd - batchBegin;
  }

  // The values of the current batch in different forms. The result is empty if there is no copy of this form.
  const char* Find(const ValueLocation& column) override;
  ValueRanks FindRanks(const ValueLocation& column) override;
  ColumnCodes FindCodes(const ValueLocation& column);
  DictionaryNumbers FindDictionary(const ValueLocation& column);

 private:
  // A cached lookup of a column for a range of rows of the block.
  struct BatchColumn {
    std::size_t length;  // length of a value
    std::shared_ptr<CachedColumn> column{};
    std::uint64_t opening = 0;  // the value of `openings` when the column was looked up
    std::size_t begin = 0, end = 0;
    const char* first = nullptr;    // null if the values exist only in the rows
    std::size_t fetched = 0;        // end of the rows whose values have been prefetched
    std::vector<double> numbers{};  // decoded numbers of the current batch
    std::size_t numbersEnd = 0;     // end of that batch
  };

  BatchColumn* Find(const ValueLocation& column, CachedColumn::Form form);
  const char* FindValues(const ValueLocation& column);
  const char* DecodeNumbers(const ValueLocation& column);
  const char* RecentlyReadValues(const ValueLocation& column) const;
  template <typename ValueOf>
  void CompareWithRows(const ValueLocation& column, ValueOf valueOf) const;
  void Refresh(const CachedColumn::Place& place, BatchColumn& known);

  const MemoryLimit limit;
  const FileBlock* block = nullptr;  // null if the block has no column copies
  PlainRows rows;
  std::uint64_t openings = 0;
  std::size_t batchBegin = 0, batchEnd = 0;
  bool areFew = false;
  // Index into `found` plus 1, by the column's offset in the row.
  std::vector<std::uint16_t> places[CachedColumn::kForms];
  std::vector<BatchColumn> found[CachedColumn::kForms];
};

}  // namespace zolt
