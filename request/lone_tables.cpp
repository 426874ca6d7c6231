#include "request/lone_tables.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "runtime/process/clock.h"

namespace zolt {
namespace {

constexpr auto kNameOfLone = [](const auto& entry) -> std::string_view { return entry.table->name; };

}  // namespace

// The list with the reserved names is to end after this.
LoneTables::LoneTables(InstanceState& instance) { instance.Kept<LoadedTables>(); }

void LoneTables::Add(TableList::Reservation name, SharedTable table) {
  const std::lock_guard guard(lock);
  entries.push_back({std::move(name), std::move(table)});
}

SharedTable LoneTables::Find(std::string_view name) const {
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(entries, name, kNameOfLone);
  return found == entries.end() ? nullptr : found->table;
}

bool LoneTables::Drop(const ServerTable& table) {
  std::list<Entry> dropped;  // after the lock: its name takes that of all tables
  std::unique_lock guard(lock);
  hasLeft.wait(guard, [&] { return leaving != &table; });
  const auto found = std::ranges::find(entries, &table, [](const Entry& each) { return each.table.get(); });
  if (found != entries.end()) dropped.splice(dropped.end(), entries, found);
  return !dropped.empty();
}

std::size_t LoneTables::DropAll() {
  std::list<Entry> dropped;  // as above
  std::unique_lock guard(lock);
  hasLeft.wait(guard, [&] { return !leaving; });
  dropped.swap(entries);
  return dropped.size();
}

void LoneTables::Housekeep() {
  std::vector<SharedTable> over;
  {
    const std::lock_guard guard(lock);
    for (const Entry& entry : entries) {
      if (entry.table->life->IsOver(SteadyTime())) over.push_back(entry.table);
    }
  }
  for (const SharedTable& table : over) Drop(*table);
}

bool LoneTables::AreMany() const {
  constexpr std::size_t kMost = 64, kMostBytes = std::size_t{64} << 20;
  const std::lock_guard guard(lock);
  std::size_t bytes = 0;
  for (const Entry& entry : entries) bytes += entry.table->file->StoredBytes();
  return entries.size() > kMost || bytes > kMostBytes;
}

// A table is found here until it is found in the list. Callers hold no lock of the grid, for which the one
// who is handing over may be waiting.
Status LoneTables::HandOver(std::string_view name, const Publish& publish) {
  std::list<Entry> gone;  // its rows are freed after the lock
  std::unique_lock guard(lock);
  auto entry = entries.end();
  hasLeft.wait(guard, [&] {
    entry = std::ranges::find(entries, name, kNameOfLone);
    return entry == entries.end() || !leaving;
  });
  if (entry == entries.end()) return {};
  leaving = entry->table.get();
  guard.unlock();
  const Status status = Attempt([&] { return publish(entry->name, *entry->table); });
  guard.lock();
  if (status.Ok()) gone.splice(gone.end(), entries, entry);
  leaving = nullptr;
  hasLeft.notify_all();
  return status;
}

// Those that come meanwhile are nobody's concern yet.
void LoneTables::HandOverAll(const Publish& publish) {
  std::vector<std::string> names;
  {
    const std::lock_guard guard(lock);
    for (const Entry& entry : entries) names.push_back(entry.table->name);
  }
  for (const std::string& name : names) {
    if (HandOver(name, publish).Failed()) return;
  }
}

}  // namespace zolt
