// Small tables in one piece. The process of a grid that talks to clients holds no rows, and to ask the others
// takes longer than to read a few hundred kilobytes. So it gets a copy of a small table when somebody asks
// about it again, or for a model of it, and answers alone from then on, as a server of one process would. The
// tables that models make stay with it for a while: see request/lone_tables.h.
//
// A copy is one of a state of a table. A change makes another state, for which all processes answer until
// that has a copy, too.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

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
  void Keep(const SharedTable& table, SharedTable copy);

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

// The table for a request that has said what it wants and proved its right, if this process can answer alone.
// As above.
SharedTable FindAtHand(RequestContext& ccx, bool& isWanted);

// Answers without the other processes. Nothing is returned when they have to answer: the client's own columns
// depend on them, or what he wants. Then `readAhead` is what he has said of his question so far.
std::optional<Status> AnswerAlone(RequestContext& ccx, const SharedTable& table,
                                  std::vector<std::byte>& readAhead);

// Makes the copy that is wanted. Without one all processes answer.
SharedTable BringToHand(RequestContext& ccx);

}  // namespace zolt
