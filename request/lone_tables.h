// Temporary tables that the General of a grid has made without the others. Most of them are looked at once
// and dropped, for which it needs nobody either. Their names are reserved in the list of the tables, and all
// of them go there before the processes next work together: so whoever is in a grid's request needn't know of
// them.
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
  bool Drop(const ServerTable& table);            // false when it has been handed over
  std::size_t DropAll();                          // tells how many
  void Housekeep() override;                      // drops those whose lifetime is over
  bool AreMany() const;  // more than the next request of all processes should wait for

  // `publish` puts one of them into the lists of all processes. Where it fails the table stays here.
  using Publish = std::function<Status(TableList::Reservation& name, const ServerTable& table)>;
  Status HandOver(std::string_view name, const Publish& publish);  // if it is one of them
  // Until one fails: the others have no room then, which is the concern only of those who name such a table.
  void HandOverAll(const Publish& publish);

 private:
  struct Entry {
    TableList::Reservation name;
    SharedTable table;
  };

  mutable std::mutex lock;
  std::list<Entry> entries;
  const ServerTable* leaving = nullptr;  // one at a time
  std::condition_variable hasLeft;
};

}  // namespace zolt
