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

#include "request/local_tables.h"
#include "request/tables.h"
#include "server/fast_path/table_copies.h"

namespace zolt {

class LocalTables final : public InstanceData, public LocalTableStore {
 public:
  explicit LocalTables(InstanceState& instance);

  void Add(TableList::Reservation name, SharedTable table) override;
  SharedTable Find(std::string_view name) const override;
  bool Drop(const ServerTable& table) override;
  std::size_t DropAll() override;
  std::int64_t LargestCopy() const override { return copies.mostBytes; }
  void AddCopy(const SharedTable& table, std::span<const std::byte> rows) override {
    (void)copies.Add(table, rows);
  }

  void Housekeep() override;  // drops tables whose lifetime is over
  bool AreMany() const;       // more than the next request of all processes should have to publish

  // Adds a table to the lists of all processes. If that fails the table stays here.
  using Publish = std::function<Status(TableList::Reservation& name, const ServerTable& table)>;
  // If the name belongs to one of these tables.
  Status HandOver(std::string_view name, const Publish& publish);
  // Stops at the first failure: the other processes lack memory then, which concerns only requests that use
  // such a table.
  void HandOverAll(const Publish& publish);

 private:
  // A table and the reservation of its name in the list of all tables.
  struct Entry {
    TableList::Reservation name;
    SharedTable table;
  };

  TableCopies& copies;
  mutable std::mutex lock;
  std::list<Entry> entries;
  const ServerTable* publishing = nullptr;  // being published; one at a time
  std::condition_variable publishingDone;
};

}  // namespace zolt
