// Computed columns: programs that compute columns from the other columns of a row, and their cached values.
//
// Values are stored for each block of rows, so a table that gains or loses blocks keeps the values of the
// others. Each row has slots of 8 bytes; a column that begins in slot s has the offset -(s + 1).
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "row_language/row_programs.h"
#include "row_language/where.h"
#include "runtime/varlist/varlist.h"
#include "tables/file.h"

namespace zolt {

// A program that computes one or more columns.
struct Formula {
  std::vector<Text> names;  // of the columns that the program computes
  Text program;
};

// The values of the computed columns for the rows of a file.
class ComputedValues {
 public:
  ComputedValues(const std::shared_ptr<const TableFile>& itsRows, std::size_t bytesPerRow)
      : rows(itsRows), rowLength(bytesPerRow) {}

  bool BelongTo(const std::shared_ptr<const TableFile>& file) const { return rows.lock() == file; }
  std::size_t RowLength() const { return rowLength; }
  std::size_t StoredBytes() const { return storedBytes; }

  // Values of the block, starting with the first row; null if there are none.
  char* Of(const std::shared_ptr<const FileBlock>& block) const;
  // Number of rows in the block that have values, from the first row on.
  std::int64_t RowsOf(const FileBlock& block) const;
  // Copies existing values of a block from another object and allocates memory for the rest. Returns the
  // number of rows that have values.
  std::int64_t Add(const std::shared_ptr<const FileBlock>& block, const ComputedValues* other = nullptr);

 private:
  struct Values {
    RowMemory memory;
    std::int64_t rows;  // number of rows with values
  };
  void Store(const FileBlock& block, Values values);

  const std::weak_ptr<const TableFile> rows;
  const std::size_t rowLength;
  std::size_t storedBytes = 0;
  // The key is the memory of the rows. If rows are appended to a block, the new block shares this memory.
  // Within a file no two blocks do.
  std::map<std::weak_ptr<const void>, Values, std::owner_less<>> blocks;
};

// Columns that are compiled to a single program. Immutable, like the table that owns it.
struct ComputedColumns {
  std::vector<Formula> formulas;
  // Columns that clauses and actions can use: those of the table, then those of the request.
  std::shared_ptr<const qjVarList> columns;
  std::unique_ptr<ProgramCompiler> program;  // already compiled
  std::string start;                         // initial values of a row, before the program runs

  // For the columns of a request: the computed columns of its table, whose values come first in each row, and
  // the filter for visible rows; null: all.
  std::shared_ptr<const ComputedColumns> ofTable;
  std::shared_ptr<const WhereClause> visible;

  std::size_t RowLength() const { return start.size(); }
  // Initializes `values` for the rows: with the values of the table's computed columns and the initial values
  // of the program.
  void InitializeRows(const RowBatch& rows, char* values) const;

  // The cached values of the last computation, or null.
  std::shared_ptr<const ComputedValues> CachedValues() const;
  void Store(std::shared_ptr<const ComputedValues> values) const;

 private:
  mutable std::mutex lock;
  mutable std::shared_ptr<const ComputedValues> latest;
};

}  // namespace zolt
