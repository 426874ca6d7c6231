// The tables with which the coordinator of a grid answers small queries alone. This is the interface for
// requests; server/fast_path/ implements it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "tables/table.h"

namespace zolt {

class LocalTableStore {
 public:
  // Temporary tables that the coordinator has created without the worker processes, which therefore don't
  // have them.
  virtual void Add(TableList::Reservation name, SharedTable table) = 0;
  virtual SharedTable Find(std::string_view name) const = 0;  // null for all other tables
  virtual bool Drop(const ServerTable& table) = 0;            // false if all processes have the table by now
  virtual std::size_t DropAll() = 0;                          // returns how many

  // Copies of small tables whose rows are distributed.
  virtual std::int64_t LargestCopy() const = 0;  // bytes
  virtual void AddCopy(const SharedTable& table, std::span<const std::byte> rows) = 0;

 protected:
  ~LocalTableStore() = default;
};

}  // namespace zolt
