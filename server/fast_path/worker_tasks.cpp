#include "server/fast_path/worker_tasks.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "engines/new_tables/row_distributor.h"
#include "request/body.h"
#include "request/forced_failure.h"
#include "request/tables.h"
#include "runtime/varlist/blob.h"
#include "scan/stream_rows.h"
#include "server/communicator_pool.h"
#include "server/fast_path/local_tables.h"
#include "server/replicas/table_copy.h"
#include "tables/row_ranges.h"

namespace zolt {
namespace {

using RowBytes = std::vector<std::byte>;

// Runs a step in all processes. When it returns, all have released what they used, such as the name of a
// table that may be added again.
template <typename Step>
Status RunTask(const InstanceState& instance, Communicator& grid, Step step) {
  ForceFailure(instance.host, grid);
  const Status status = AttemptCollective(grid, step);
  grid.Barrier();
  return status;
}

template <typename Step>
Status WithCaptains(RequestContext& ccx, CaptainCommand::Order order, Step step) {
  std::shared_ptr<Communicator> grid;
  const auto isWanted = [] { return true; };  // the task is short
  RETURN_IF_FAILED(
      ccx.instance.Data<CommunicatorPool>().Open({.order = order, .header = ccx.header}, {}, isWanted, grid));
  return RunTask(ccx.instance, *grid, [&] { return step(*grid); });
}

// Collects the rows of all processes in the General, in their order and without deleted ones. Collective.
Status GatherRows(Communicator& grid, const TableFile& file, RowBytes& rows) {
  const int general = grid.Size() - 1;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    return StreamRows({.file = &file}, [&rows](std::span<const std::byte> some) {
      return rows.insert(rows.end(), some.begin(), some.end()), Status();
    });
  }));
  const std::vector<PlacedRowRange> order = OrderRowRanges(grid, RowRangesOf(file, CountedRows::Live));
  if (grid.Rank() != general) return SendWhole(grid, rows, general, TableCopy::kTag), Status();
  std::vector<RowBytes> ofProcesses(static_cast<std::size_t>(general));
  Status status;
  for (int captain = 0; captain < general; ++captain) {
    KeepFirst(status,
              ReceiveWhole(grid, ofProcesses[static_cast<std::size_t>(captain)], captain, TableCopy::kTag));
  }
  RETURN_IF_FAILED(status);
  return Attempt([&] {
    std::vector<std::size_t> taken(ofProcesses.size());
    for (const PlacedRowRange& rowRange : order) {
      const auto owner = static_cast<std::size_t>(rowRange.owner);
      const std::size_t bytes = static_cast<std::size_t>(rowRange.rows) * file.RowLength();
      const std::span some = std::span(ofProcesses[owner]).subspan(taken[owner], bytes);
      rows.insert(rows.end(), some.begin(), some.end());
      taken[owner] += bytes;
    }
    return Status();
  });
}

// Fails if the name refers to another table than the one that the General has found, since that may be large.
Status SendRows(InstanceState& instance, Communicator& grid, std::string_view name, const SharedTable& asked,
                RowBytes& rows) {
  SharedTable table;
  {
    const TableLock tables(instance.Data<LoadedTables>().list, grid);
    const auto find = [&] {
      RETURN_IF_FAILED(tables->Find(name, table));
      return !asked || asked == table ? Status() : ZOLT_E_TABLE_IN_CHANGE;
    };
    RETURN_IF_FAILED(Agreed(grid, find));
  }
  return GatherRows(grid, *table->file, rows);
}

// Describes a table that was derived from a local copy. Such tables have no partitions.
struct TableDescription {
  struct Numbers {
    std::uint64_t rowLength;
    EncodingId encoding;
    bool isCompressed;
  } numbers{};
  std::string name{};
  std::vector<std::byte> columns{};
  Text formatCatalog{};

  static TableDescription Of(const ServerTable& table) {
    return {{table.file->RowLength(), table.encoding->Id(), table.file->IsCompressed()},
            table.name,
            zqjvCreateBlobFromVarList(*table.columns),
            table.formatCatalogs.empty() ? Text() : table.formatCatalogs.front()};
  }
  void Broadcast(Communicator& grid) {
    const int general = grid.Size() - 1;
    grid.Broadcast(numbers, general);
    BroadcastWhole(grid, general, name);
    BroadcastWhole(grid, general, columns);
    BroadcastWhole(grid, general, formatCatalog);
  }
  ServerTable Define(const InstanceState& instance) const {
    ServerTable table = NewTable(instance, name);
    table.isTemporary = true;
    table.encoding = CreateTranscoder(numbers.encoding);
    table.columns = std::make_shared<const qjVarList>(zqjvCreateVarListFromBlob(columns).value());
    if (!formatCatalog.empty()) table.formatCatalogs = {formatCatalog};
    return table;
  }
};

// Sends compressed blocks as they are: the rows of a large model take many times their space. A table with
// few blocks is distributed by rows, so that all processes get some. Local tables never change, so they have
// no deleted rows.
Status SendLocalRows(const TableFile& file, RowDistributor& distributor,
                     const std::function<Status()>& check) {
  const std::size_t workers = distributor.WorkerCount();
  std::span blocks = file.Blocks();
  if (!file.IsCompressed() || blocks.size() < workers) {
    return StreamRows({.file = &file}, [&](std::span<const std::byte> rows) {
      const Status status = check();
      return status.Ok() ? distributor.Add(rows) : status;
    });
  }
  while (!blocks.empty()) {
    RETURN_IF_FAILED(check());
    const std::span some = blocks.first(std::min(workers, blocks.size()));
    RETURN_IF_FAILED(distributor.AddBlocks(some));
    blocks = blocks.subspan(some.size());
  }
  return {};
}

// Distributes the rows of a table that only the General has, and publishes it in all processes. `local` is
// null in the Captains. If the General gives the request that needs the table, stops when that should end.
// Collective.
Status DistributeTable(InstanceState& instance, Communicator& grid, TableList::Reservation& name,
                       const ServerTable* local, const RequestContext* request) {
  LoadedTables& tables = instance.Data<LoadedTables>();
  TableDescription description;
  const Status described =
      local ? Attempt([&] { return description = description.Of(*local), Status(); }) : Status();
  description.Broadcast(grid);
  std::shared_ptr<ServerTable> table;
  const auto define = [&] {
    RETURN_IF_FAILED(local ? described : tables.list.Reserve(description.name, name));
    table = std::make_shared<ServerTable>(local ? *local : description.Define(instance));
    table->file = std::make_shared<TableFile>(description.numbers.rowLength, tables.Limit(),
                                              description.numbers.isCompressed);
    return Status();
  };
  RETURN_IF_FAILED(Agreed(grid, define));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    if (!local) return ReceiveDistributedRows(grid, *table->file);
    RowDistributor distributor(grid, *table);
    const auto check = [request] { return request ? CheckForInterrupt(*request) : Status(); };
    return Attempt([&] { return SendLocalRows(*local->file, distributor, check); });
  }));
  table->file->globalRows = table->file->liveRows = NumberRows(grid, *table->file);
  TableLock(tables.list, grid)->Publish(std::move(name), std::move(table));
  return {};
}

// `request`: the one that needs the tables, see DistributeTable.
LocalTables::Publish ToCaptains(RequestContext& ccx, const RequestContext* request) {
  return [&ccx, request](TableList::Reservation& name, const ServerTable& table) {
    return WithCaptains(ccx, CaptainCommand::kReceiveTable, [&](Communicator& grid) {
      return DistributeTable(ccx.instance, grid, name, &table, request);
    });
  };
}

}  // namespace

Status FetchRows(RequestContext& ccx, RowBytes& rows) {
  return WithCaptains(ccx, CaptainCommand::kSendRows, [&](Communicator& grid) {
    return SendRows(ccx.instance, grid, ccx.header.TableName(), ccx.visible.table, rows);
  });
}

Status PublishNamedTables(RequestContext& ccx) {
  LocalTables& local = ccx.instance.Data<LocalTables>();
  RETURN_IF_FAILED(local.HandOver(ccx.header.TableName(), ToCaptains(ccx, &ccx)));
  if (!ccx.body.tables) return {};
  for (const std::string& name : ccx.body.tables->names)
    RETURN_IF_FAILED(local.HandOver(name, ToCaptains(ccx, &ccx)));
  return {};
}

void PublishLocalTables(RequestContext& ccx) {
  ccx.instance.Data<LocalTables>().HandOverAll(ToCaptains(ccx, nullptr));
}

void RunWorkerTask(InstanceState& instance, const CaptainCommand& call, Communicator& grid) {
  (void)RunTask(instance, grid, [&] {
    TableList::Reservation name;
    if (call.order == CaptainCommand::kReceiveTable)
      return DistributeTable(instance, grid, name, nullptr, nullptr);
    RowBytes rows;
    return SendRows(instance, grid, call.header.TableName(), nullptr, rows);
  });
}

}  // namespace zolt
