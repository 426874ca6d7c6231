// The tables of the server, as requests reach them.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "request/request.h"
#include "tables/memory.h"
#include "tables/partitions.h"
#include "tables/table.h"

namespace zolt {

// Tables about the server itself, which are made for the requests that name them. No other table has their
// names.
inline constexpr std::string_view kMemoryStatistics = "_T_ZOLTMEMORY";
inline constexpr std::string_view kTableStatistics = "_T_TABLEMEMORY";
inline bool IsAboutServer(std::string_view name) {
  return name == kMemoryStatistics || name == kTableStatistics;
}

// Copies of columns beside the rows.
struct SpareOfTables final : SpareMemory {
  bool GiveBack() override;
};

class LoadedTables final : public KeptState {
 public:
  explicit LoadedTables(InstanceState& instance) : server(instance) {}

  // The server asks itself to drop the tables whose lifetime is over: by this sub-action of Settablelifetime.
  static constexpr std::int32_t kDropExpired = 0x8776;
  void Housekeep() override;

  MemoryLimit Limit() {
    return {server.memoryPercent, server.virtualBytes, spare, server.role != Role::Soloist};
  }

  // The files of a table's keys go with the server, be the table finished or not.
  void AddKeys(const std::shared_ptr<const PublishedKeys>& made);
  void WithdrawKeys();  // of all tables, those to come included

  TableList list;

 private:
  InstanceState& server;
  const std::shared_ptr<SpareOfTables> spare = std::make_shared<SpareOfTables>();
  std::mutex keysLock;
  std::vector<std::weak_ptr<const PublishedKeys>> keys;
  bool areWithdrawn = false;
};

inline LoadedTables& TablesOf(RequestContext& ccx) { return ccx.instance.Kept<LoadedTables>(); }

// Whether there is room for results of so many bytes: those of all rows, and some of each worker's own.
inline Status CheckForResults(RequestContext& ccx, double bytes) {
  return TablesOf(ccx).Limit().CheckForWork(bytes * static_cast<double>(ccx.Workers().Size() + 1));
}

// Holds the list in all processes of the request.
inline TableLock LockTables(RequestContext& ccx) { return {TablesOf(ccx).list, ccx.Grid()}; }

// The same table in all processes, though others may drop it and load another one of the name. Collective.
Status FindTable(RequestContext& ccx, std::string_view name, SharedTable& table);

// The same for whoever needs the rows, which may be elsewhere.
Status FindWithRows(RequestContext& ccx, std::string_view name, SharedTable& table);

// All rows of a table that the request has made itself: nobody else has a say in it.
inline Work WholeTable(const SharedTable& table) {
  Work work;
  work.table = table;
  work.file = table->file;
  return work;
}

// Of this name, made now, without columns and rows.
ServerTable NewTable(const InstanceState& instance, std::string_view name);

// Counts the rows of all processes after the last one has come. Collective.
void FinishFile(RequestContext& ccx, TableFile& file);

// Groups the rows of a plain file by the columns that the table names, and orders them as the request orders
// texts.
Status PartitionTable(RequestContext& ccx, ServerTable& table, bool compress);

// Puts another state of the request's table into the place of the one that it has found: in all processes or
// in none. Collective.
Status ReplaceTable(RequestContext& ccx, const std::shared_ptr<ServerTable>& next);

// Takes a name in all processes or in none. Fails with ZOLT_E_TABLE_EXISTS. Collective.
Status ReserveName(RequestContext& ccx, std::string_view name, TableList::Reservation& reservation);
// Lets other requests use a finished table, if they may read what it is made from. Collective.
void ShowTable(RequestContext& ccx, TableList::Reservation name, std::shared_ptr<ServerTable> table);

// The name that a temporary table is to get, as tables are known.
std::string NewName(const RequestContext& ccx);
// Fails with ZOLT_E_TABLE_NAME_IN_USE, journaled, when a table has the name.
Status CheckIsFree(RequestContext& ccx, std::string_view name);

}  // namespace zolt
