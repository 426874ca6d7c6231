// Temporary tables that the General of a grid has created without the other processes, which also read and
// drop most of them without them. Their names are reserved in the list of tables. Before the processes next
// work together all of these tables are published in all processes, so requests that run on the grid needn't
// know about them.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <string_view>

#include "request/temporary.h"

namespace zolt {

class LoneTables final : public KeptState {
 public:
  explicit LoneTables(InstanceState& instance);

  void Add(TableList::Reservation name, SharedTable table);
  SharedTable Find(std::string_view name) const;  // null for all other tables
  bool Drop(const ServerTable& table);            // false if it has been published
  std::size_t DropAll();                          // returns their number
  void Housekeep() override;                      // drops tables whose lifetime is over
  bool AreMany() const;  // more than the next request of all processes should have to publish

  // Adds a table to the lists of all processes. If that fails the table stays here.
  using Publish = std::function<Status(TableList::Reservation& name, const ServerTable& table)>;
  // If the name belongs to one of these tables.
  Status HandOver(std::string_view name, const Publish& publish);
  // Stops at the first failure: the other processes lack memory then, which concerns only requests that use
  // such a table.
  void HandOverAll(const Publish& publish);

 private:
  struct Entry {
    TableList::Reservation name;
    SharedTable table;
  };

  mutable std::mutex lock;
  std::list<Entry> entries;
  const ServerTable* publishing = nullptr;  // being published; one at a time
  std::condition_variable publishingDone;
};

}  // namespace zolt
