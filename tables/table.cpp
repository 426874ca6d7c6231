/*
 * Keeps tables and reserved names in a linked list, with a map from each name to its node. The
 * mutex is recursive because the functions call each other while they hold it. Entries are stamped
 * with the number of the current change, which TableLock makes equal in all processes; outside a
 * TableLock it is 0.
 */
#include "tables/table.h"

#include <algorithm>
#include <utility>

#include "tables/columns/computed.h"

namespace zolt {
namespace {

bool HaveSameFormulas(const ServerTable& one, const ServerTable& other) {
  // Also true if both are null. A null pointer and an empty list of formulas count as different.
  if (one.computed == other.computed) return true;
  const auto isSame = [](const Formula& a, const Formula& b) {
    return a.names == b.names && a.program == b.program;
  };
  return one.computed && other.computed &&
         std::ranges::equal(one.computed->formulas, other.computed->formulas, isSame);
}

}  // namespace

const ProtectionEntry& ServerTable::Right(std::size_t entry) const {
  static const ProtectionEntry open;
  return keys ? keys->Entries()[entry] : open;
}

Status TableList::Reserve(std::string_view name, Reservation& reservation) {
  const std::lock_guard guard(lock);
  if (byName.contains(name)) return ZOLT_E_TABLE_EXISTS;
  Entries added{{std::string(name), nullptr, 0}};
  // The key is a view of the string in the list node. splice moves the node without moving the
  // string, so key and iterator stay valid; if emplace throws, `entries` is still unchanged.
  byName.emplace(added.front().name, added.begin());
  entries.splice(entries.end(), added);
  reservation = Reservation(&entries.back(), ReleaseName{this});
  return {};
}

void TableList::Publish(Reservation reservation, SharedTable table) {
  const std::lock_guard guard(lock);
  // release keeps ReleaseName from freeing the name when the reservation is destroyed.
  Entry& entry = *reservation.release();
  entry.table = std::move(table);
  entry.change = entry.table->identity->named = thisChange;
}

void TableList::Free(const Entry& entry) {
  const std::lock_guard guard(lock);
  const auto found = byName.find(entry.name);
  // Copied because erasing `found` invalidates it. The map entry goes first, as its key is a view
  // of the name in the list; afterwards `entry` dangles.
  const auto place = found->second;
  byName.erase(found);
  entries.erase(place);
}

Status TableList::Find(std::string_view name, SharedTable& table, std::uint64_t& itsChange) const {
  const std::lock_guard guard(lock);
  const auto found = byName.find(name);
  itsChange = 0;
  if (found == byName.end()) return ZOLT_E_TABLE_NOT_FOUND;
  table = found->second->table;
  itsChange = found->second->change;
  return table ? Status() : ZOLT_E_TABLE_IN_CHANGE;
}

std::uint64_t TableList::LastChange() const {
  const std::lock_guard guard(lock);
  return lastChange;
}

std::vector<SharedTable> TableList::All() const {
  const std::lock_guard guard(lock);
  std::vector<SharedTable> all;
  all.reserve(entries.size());
  for (const Entry& entry : entries) {
    if (entry.table) all.push_back(entry.table);
  }
  return all;
}

// Takes no lock, so the caller must hold it. The identity decides, because another table may have
// the name by now.
TableList::Entries::iterator TableList::FindLife(const ServerTable& table) {
  const auto found = byName.find(table.name);
  const auto isState = [&](const Entry& entry) {
    return entry.table && entry.table->identity == table.identity;
  };
  if (found != byName.end() && isState(*found->second)) return found->second;
  return std::ranges::find_if(entries, isState);  // the table has been renamed
}

Status TableList::Replace(const ServerTable& old, SharedTable next) {
  const std::lock_guard guard(lock);
  const auto entry = FindLife(old);
  if (entry == entries.end()) return ZOLT_E_TABLE_NOT_FOUND;
  if (next->name != entry->name) {
    if (byName.contains(next->name)) return ZOLT_E_TABLE_NAME_IN_USE;
    std::string name = next->name;
    // The node is taken out before the name changes: its key is a view of that string, and would
    // no longer fit the hash by which it was stored.
    auto node = byName.extract(entry->name);
    entry->name = std::move(name);
    node.key() = entry->name;
    byName.insert(std::move(node));
    next->identity->named = thisChange;
  }
  if (!HaveSameFormulas(*entry->table, *next)) next->identity->computed = thisChange;
  // The old state ends up in the parameter `next`, which outlives the guard, so this guard isn't
  // held while its rows are freed.
  entry->table.swap(next);
  entry->change = thisChange;
  return {};
}

Status TableList::Put(const ServerTable* earlier, SharedTable next, SharedTable& replaced) {
  const std::lock_guard guard(lock);
  const auto found = byName.find(next->name);
  if (found == byName.end()) {
    if (earlier) return Replace(*earlier, std::move(next));
    Reservation name;
    RETURN_IF_FAILED(Reserve(next->name, name));
    Publish(std::move(name), std::move(next));
    return {};
  }
  Entry& entry = *found->second;
  if (!entry.table) return ZOLT_E_TABLE_IN_CHANGE;
  if (earlier && entry.table->identity == earlier->identity) return ZOLT_E_TABLE_NAME_IN_USE;
  // Erases a different list node, so `entry` stays valid.
  if (earlier && !Remove(*earlier)) return ZOLT_E_TABLE_NOT_FOUND;
  replaced = std::exchange(entry.table, std::move(next));
  entry.change = entry.table->identity->named = thisChange;
  return {};
}

SharedTable TableList::Remove(const ServerTable& table) {
  const std::lock_guard guard(lock);
  const auto entry = FindLife(table);
  if (entry == entries.end()) return nullptr;
  // Taken out before the entry is erased, so that the caller decides when the rows are freed.
  SharedTable last = std::move(entry->table);
  Free(*entry);
  return last;
}

GridLock::GridLock(std::recursive_mutex& mutex, Communicator& request) : lock(mutex), grid(request) {
  Take();
  grid.Barrier();
}

GridLock::GridLock(std::recursive_mutex& mutex, Communicator& request, std::uint64_t& number)
    : lock(mutex), grid(request) {
  Take();
  // Maximum needs the value of each process, so no barrier follows. From 4, 7 and 5, all get 8.
  number = static_cast<std::uint64_t>(grid.Maximum(static_cast<std::int64_t>(number))) + 1;
}

void GridLock::Take() {
  // The last process, from which the others receive their requests, locks first. So two requests can't each
  // hold the lock in some of the processes.
  const bool isFirst = grid.Rank() == grid.Size() - 1;
  if (isFirst) lock.lock();
  grid.Barrier();
  if (!isFirst) lock.lock();
  ++grid.agreements;  // from here on an exception in one process leaves the others waiting
}

// After an exception the other processes don't reach this barrier.
GridLock::~GridLock() {
  // Compared with the count at construction, so that a lock taken while an earlier exception
  // unwinds still waits here.
  if (std::uncaught_exceptions() == exceptions) grid.Barrier();
  lock.unlock();
}

// `before` is declared after `lock`, so it is set when the lock is held and lastChange already
// raised. It keeps the number of an outer TableLock, which the destructor restores.
TableLock::TableLock(TableList& list, Communicator& request)
    : tables(list),
      lock(list.lock, request, list.lastChange),
      before(std::exchange(list.thisChange, list.lastChange)) {}

}  // namespace zolt
