// Columns that programs work out from the other columns of each row, and what they have worked out.
//
// Values stand beside the blocks of rows that they belong to, so a table that grows or loses blocks keeps
// those of the others. In each row they lie in slots of 8 bytes; the offset of a column that begins in slot s
// is -(s + 1).
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/api/row_programs.h"
#include "host/api/where.h"
#include "runtime/varlist/varlist.h"
#include "tables/file.h"

namespace zolt {

struct Formula {
  std::vector<Text> names;  // of the columns that the program works out
  Text program;
};

class ComputedValues {
 public:
  ComputedValues(const std::shared_ptr<const TableFile>& itsRows, std::size_t bytesPerRow)
      : rows(itsRows), rowLength(bytesPerRow) {}

  bool AreOf(const std::shared_ptr<const TableFile>& file) const { return rows.lock() == file; }
  std::size_t RowLength() const { return rowLength; }
  std::size_t StoredBytes() const { return storedBytes; }

  // Those of the first row of a block; null when it has none.
  char* Of(const std::shared_ptr<const FileBlock>& block) const;
  // How many rows of a block have values, from the first on.
  std::int64_t RowsOf(const FileBlock& block) const;
  // Takes the values of a block from another object, as far as it has them, and makes room for the rest.
  // Tells how many rows have theirs.
  std::int64_t Add(const std::shared_ptr<const FileBlock>& block, const ComputedValues* other = nullptr);

 private:
  struct Values {
    RowMemory memory;
    std::int64_t rows;  // that have theirs
  };
  void Keep(const FileBlock& block, Values values);

  const std::weak_ptr<const TableFile> rows;
  const std::size_t rowLength;
  std::size_t storedBytes = 0;
  // By the memory of the rows, which a block shares with the longer one that takes its place. No other block
  // of the same file has it.
  std::map<std::weak_ptr<const void>, Values, std::owner_less<>> blocks;
};

// All that has been compiled into one program. Never changes, like the table that has it.
struct ComputedColumns {
  std::vector<Formula> formulas;
  // What clauses and actions may name: the columns of the table, then those that only the request has.
  std::shared_ptr<const qjVarList> columns;
  std::unique_ptr<ProgramCompiler> program;  // has done its work
  std::string start;                         // the values of a row before the program runs

  // For columns of a request: those of its table, whose values come first in each row, and the rows that it
  // may see; null for all.
  std::shared_ptr<const ComputedColumns> kept;
  std::shared_ptr<const WhereClause> visible;

  std::size_t RowLength() const { return start.size(); }
  // Fills `values` for the rows with what the table keeps and what the program begins with.
  void StartRows(const RowBatch& rows, char* values) const;

  // The values that were worked out last, for whoever needs them next. Null at first.
  std::shared_ptr<const ComputedValues> Latest() const;
  void Keep(std::shared_ptr<const ComputedValues> values) const;

 private:
  mutable std::mutex lock;
  mutable std::shared_ptr<const ComputedValues> latest;
};

}  // namespace zolt
