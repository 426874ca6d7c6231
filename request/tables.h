// Access to the tables of the server for requests.
#pragma once

#include <memory>

#include "request/request.h"
#include "tables/catalog.h"
#include "tables/partitions.h"
#include "tables/table.h"

namespace zolt {

// Tables with statistics about the server, created for each request that names them. Other tables can't have
// these names.
inline constexpr std::string_view kMemoryStatistics = "_T_ZOLTMEMORY";
inline constexpr std::string_view kTableStatistics = "_T_TABLEMEMORY";
inline bool IsAboutServer(std::string_view name) {
  return name == kMemoryStatistics || name == kTableStatistics;
}

// The tables of this process.
class LoadedTables final : public InstanceData, public TableCatalog {
 public:
  explicit LoadedTables(InstanceState& instance) : server(instance) {}

  // Sub-action of Settablelifetime by which the server itself drops tables whose lifetime is over.
  static constexpr std::int32_t kDropExpired = 0x8776;
  void Housekeep() override;

  MemoryLimit Limit() const {
    return {server.memoryPercent, server.virtualBytes, columnCaches, server.role != Role::Soloist};
  }

 private:
  InstanceState& server;
};

inline LoadedTables& TablesOf(RequestContext& ccx) { return ccx.instance.Data<LoadedTables>(); }

// Whether there is memory for results of this size: one for all rows and one for each thread.
inline Status CheckForResults(RequestContext& ccx, double bytes) {
  return TablesOf(ccx).Limit().CheckTemporaryMemory(bytes * static_cast<double>(ccx.Threads().Size() + 1));
}

// Locks the list of tables in all processes of the request.
inline TableLock LockTables(RequestContext& ccx) { return {TablesOf(ccx).list, ccx.Grid()}; }

// Finds a table so that all processes get the same one, although other requests may drop it and load another
// one of the same name. Collective.
Status FindTable(RequestContext& ccx, std::string_view name, SharedTable& table);

// The same for requests that need the rows, which may be only in a read replica. Collective.
Status FindWithRows(RequestContext& ccx, std::string_view name, SharedTable& table);

// All rows of a table that the request has created itself, without access checks.
inline VisibleTable WholeTable(const SharedTable& table) {
  VisibleTable visible;
  visible.table = table;
  visible.file = table->file;
  return visible;
}

// A new table without columns and rows, created now.
ServerTable NewTable(const InstanceState& instance, std::string_view name);

// Counts the rows of all processes once they are complete. Collective.
void FinishFile(RequestContext& ccx, TableFile& file);

// Partitions the rows of a table by the columns that it names, with texts in the request's order.
Status PartitionTable(RequestContext& ccx, ServerTable& table, bool compress);

// Replaces the request's table by another state of it, in all processes or in none. Collective.
Status ReplaceTable(RequestContext& ccx, const std::shared_ptr<ServerTable>& next);

// Reserves a name in all processes or in none. Fails with ZOLT_E_TABLE_EXISTS. Collective.
Status ReserveName(RequestContext& ccx, std::string_view name, TableList::Reservation& reservation);
// Publishes a finished table, so that other requests can use it if they may read the tables that it is
// derived from. Collective.
void PublishTable(RequestContext& ccx, TableList::Reservation name, std::shared_ptr<ServerTable> table);

// The new name for a temporary table, in the form in which the server stores names.
std::string NewName(const RequestContext& ccx);
// Fails with ZOLT_E_TABLE_NAME_IN_USE, journaled, if a table has this name.
Status CheckIsFree(RequestContext& ccx, std::string_view name);

}  // namespace zolt
