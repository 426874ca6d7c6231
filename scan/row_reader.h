// Reads the rows of a pass, some hundred at a time: plain or compressed, without those that are deleted or
// that the WHERE clause refuses.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "host/api/where.h"
#include "scan/batch_columns.h"
#include "tables/columns/computed.h"
#include "tables/file.h"

namespace zolt {

// The rows of one pass on this process. Those of a request come from FindRows.
struct RowSource {
  const TableFile* file = nullptr;                      // null when this process holds no rows
  const WhereClause* where = nullptr;                   // null: all rows
  std::shared_ptr<const ComputedValues> computed = {};  // none when no column is computed
  // Columns that are worked out while the rows are read, for their readers alone: behind those in `computed`.
  const ComputedColumns* fresh = nullptr;
};

// Rows of a block that one worker reads.
struct RowRun {
  const TableFile::Place* place;
  std::int64_t begin;  // from the beginning of the block
  std::int64_t end;
};

// The rows of one worker, in the order in which it reads them.
using Share = std::vector<RowRun>;

// Deals the rows evenly, in their order; blocks that are compressed go as a whole.
std::vector<Share> DealRows(const RowSource& source, std::size_t workers);

// How finely rows are cut for threads that take one piece after the other.
struct Cut {
  std::int64_t leastRows = 4096;  // in a piece; fewer where a row is much work
  std::size_t mostPieces = 128;   // fewer where what is found in each takes much memory or long to merge
};
// Depends on the rows alone.
std::vector<Share> CutRows(const RowSource& source, Cut cut = {});

// For copies: a mebibyte at a time, so that threads share the work. Blocks that are compressed go as a whole.
std::vector<RowRun> CutBlocks(const TableFile& file);

// Some of the rows that lie one after another, in place.
class SelectedRows : public RowBatch {
 public:
  static constexpr std::size_t kMost = 256;  // with these, most rows stay in the nearest cache

  std::size_t Size() const { return size; }
  const char* Row(std::size_t i) const { return first + Place(i) * rowLength; }
  const char* Computed(std::size_t i) const { return computed + Place(i) * computedLength; }
  std::int64_t Number(std::size_t i) const { return number + static_cast<std::int64_t>(Place(i)); }
  // The same among the rows of all processes.
  std::int64_t NumberAmongAll(std::size_t i) const {
    return firstAmongAll + static_cast<std::int64_t>(Place(i));
  }
  std::size_t Place(std::size_t i) const { return selected ? selected[i] : i; }  // from `first` on

  // Of a column that has few different values, if it is known to. Their places are those of the rows.
  ColumnCodes Codes(const ValuePlace& column) const {
    return columns ? columns->FindCodes(column) : ColumnCodes();
  }

  // Of a column whose numbers are known to be few. Their places are those of the rows.
  FewNumbers Few(const ValuePlace& column) const { return columns ? columns->FindFew(column) : FewNumbers(); }

  // Copies a numeric column to `values`, which has room for kMost numbers.
  void Gather(const ValuePlace& column, double* values) const { Gather(column, 0, size, values); }
  // The same for so many rows from one of them on.
  void Gather(const ValuePlace& column, std::size_t begin, std::size_t many, double* values) const;
  // The same numbers for readers only: where they lie, if one lies right behind the other.
  std::span<const double> Numbers(const ValuePlace& column, double* room) const;
  // Copies whole rows, one behind the other; returns the end of the last one.
  std::byte* Copy(std::byte* target) const;

  // Some of these rows, by their numbers here. `room` is used as long as they are.
  SelectedRows Choose(std::span<const std::uint16_t> rows, std::uint16_t* room) const;

 private:
  friend class RowReader;

  // Where a byte stands for each number, less memory is read. False for other columns.
  bool GatherFew(const ValuePlace& column, std::size_t begin, std::size_t many, double* values) const;

  std::size_t size = 0;
  const std::uint16_t* selected = nullptr;  // places; null when all rows are
  std::int64_t number = 0;                  // of the first row, within the process
  std::int64_t firstAmongAll = 0;
  BatchColumns* columns = nullptr;
};

// Serves one thread.
class RowReader {
 public:
  explicit RowReader(const RowSource& rows);

  Status Open(const RowRun& run);
  // The next rows of the run, perhaps none of them selected; null after the last. Valid until the next call.
  const SelectedRows* Next();

 private:
  void ComputeFresh();
  void DropDeleted();

  const RowSource source;
  const std::unique_ptr<WhereProgram> where;
  const std::unique_ptr<RowProgram> program;  // of source.fresh
  std::vector<char> freshValues;
  const char* kept = nullptr;      // values in source.computed
  const RowMark* marks = nullptr;  // null: all rows are live
  BlockReader blocks;
  BatchColumns columns;
  SelectedRows batch;
  std::size_t left = 0;
  std::array<std::uint16_t, SelectedRows::kMost> live;
};

}  // namespace zolt
