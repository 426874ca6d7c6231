// Small tables in one piece. The process of a grid that talks to clients holds no rows, and to ask the others
// takes longer than to read a few hundred kilobytes. So it keeps copies of small tables: of those that
// clients load, whose rows come by, and of others that somebody asks about; see server/at_hand.h.
//
// A copy is one of a state of a table. A change makes another state, for which all processes answer until
// that has a copy, too.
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

class TablesAtHand final : public KeptState {
 public:
  explicit TablesAtHand(InstanceState& instance);
  void Housekeep() override;

  // A question about a small table. Null when there is no copy of it; then `isWanted` tells whether the one
  // who asks is to bring it.
  SharedTable Find(const SharedTable& table, bool isMuchWork, bool& isWanted);
  // `rows` are all that the table has, in their order. Null when there is no memory for a copy.
  SharedTable Keep(const SharedTable& table, std::span<const std::byte> rows);

  // Bytes of rows in a small table; 0: all processes answer for all tables. ZOLT_SMALL_TABLE of the
  // environment or a megabyte, unless somebody sets it before there are clients.
  std::int64_t mostBytes;

 private:
  struct Entry {
    SharedTable copy;
    unsigned questions = 0;  // before there was a copy
    double lastQuestion = 0;
  };

  std::mutex lock;
  std::map<std::weak_ptr<const ServerTable>, Entry, std::owner_less<>> entries;
};

}  // namespace zolt
