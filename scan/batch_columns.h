// Finds the columns that lie beside the block from which a reader takes its rows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "host/api/where.h"
#include "tables/file.h"

namespace zolt {

// Codes of a column for the rows of a batch, from the first one on.
struct ColumnCodes {
  const BlockColumn::Code* first = nullptr;  // null: there are none
  std::size_t count = 0;                     // of different codes, all of them less
  std::uint64_t column = 0;                  // within which they mean the same
};

// Few different numbers, a byte for each of those of a batch.
struct FewNumbers {
  const std::uint8_t* codes = nullptr;  // null: they aren't known to be few
  const double* numbers = nullptr;      // by their codes
  bool areSmall = false;                // see BlockColumn
};

// Serves one thread. What it has found in a block it keeps until the next one is opened.
class BatchColumns final : public ColumnsBeside {
 public:
  explicit BatchColumns(const MemoryLimit& itsLimit) : limit(itsLimit) {}

  // The next batch begins at row `begin` of the block. Compressed blocks have no columns: whoever packs rows
  // wants the room.
  void Open(const FileBlock& block, const PlainRows& rows, std::size_t begin);
  void NextBatch(std::size_t count) {
    batchBegin = batchEnd;
    batchEnd += count;
    areFew = false;
  }
  // From now on so many rows of the batch are read.
  void Choose(std::size_t count) {
    constexpr std::size_t kGap = 32;  // rows: most of what stands between them needn't come from memory
    areFew = count * kGap < batchEnd - batchBegin;
  }

  const char* Find(const ValuePlace& column) override;
  ValueRanks FindRanks(const ValuePlace& column) override;
  ColumnCodes FindCodes(const ValuePlace& column);
  FewNumbers FindFew(const ValuePlace& column);

 private:
  // What is known of a column for some rows of the block.
  struct Known {
    std::size_t length;  // of its values
    std::shared_ptr<BlockColumn> column{};
    std::uint64_t opening = 0;  // that it is known since
    std::size_t begin = 0, end = 0;
    const char* first = nullptr;    // null: their values are in the rows only
    std::size_t fetched = 0;        // the row up to which others are on their way from memory
    std::vector<double> numbers{};  // what the codes of a batch stand for
    std::size_t numbersEnd = 0;     // of that batch
  };

  Known* Find(const ValuePlace& column, BlockColumn::Form form);
  const char* FindValues(const ValuePlace& column);
  const char* ReadFew(const ValuePlace& column);
  const char* ValuesAtHand(const ValuePlace& column) const;
  template <typename ValueOf>
  void CompareWithRows(const ValuePlace& column, ValueOf valueOf) const;
  void Look(const BlockColumn::Place& place, Known& known);

  const MemoryLimit limit;
  const FileBlock* block = nullptr;  // null: one without columns
  PlainRows rows;
  std::uint64_t openings = 0;
  std::size_t batchBegin = 0, batchEnd = 0;
  bool areFew = false;
  std::vector<std::uint16_t> places[BlockColumn::kForms];  // by offset in the row, from 1 on
  std::vector<Known> found[BlockColumn::kForms];
};

}  // namespace zolt
