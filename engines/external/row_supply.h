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

// One row after the other. Modules call this for each of them, so the usual step is an addition; whatever
// else it kept in memory would have to wait for the step before.
class RowCursor {
 public:
  RowCursor(std::unique_ptr<RowSupply> itsSupply) : supply(std::move(itsSupply)) {}

  // False after the last row, or when the next one can't be had.
  bool Next() { return Step() || Refill(); }
  // The same among those that are at hand.
  bool Step() {
    if (next + 1 >= rows.count) return false;
    ++next;
    return true;
  }
  // Goes on to the last row that lies right behind this one, when each has so many bytes. Returns how far.
  std::size_t TakeBehind(std::size_t length, std::size_t most) {
    if (rows.chosen || rows.rowLength != length) return 0;
    const std::size_t count = std::min(rows.count - next - 1, most);
    next += count;
    return count;
  }
  Status Outcome() const { return status; }
  Status Restart() {
    rows = {};
    next = 0;
    return supply->Restart();
  }

  const char* Row() const { return rows.first + Place() * rows.rowLength; }
  const char* Computed() const { return rows.computed + Place() * rows.computedLength; }

 private:
  std::size_t Place() const { return rows.chosen ? rows.chosen->Place(next) : next; }
  bool Refill() {
    next = 0;
    rows = {};
    KeepFirst(status, Attempt([this] { return status.Ok() ? supply->Next(rows) : status; }));
    if (status.Failed()) rows = {};
    return rows.count > 0;
  }

  std::unique_ptr<RowSupply> supply;
  RowsAtHand rows;
  std::size_t next = 0;
  Status status;  // once it is a failure there are no more rows
};

}  // namespace zolt
