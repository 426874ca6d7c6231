#include "request/lone_tables.h"

#include <algorithm>
#include <utility>

namespace zolt {

// The list with the reserved names is to end after this.
LoneTables::LoneTables(InstanceState& instance) { instance.Kept<LoadedTables>(); }

void LoneTables::Add(TableList::Reservation name, SharedTable table) {
  const std::lock_guard guard(lock);
  entries.push_back({std::move(name), std::move(table)});
}

SharedTable LoneTables::Find(std::string_view name) const {
  const std::lock_guard guard(lock);
  const auto found =
      std::ranges::find_if(entries, [&](const Entry& each) { return each.table->name == name; });
  return found == entries.end() ? nullptr : found->table;
}

bool LoneTables::Drop(const ServerTable& table) {
  std::list<Entry> dropped;  // after the locks: its name takes that of all tables
  const std::lock_guard turn(leaving);
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(entries, &table, [](const Entry& each) { return each.table.get(); });
  if (found != entries.end()) dropped.splice(dropped.end(), entries, found);
  return !dropped.empty();
}

bool LoneTables::AreMoreThan(std::size_t count, std::size_t bytes) const {
  const std::lock_guard guard(lock);
  const auto isLarge = [&](const Entry& each) { return each.table->file->StoredBytes() > bytes; };
  return entries.size() > count || std::ranges::any_of(entries, isLarge);
}

// A table is found here until it is found in the list. Those that come meanwhile are nobody's concern yet.
Status LoneTables::HandOver(const Publish& publish) {
  if (const std::lock_guard guard(lock); entries.empty()) return {};
  const std::lock_guard turn(leaving);
  std::unique_lock guard(lock);
  for (std::size_t count = entries.size(); count > 0; --count) {
    Entry& entry = entries.front();
    guard.unlock();
    RETURN_IF_FAILED(publish(entry.name, *entry.table));
    guard.lock();
    entries.pop_front();
  }
  return {};
}

}  // namespace zolt
