// The rows of a table on their way to a module: from the table itself, or from the server to the process in
// which the module runs.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <span>

#include "runtime/process/agree.h"
#include "scan/row_reader.h"

namespace zolt {

// Some rows that lie one after another. Valid until the next ones come.
struct RowsAtHand {
  std::size_t count = 0;
  const char* first = nullptr;
  std::size_t rowLength = 0;
  const char* computed = nullptr;
  std::size_t computedLength = 0;
  const SelectedRows* chosen = nullptr;  // null: all of them
};

class RowSupply {
 public:
  virtual ~RowSupply() = default;
  virtual Status Next(RowsAtHand& rows) = 0;  // none after the last one
  virtual Status Restart() = 0;
};

class PartitionRows {
 public:
  virtual ~PartitionRows() = default;
  virtual Status Open(std::unique_ptr<RowSupply>& rows) = 0;
};

class PartitionSupply {
 public:
  virtual ~PartitionSupply() = default;
  virtual Status Next(std::unique_ptr<PartitionRows>& partition) = 0;  // null after the last one
};

// What one thread of a module has to do with rows.
class ThreadRows {
 public:
  virtual ~ThreadRows() = default;
  virtual Status Open(std::unique_ptr<RowSupply>& rows) = 0;
  virtual Status Open(std::unique_ptr<PartitionSupply>& partitions) = 0;
  virtual Status Add(std::span<const std::byte> rows) = 0;  // to the new table
};

// One row after the other. Modules call this for each of them, so the usual step is a few additions.
class RowCursor {
 public:
  RowCursor(std::unique_ptr<RowSupply> itsSupply) : supply(std::move(itsSupply)) {}

  // False after the last row, or when the next one can't be had.
  bool Next() { return Step() || Jump(); }
  // False where the next row doesn't lie right behind this one; then Next must follow.
  bool Step() {
    if (--behind < 0) return false;
    row += rows.rowLength;
    computed += rows.computedLength;
    return true;
  }
  // Goes on to the last row that lies right behind this one, when each has so many bytes. Returns how far.
  std::size_t TakeBehind(std::size_t length, std::size_t most) {
    if (rows.rowLength != length) return 0;
    const std::size_t count = std::min(static_cast<std::size_t>(behind), most);
    behind -= static_cast<std::ptrdiff_t>(count);
    row += count * rows.rowLength;
    computed += count * rows.computedLength;
    return count;
  }
  Status Outcome() const { return status; }
  Status Restart() {
    rows = {};
    behind = 0;
    return supply->Restart();
  }

  const char* Row() const { return row; }
  const char* Computed() const { return computed; }

 private:
  bool Jump() {
    behind = 0;
    if (++next >= rows.count || !rows.chosen) {
      if (!Refill()) return false;
      next = 0;
      if (!rows.chosen) behind = static_cast<std::ptrdiff_t>(rows.count) - 1;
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
  // Not side by side: compilers would step both as one vector, for which the next step waits longer.
  const char* row = nullptr;
  std::ptrdiff_t behind = 0;  // rows that lie right behind this one
  const char* computed = nullptr;
  RowsAtHand rows;
  std::size_t next = 0;  // among those that are chosen
  Status status;         // once it is a failure there are no more rows
};

}  // namespace zolt
