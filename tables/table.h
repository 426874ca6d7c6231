// Tables, and the list of all tables of the server.
//
// Tables are immutable and copied on write, so readers see a snapshot. A request that changes rows, columns
// or the name creates a new state of the table and replaces the old one in the list; requests that still hold
// the old state continue to read it. A table is freed, with its rows and keys, when it isn't in the list and
// no request holds it any more.
#pragma once

#include <atomic>
#include <cstddef>
#include <exception>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "host/api/grid.h"
#include "host/api/language.h"
#include "host/api/status.h"
#include "runtime/process/keys.h"
#include "runtime/varlist/varlist.h"
#include "tables/file.h"
#include "tables/sort_orders.h"

namespace zolt {

struct ComputedColumns;
struct StoredLevels;
struct PartitionIndex;

// Locks a mutex in all processes of a request. Collective: all processes must lock the same mutexes in the
// same order. The lock is recursive, and must not be held while communicating with a client.
class GridLock {
 public:
  GridLock(std::recursive_mutex& lock, Communicator& request);
  // Sets `number` to one more than the maximum of all processes.
  GridLock(std::recursive_mutex& lock, Communicator& request, std::uint64_t& number);
  ~GridLock();
  GridLock(const GridLock&) = delete;
  GridLock& operator=(const GridLock&) = delete;

 private:
  void Take();

  std::recursive_mutex& lock;
  Communicator& grid;
  const int exceptions = std::uncaught_exceptions();
};

// Data that all states of a table share.
struct TableIdentity {
  std::recursive_mutex changing;  // locked by the request that changes the table
  // Based on SteadyTime. Values above 1 are the time when the table expires; values of -1 or less are the
  // number of seconds without use after which it expires; others have no meaning.
  std::atomic<double> lifetime = 0;
  std::atomic<double> lastUsed = 0;

  // Number of the change that gave the table its name. Earlier, the name may have belonged to another table.
  std::atomic<std::uint64_t> named = 0;
  // Number of the last change that added, replaced or dropped a computed column.
  std::atomic<std::uint64_t> computed = 0;

  // Number of read replicas that get a copy, if the client has set it. Negative: none.
  std::atomic<std::int32_t> copies = 0;

  SortOrders orders;
  // Number of the last order; the next one is assigned while the list of tables is locked.
  std::int32_t lastOrder = 0;

  bool IsOver(double now) const {
    return lifetime > 1 ? now > lifetime : lifetime <= -1 && now - lastUsed > -lifetime;
  }
};

// Exclusive right to change a table.
struct TableChangeLock {
  TableChangeLock(std::shared_ptr<TableIdentity> itsIdentity, Communicator& request)
      : identity(std::move(itsIdentity)), lock(identity->changing, request) {}

  const std::shared_ptr<TableIdentity> identity;
  const GridLock lock;
};

// One state of a table: its rows, columns and properties.
struct ServerTable {
  std::string name;  // in the encoding of the server, as clients write it
  Text wideName;
  SharedPublishedKeys keys;  // null: every client that knows the name may use the table
  // Keys to the tables that it is derived from, if these are more restricted; see request/source_keys.h.
  SharedPublishedKeys sources;
  std::string owner;
  bool isTemporary = false;
  bool isOfGroups = false;   // its rows are groups of another table, which requests can select
  bool isView = false;       // its rows are joined from other tables when they are read
  bool isInReplica = false;  // its rows are in a read replica of the grid; see request/replicas.h

  const Transcoder* encoding = nullptr;  // of the rows
  std::shared_ptr<const qjVarList> columns;
  std::shared_ptr<const ComputedColumns> computed;  // null if there are none
  std::shared_ptr<TableFile> file;
  Text partitionBy;                                  // names of columns, each terminated by NUL
  Text orderBy;                                      // of rows in a partition
  std::shared_ptr<const PartitionIndex> partitions;  // null if the table isn't partitioned
  std::shared_ptr<const StoredLevels> levels;        // null if there are no class columns
  std::vector<Text> formatCatalogs;                  // searched in this order
  Text label;
  // Data that texts of a column refer to, in the process that has created it. Null for most tables.
  std::shared_ptr<const std::unordered_map<std::string, std::vector<std::byte>>> attachments;

  double created = 0;  // date-times
  double modified = 0;
  // Number of purges so far; data cached before the last one may contain deleted rows.
  std::int32_t purges = 0;
  std::string creationText;
  std::shared_ptr<TableIdentity> identity = std::make_shared<TableIdentity>();

  // The key of right 0, 1 or 2. For a table without keys, a key that every client has.
  const ProtectionEntry& Right(std::size_t entry) const;
};

using SharedTable = std::shared_ptr<const ServerTable>;

// All functions are thread-safe. Names are compared byte by byte. A TableLock keeps the list unchanged over
// several calls.
class TableList {
  struct Entry {
    std::string name;
    SharedTable table;     // null while it is being created
    std::uint64_t change;  // number of the change that added this state
  };
  using Entries = std::list<Entry>;

 public:
  // A name that is reserved for a table which isn't published yet. Destroying the object frees the name.
  struct ReleaseName {
    TableList* list;
    void operator()(const Entry* entry) const { list->Free(*entry); }
  };
  using Reservation = std::unique_ptr<Entry, ReleaseName>;

  // Fails with ZOLT_E_TABLE_EXISTS.
  Status Reserve(std::string_view name, Reservation& reservation);
  void Publish(Reservation reservation, SharedTable table);

  // Fails with ZOLT_E_TABLE_NOT_FOUND, or with ZOLT_E_TABLE_IN_CHANGE if the table isn't published yet.
  Status Find(std::string_view name, SharedTable& table) const {
    std::uint64_t change;
    return Find(name, table, change);
  }
  // Tables with the same change number are the same state in all processes. 0 can't be compared.
  Status Find(std::string_view name, SharedTable& table, std::uint64_t& change) const;
  // No table in the list has a higher change number.
  std::uint64_t LastChange() const;
  // All published tables, in the order in which their names were reserved.
  std::vector<SharedTable> All() const;

  // Replaces a table by another state of it, which may have a new name. Fails with ZOLT_E_TABLE_NOT_FOUND if
  // the table isn't in the list any more, and with ZOLT_E_TABLE_NAME_IN_USE if another table has the new
  // name.
  Status Replace(const ServerTable& old, SharedTable next);
  // Adds a table to the list, replacing its earlier state, if any, and the table that has its name, which is
  // returned in `replaced`. Fails only if no published table had the name.
  Status Put(const ServerTable* earlier, SharedTable next, SharedTable& replaced);
  // Removes a table from the list, whatever state it is in now. Returns null if it was removed before.
  // Releasing the result may free the rows, so do that without locks.
  SharedTable Remove(const ServerTable& table);

 private:
  friend class TableLock;

  Entries::iterator FindLife(const ServerTable& table);
  void Free(const Entry& entry);

  mutable std::recursive_mutex lock;
  Entries entries;
  std::unordered_map<std::string_view, Entries::iterator> byName;
  std::uint64_t lastChange = 0;
  std::uint64_t thisChange = 0;  // the current change, if all processes are making one
};

// Locks the list over several calls, in all processes of a request.
class TableLock {
 public:
  TableLock(TableList& list, Communicator& request);
  ~TableLock() { tables.thisChange = before; }
  TableLock(const TableLock&) = delete;
  TableLock& operator=(const TableLock&) = delete;
  TableList* operator->() const { return &tables; }

 private:
  TableList& tables;
  const GridLock lock;
  const std::uint64_t before;
};

}  // namespace zolt
