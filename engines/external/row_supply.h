// Interfaces through which modules read rows: from the table itself, or over a connection to the server if
// the module runs in another process.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <span>

#include "runtime/process/agree.h"
#include "scan/row_reader.h"

namespace zolt {

// A batch of adjacent rows, valid until the next one is read.
struct ModuleRowBatch {
  std::size_t count = 0;
  const char* first = nullptr;
  std::size_t rowLength = 0;
  const char* computed = nullptr;
  std::size_t computedLength = 0;
  const SelectedRows* chosen = nullptr;  // null: all rows
};

// A sequence of rows, read in batches.
class RowSupply {
 public:
  virtual ~RowSupply() = default;
  virtual Status Next(ModuleRowBatch& rows) = 0;  // no rows after the last batch
  virtual Status Restart() = 0;
};

// The rows of one partition.
class PartitionRows {
 public:
  virtual ~PartitionRows() = default;
  virtual Status Open(std::unique_ptr<RowSupply>& rows) = 0;
};

// The partitions of the table, in order.
class PartitionSupply {
 public:
  virtual ~PartitionSupply() = default;
  virtual Status Next(std::unique_ptr<PartitionRows>& partition) = 0;  // null after the last one
};

// The row access of one thread of a module.
class ModuleRows {
 public:
  virtual ~ModuleRows() = default;
  virtual Status Open(std::unique_ptr<RowSupply>& rows) = 0;
  virtual Status Open(std::unique_ptr<PartitionSupply>& partitions) = 0;
  virtual Status Add(std::span<const std::byte> rows) = 0;  // to the output table
};

// Iterates over rows. Modules call this for each row, so the usual step is just a few additions.
class RowCursor {
 public:
  RowCursor(std::unique_ptr<RowSupply> itsSupply) : supply(std::move(itsSupply)) {}

  // Returns false after the last row or on failure.
  bool Next() { return Step() || Jump(); }
  // Advances to an adjacent row. Returns false if there is none; Next must be called then.
  bool Step() {
    if (--adjacentRows < 0) return false;
    row += rows.rowLength;
    computed += rows.computedLength;
    return true;
  }
  // Skips up to `most` adjacent rows, if rows have `length` bytes each. Returns their number.
  std::size_t SkipAdjacent(std::size_t length, std::size_t most) {
    if (rows.rowLength != length) return 0;
    const std::size_t count = std::min(static_cast<std::size_t>(adjacentRows), most);
    adjacentRows -= static_cast<std::ptrdiff_t>(count);
    row += count * rows.rowLength;
    computed += count * rows.computedLength;
    return count;
  }
  Status Outcome() const { return status; }
  Status Restart() {
    rows = {};
    adjacentRows = 0;
    return supply->Restart();
  }

  const char* Row() const { return row; }
  const char* Computed() const { return computed; }

 private:
  bool Jump() {
    adjacentRows = 0;
    if (++next >= rows.count || !rows.chosen) {
      if (!Refill()) return false;
      next = 0;
      if (!rows.chosen) adjacentRows = static_cast<std::ptrdiff_t>(rows.count) - 1;
    }
    const std::size_t place = rows.chosen ? rows.chosen->Place(next) : 0;
    row = rows.first + place * rows.rowLength;
    computed = rows.computed + place * rows.computedLength;
    return true;
  }
  bool Refill() {
    rows = {};
    KeepFirst(status, Attempt([this] { return status.Ok() ? supply->Next(rows) : status; }));
    if (status.Failed()) rows = {};
    return rows.count > 0;
  }

  std::unique_ptr<RowSupply> supply;
  // Separated from `computed`, since compilers would otherwise update both as one vector, which has a longer
  // latency.
  const char* row = nullptr;
  std::ptrdiff_t adjacentRows = 0;  // number of rows directly after this one
  const char* computed = nullptr;
  ModuleRowBatch rows;
  std::size_t next = 0;  // among the selected rows
  Status status;         // after a failure there are no more rows
};

}  // namespace zolt
