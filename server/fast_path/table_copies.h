// Cache of small tables on the coordinator. In a grid it stores no rows itself, and asking the other
// processes takes longer than reading a few hundred kilobytes. So it has copies of small tables: those that
// clients load, whose rows pass through it, and tables that are queried repeatedly; see
// server/fast_path/fast_path.h.
//
// A copy belongs to one state of a table. After a change, queries are answered by all processes until the new
// state has a copy, too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "request/instance.h"
#include "tables/table.h"

namespace zolt {

class TableCopies final : public InstanceData {
 public:
  explicit TableCopies(InstanceState& instance);
  void Housekeep() override;

  // To be called for each query of a small table. Returns null if there is no copy; `isWanted` tells whether
  // the caller should create one.
  SharedTable Find(const SharedTable& table, bool isMuchWork, bool& isWanted);
  // `rows` are all rows of the table, in order. Returns null if there isn't enough memory for a copy.
  SharedTable Add(const SharedTable& table, std::span<const std::byte> rows);

  // Maximum size of the rows of a small table in bytes; 0 disables copies. Set by the environment variable
  // ZOLT_SMALL_TABLE, by default a megabyte. May only be changed before there are clients.
  std::int64_t mostBytes;

 private:
  // A small table: its copy, if there is one, and its use.
  struct Entry {
    SharedTable copy;
    unsigned queries = 0;  // before there was a copy
    double lastQuery = 0;
  };

  std::mutex lock;
  std::map<std::weak_ptr<const ServerTable>, Entry, std::owner_less<>> entries;
};

}  // namespace zolt
