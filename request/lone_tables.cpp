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
  std::list<Entry> dropped;  // after the lock: its name takes that of all tables
  std::unique_lock guard(lock);
  hasLeft.wait(guard, [&] { return !isLeaving || entries.front().table.get() != &table; });
  const auto found = std::ranges::find(entries, &table, [](const Entry& each) { return each.table.get(); });
  if (found != entries.end()) dropped.splice(dropped.end(), entries, found);
  return !dropped.empty();
}

bool LoneTables::AreMany() const {
  constexpr std::size_t kMost = 64, kMostBytes = std::size_t{64} << 20;
  const std::lock_guard guard(lock);
  std::size_t bytes = 0;
  for (const Entry& entry : entries) bytes += entry.table->file->StoredBytes();
  return entries.size() > kMost || bytes > kMostBytes;
}

// A table is found here until it is found in the list. Those that come meanwhile are nobody's concern yet.
// Callers hold no lock of the grid, for which the one who is handing over may be waiting.
Status LoneTables::HandOver(const Publish& publish) {
  std::unique_lock guard(lock);
  for (std::size_t count = entries.size(); count > 0; --count) {
    hasLeft.wait(guard, [&] { return !isLeaving; });
    if (entries.empty()) break;
    Entry& entry = entries.front();
    isLeaving = true;
    guard.unlock();
    const Status status = Attempt([&] { return publish(entry.name, *entry.table); });
    guard.lock();
    if (status.Ok()) entries.pop_front();
    isLeaving = false;
    hasLeft.notify_all();
    RETURN_IF_FAILED(status);
  }
  return {};
}

}  // namespace zolt
