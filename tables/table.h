// Tables, and the list of those that the server holds.
//
// A table never changes: it is copied on write, and readers see a snapshot. Who changes its rows, columns or
// name makes a copy with the new part and puts it into the list in the place of the old one; requests that
// hold the old one read on. A table goes, rows and keys included, when it has left the list and nobody holds
// it any more.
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
#include "tables/kept_orders.h"

namespace zolt {

struct ComputedColumns;
struct KeptLevels;
struct PartitionIndex;

// Holds a lock in all processes of a request at once. All of them must come here, in the same order; who has
// the lock already may take it again. Never held while talking to a client.
class GridLock {
 public:
  GridLock(std::recursive_mutex& lock, Communicator& request);
  // `number` becomes one more than the largest of all processes.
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

// What a table keeps through all its changes.
struct TableLife {
  std::recursive_mutex changing;  // held by the request that changes the table
  // By SteadyTime. A lifetime above 1 is the time at which the table ends, one of -1 or less the seconds
  // without use after which it does; others have no meaning.
  std::atomic<double> lifetime = 0;
  std::atomic<double> lastUsed = 0;

  // How many small servers beside a grid are to have copies, if its client has said so. Less than 0: none.
  std::atomic<std::int32_t> copies = 0;

  KeptOrders orders;
  std::int32_t lastOrder = 0;  // its number; whoever gives the next one holds the list of the tables

  bool IsOver(double now) const {
    return lifetime > 1 ? now > lifetime : lifetime <= -1 && now - lastUsed > -lifetime;
  }
};

// The right to change a table, which one request at a time has.
struct HeldTable {
  HeldTable(std::shared_ptr<TableLife> itsLife, Communicator& request)
      : life(std::move(itsLife)), lock(life->changing, request) {}

  const std::shared_ptr<TableLife> life;
  const GridLock lock;
};

struct ServerTable {
  std::string name;  // in the encoding of the server, as its clients write it
  Text wideName;
  SharedRights keys;     // none: whoever knows the name may use the table
  SharedRights sources;  // to what it is made from, if these may be read by fewer; see request/table_keys.h
  std::string owner;
  bool isTemporary = false;
  bool isOfGroups = false;   // its rows are groups of another table, which requests can choose
  bool isView = false;       // its rows are those of other tables, joined for each reader
  bool isElsewhere = false;  // its rows are in a small server beside the grid; see request/children.h

  const Transcoder* encoding = nullptr;  // of the rows
  std::shared_ptr<const qjVarList> columns;
  std::shared_ptr<const ComputedColumns> computed;  // none in a table without
  std::shared_ptr<TableFile> file;
  Text partitionBy;                                  // names of columns, each ended by a NUL
  Text orderBy;                                      // of rows in a partition
  std::shared_ptr<const PartitionIndex> partitions;  // none in a table without
  std::shared_ptr<const KeptLevels> levels;          // none in a table without class columns
  std::vector<Text> formatCatalogs;                  // searched one after the other
  Text label;
  // What the texts of a column stand for, in the process that has made them. None in most tables.
  std::shared_ptr<const std::unordered_map<std::string, std::vector<std::byte>>> attachments;

  double created = 0;  // date-times
  double modified = 0;
  std::int32_t purges = 0;  // so far; what is kept of a state before the last one may hold rows that are gone
  std::string creationText;
  std::shared_ptr<TableLife> life = std::make_shared<TableLife>();

  // Entry 0, 1 or 2 of the keys; one that everybody has for a table without keys.
  const ProtectionEntry& Right(std::size_t entry) const;
};

using SharedTable = std::shared_ptr<const ServerTable>;

// Names are compared byte by byte. Every call is safe by itself; a TableLock holds the list over several.
class TableList {
  struct Entry {
    std::string name;
    SharedTable table;     // none while it is being built
    std::uint64_t change;  // by which it came here
  };
  using Entries = std::list<Entry>;

 public:
  // A name that is taken although nobody can see its table yet. It is free again when this object goes
  // without having been handed to Publish.
  struct GiveBack {
    TableList* list;
    void operator()(const Entry* entry) const { list->Free(*entry); }
  };
  using Reservation = std::unique_ptr<Entry, GiveBack>;

  // Fails with ZOLT_E_TABLE_EXISTS.
  Status Reserve(std::string_view name, Reservation& reservation);
  void Publish(Reservation reservation, SharedTable table);

  // Fails with ZOLT_E_TABLE_NOT_FOUND, or with ZOLT_E_TABLE_IN_CHANGE when the table is still being built.
  Status Find(std::string_view name, SharedTable& table) const {
    std::uint64_t change;
    return Find(name, table, change);
  }
  // Tables that came by the same change are the same state in all processes. 0 is none that can be compared.
  Status Find(std::string_view name, SharedTable& table, std::uint64_t& change) const;
  // Those that aren't being built, in the order in which their names were taken.
  std::vector<SharedTable> All() const;

  // Puts another state of a table, which may have a new name, into its place. ZOLT_E_TABLE_NOT_FOUND when the
  // table has left the list meanwhile, ZOLT_E_TABLE_NAME_IN_USE when another one has the new name.
  Status Replace(const ServerTable& old, SharedTable next);
  // Puts a table into the list in the place of its earlier state, if it has one, and of the table that has
  // its name, which is `replaced` then. Fails only where no table had the name, or one that is still being
  // built.
  Status Put(const ServerTable* earlier, SharedTable next, SharedTable& replaced);
  // Takes a table off the list, whatever has become of it. Nothing when somebody has done it before. The
  // rows go with what is returned, so let that end where nobody has to wait for it.
  SharedTable Remove(const ServerTable& table);

 private:
  friend class TableLock;

  Entries::iterator FindLife(const ServerTable& table);
  void Free(const Entry& entry);

  mutable std::recursive_mutex lock;
  Entries entries;
  std::unordered_map<std::string_view, Entries::iterator> byName;
  std::uint64_t lastChange = 0;
  std::uint64_t thisChange = 0;  // that is under way in all processes, if there is one
};

// Holds the list over several calls, in all processes of a request.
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
