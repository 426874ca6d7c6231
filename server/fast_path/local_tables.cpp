#include "server/fast_path/local_tables.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "runtime/process/clock.h"

namespace zolt {
namespace {

constexpr auto kNameOfEntry = [](const auto& entry) -> std::string_view { return entry.table->name; };

}  // namespace

// Creates LoadedTables first, so that the reserved names are released before their list is destroyed.
LocalTables::LocalTables(InstanceState& instance) : copies(instance.Data<TableCopies>()) {
  instance.Data<LoadedTables>();
}

void LocalTables::Add(TableList::Reservation name, SharedTable table) {
  const std::lock_guard guard(lock);
  entries.push_back({std::move(name), std::move(table)});
}

SharedTable LocalTables::Find(std::string_view name) const {
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(entries, name, kNameOfEntry);
  return found == entries.end() ? nullptr : found->table;
}

bool LocalTables::Drop(const ServerTable& table) {
  // Destroyed after the lock is released, as releasing the name locks the list of all tables.
  std::list<Entry> dropped;
  std::unique_lock guard(lock);
  publishingDone.wait(guard, [&] { return publishing != &table; });
  const auto found = std::ranges::find(entries, &table, [](const Entry& each) { return each.table.get(); });
  if (found != entries.end()) dropped.splice(dropped.end(), entries, found);
  return !dropped.empty();
}

std::size_t LocalTables::DropAll() {
  std::list<Entry> dropped;  // as above
  std::unique_lock guard(lock);
  publishingDone.wait(guard, [&] { return !publishing; });
  dropped.swap(entries);
  return dropped.size();
}

void LocalTables::Housekeep() {
  std::vector<SharedTable> over;
  {
    const std::lock_guard guard(lock);
    for (const Entry& entry : entries) {
      if (entry.table->identity->IsOver(SteadyTime())) over.push_back(entry.table);
    }
  }
  for (const SharedTable& table : over) Drop(*table);
}

bool LocalTables::AreMany() const {
  constexpr std::size_t kMost = 64, kMostBytes = std::size_t{64} << 20;
  const std::lock_guard guard(lock);
  std::size_t bytes = 0;
  for (const Entry& entry : entries) bytes += entry.table->file->StoredBytes();
  return entries.size() > kMost || bytes > kMostBytes;
}

// A table can be found here until it can be found in the list of all tables. Callers hold no lock of the
// grid, which the thread that is publishing a table may be waiting for.
Status LocalTables::HandOver(std::string_view name, const Publish& publish) {
  std::list<Entry> gone;  // its rows are freed after the lock is released
  std::unique_lock guard(lock);
  auto entry = entries.end();
  publishingDone.wait(guard, [&] {
    entry = std::ranges::find(entries, name, kNameOfEntry);
    return entry == entries.end() || !publishing;
  });
  if (entry == entries.end()) return {};
  publishing = entry->table.get();
  guard.unlock();
  const Status status = Attempt([&] { return publish(entry->name, *entry->table); });
  guard.lock();
  if (status.Ok()) gone.splice(gone.end(), entries, entry);
  publishing = nullptr;
  publishingDone.notify_all();
  return status;
}

// Tables that are added in the meantime aren't published.
void LocalTables::HandOverAll(const Publish& publish) {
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
