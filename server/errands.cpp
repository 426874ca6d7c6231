#include "server/errands.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engines/new_tables/dealer.h"
#include "request/body.h"
#include "request/forced_failure.h"
#include "request/lone_tables.h"
#include "request/tables.h"
#include "runtime/varlist/blob.h"
#include "scan/pass_rows.h"
#include "server/children/copy.h"
#include "server/lines.h"
#include "tables/stretches.h"

namespace zolt {
namespace {

using RowBytes = std::vector<std::byte>;

// What it has held is free in all processes when it ends: the name of a table that may be brought again.
template <typename Step>
Status DoErrand(const InstanceState& instance, Communicator& grid, Step step) {
  ForceFailure(instance.host, grid);
  const Status status = AttemptTogether(grid, step);
  grid.Barrier();
  return status;
}

template <typename Step>
Status WithCaptains(RequestContext& ccx, Call::Order order, Step step) {
  std::shared_ptr<Communicator> grid;
  const auto isWanted = [] { return true; };  // it is over at once
  RETURN_IF_FAILED(
      ccx.instance.Kept<Lines>().Open({.order = order, .header = ccx.header}, {}, isWanted, grid));
  return DoErrand(ccx.instance, *grid, [&] { return step(*grid); });
}

// Of all processes, in their order and without those that are deleted. Only the General gets them.
// Collective.
Status GatherRows(Communicator& grid, const TableFile& file, RowBytes& rows) {
  const int general = grid.Size() - 1;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    return PassRows({.file = &file}, [&rows](std::span<const std::byte> some) {
      return rows.insert(rows.end(), some.begin(), some.end()), Status();
    });
  }));
  const std::vector<PlacedStretch> order = PutInOrder(grid, StretchesOf(file, CountedRows::Live));
  if (grid.Rank() != general) return SendWhole(grid, rows, general, Copy::kTag), Status();
  std::vector<RowBytes> ofProcesses(static_cast<std::size_t>(general));
  Status status;
  for (int captain = 0; captain < general; ++captain) {
    KeepFirst(status,
              ReceiveWhole(grid, ofProcesses[static_cast<std::size_t>(captain)], captain, Copy::kTag));
  }
  RETURN_IF_FAILED(status);
  return Attempt([&] {
    std::vector<std::size_t> taken(ofProcesses.size());
    for (const PlacedStretch& stretch : order) {
      const auto owner = static_cast<std::size_t>(stretch.owner);
      const std::size_t bytes = static_cast<std::size_t>(stretch.rows) * file.RowLength();
      const std::span some = std::span(ofProcesses[owner]).subspan(taken[owner], bytes);
      rows.insert(rows.end(), some.begin(), some.end());
      taken[owner] += bytes;
    }
    return Status();
  });
}

// Fails when the name no longer stands for what the General has asked about, which may be large by now.
Status BringRows(InstanceState& instance, Communicator& grid, std::string_view name, const SharedTable& asked,
                 RowBytes& rows) {
  SharedTable table;
  {
    const TableLock tables(instance.Kept<LoadedTables>().list, grid);
    const auto find = [&] {
      RETURN_IF_FAILED(tables->Find(name, table));
      return !asked || asked == table ? Status() : ZOLT_E_TABLE_IN_CHANGE;
    };
    RETURN_IF_FAILED(Agreed(grid, find));
  }
  return GatherRows(grid, *table->file, rows);
}

// All there is to know of a table that is made of one that has a copy: it has no partitions.
struct NewTableWords {
  struct Numbers {
    std::uint64_t rowLength;
    EncodingId encoding;
    bool isCompressed;
  } numbers{};
  std::string name{};
  std::vector<std::byte> columns{};
  Text formatCatalog{};

  static NewTableWords Of(const ServerTable& table) {
    return {{table.file->RowLength(), table.encoding->Id(), table.file->IsCompressed()},
            table.name,
            zqjvCreateBlobFromVarList(*table.columns),
            table.formatCatalogs.empty() ? Text() : table.formatCatalogs.front()};
  }
  void Tell(Communicator& grid) {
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

// The General has the table, of which the Captains know nothing yet. Collective.
Status DealTable(InstanceState& instance, Communicator& grid, TableList::Reservation& name,
                 const ServerTable* lone) {
  LoadedTables& tables = instance.Kept<LoadedTables>();
  NewTableWords words;
  const Status told = lone ? Attempt([&] { return words = words.Of(*lone), Status(); }) : Status();
  words.Tell(grid);
  std::shared_ptr<ServerTable> table;
  const auto define = [&] {
    RETURN_IF_FAILED(lone ? told : tables.list.Reserve(words.name, name));
    table = std::make_shared<ServerTable>(lone ? *lone : words.Define(instance));
    table->file =
        std::make_shared<TableFile>(words.numbers.rowLength, tables.Limit(), words.numbers.isCompressed);
    return Status();
  };
  RETURN_IF_FAILED(Agreed(grid, define));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    if (!lone) return TakeDealtRows(grid, *table->file);
    RowDealer dealer(grid, *table);
    const auto deal = [&](std::span<const std::byte> rows) { return dealer.Add(rows); };
    return Attempt([&] { return PassRows({.file = lone->file.get()}, deal); });
  }));
  table->file->globalRows = table->file->liveRows = NumberRows(grid, *table->file);
  TableLock(tables.list, grid)->Publish(std::move(name), std::move(table));
  return {};
}

LoneTables::Publish ToCaptains(RequestContext& ccx) {
  return [&ccx](TableList::Reservation& name, const ServerTable& table) {
    return WithCaptains(ccx, Call::kTakeTable,
                        [&](Communicator& grid) { return DealTable(ccx.instance, grid, name, &table); });
  };
}

}  // namespace

Status FetchRows(RequestContext& ccx, RowBytes& rows) {
  return WithCaptains(ccx, Call::kGiveRows, [&](Communicator& grid) {
    return BringRows(ccx.instance, grid, ccx.header.TableName(), ccx.work.table, rows);
  });
}

Status HandOverNamedTables(RequestContext& ccx) {
  LoneTables& lone = ccx.instance.Kept<LoneTables>();
  RETURN_IF_FAILED(lone.HandOver(ccx.header.TableName(), ToCaptains(ccx)));
  if (!ccx.body.tables) return {};
  for (const std::string& name : ccx.body.tables->names)
    RETURN_IF_FAILED(lone.HandOver(name, ToCaptains(ccx)));
  return {};
}

void HandOverTables(RequestContext& ccx) { ccx.instance.Kept<LoneTables>().HandOverAll(ToCaptains(ccx)); }

void RunErrand(InstanceState& instance, const Call& call, Communicator& grid) {
  (void)DoErrand(instance, grid, [&] {
    TableList::Reservation name;
    if (call.order == Call::kTakeTable) return DealTable(instance, grid, name, nullptr);
    RowBytes rows;
    return BringRows(instance, grid, call.header.TableName(), nullptr, rows);
  });
}

}  // namespace zolt
