#include "request/temporary.h"

#include <algorithm>
#include <array>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/finish_table.h"
#include "request/flags.h"
#include "request/local_tables.h"
#include "request/reply.h"
#include "request/source_keys.h"
#include "request/table_info.h"
#include "request/wire.h"
#include "runtime/process/clock.h"
#include "runtime/text/format.h"

namespace zolt {
namespace {

// Generates the same name in all processes.
Status MakeName(RequestContext& ccx, std::string& name) {
  if (ccx.instance.requestTemporaryName) {
    return ccx.instance.requestTemporaryName(ccx, name);
  }
  std::array<std::uint64_t, 2> random{NewKey(ccx.instance.host), NewKey(ccx.instance.host)};
  ccx.Grid().Broadcast(random, ccx.Grid().Size() - 1);
  const Text text = qjzFormat(
      "_T_%X_%lX", {static_cast<std::int64_t>(random[0] >> 32), static_cast<std::int64_t>(random[1] >> 1)});
  name.assign(text.begin(), text.end());
  return {};
}

// If our own command line is interrupted it can't drop its tables any more, so they expire. Other clients may
// rely on their tables. The tables of a read replica are dropped together with the grid's.
bool GoesWhenIdle(const RequestContext& ccx) {
  return IsOurClient(ccx) && !ccx.instance.requestTemporaryName;
}

std::shared_ptr<ServerTable> Describe(const RequestContext& ccx, const std::string& name) {
  constexpr double kIdle = 600;  // seconds
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, name));
  table->isTemporary = true;
  if (GoesWhenIdle(ccx)) table->identity->lifetime = -kIdle;
  if (ccx.visible.table) CopyTableSettings(*table, *ccx.visible.table);
  return table;
}

// Whether the General of a grid has trained a model on a small table without the other processes.
bool IsLocalModel(RequestContext& ccx) {
  return ccx.instance.role == Role::General && ccx.Grid().Size() == 1 &&
         ccx.action->effort == Action::Effort::Model;
}

void AddLocal(RequestContext& ccx, TableList::Reservation name, std::shared_ptr<ServerTable> table) {
  StoreSourceKeys(ccx, *table);
  ccx.instance.localTables->Add(std::move(name), std::move(table));
}

// Another request may have published the table in all processes in the meantime.
void DropLocal(InstanceState& instance, const ServerTable& table) {
  if (instance.localTables->Drop(table)) return;
  QJPLIM_ACTION header{};
  header.action = action::dropTable;
  header.flags = flag::readByGeneral;
  FillField(header.tableName, table.name);
  instance.request(header);
}

}  // namespace

bool WantsTable(const RequestContext& ccx) { return ccx.header.flags2 & flag2::resultAsTable; }

void CopyTableSettings(ServerTable& table, const ServerTable& source) {
  table.encoding = source.encoding;
  table.formatCatalogs = source.formatCatalogs;
}

Rows RowsLike(const RequestContext& ccx, const VisibleTable& source) {
  return IsOurClient(ccx) && source.table->file->IsCompressed() ? Rows::Compressed : Rows::Plain;
}

Status AddTempTable(RequestContext& ccx, const RowLayout& layout, TemporaryTable& made, Rows rows) {
  std::string name;
  RETURN_IF_FAILED(MakeName(ccx, name));
  return Agreed(ccx, [&] {
    if (layout.RowLength() > layout.kLongestRow) return ZOLT_E_NO_MEMORY;
    RETURN_IF_FAILED(TablesOf(ccx).list.Reserve(name, made.name));
    made.table = Describe(ccx, name);
    made.table->columns = layout.Columns();
    made.table->file =
        std::make_shared<TableFile>(layout.RowLength(), TablesOf(ccx).Limit(), rows == Rows::Compressed);
    return Status();
  });
}

Status CheckTempTablePreSend(RequestContext& ccx, Status status, std::span<TemporaryTable> made) {
  if (status.Ok()) status = checkSocketConnection(ccx);
  for (TemporaryTable& each : made) {
    if (status.Failed()) {
      each = {};
    } else if (each.table) {
      FinishTable(ccx, *each.table);
      (IsLocalModel(ccx) ? AddLocal : PublishTable)(ccx, std::move(each.name), each.table);
    }
  }
  return status;
}

void SendOneTempTable(RequestContext& ccx, const TemporaryTable& made) {
  if (!made.table) return ccx.client.Write(std::int32_t{0});
  ccx.client.Write(static_cast<std::int32_t>(made.table->name.size()));
  ccx.client.WriteBytes(made.table->name);
  if (ccx.header.flags2 & flag2::replyWithTableInfo) WriteTableInfo(ccx.client, *made.table);
}

Status CheckTempTablePostSend(RequestContext& ccx, Status status, std::span<TemporaryTable> made) {
  const auto isThere = [](const TemporaryTable& each) { return each.table != nullptr; };
  if (std::ranges::none_of(made, isThere)) return status;
  status = ReconcileStatus(ccx, status);
  if (status.Ok()) return status;
  if (IsLocalModel(ccx)) {
    for (const TemporaryTable& each : made) {
      if (each.table) DropLocal(ccx.instance, *each.table);
    }
    return status;
  }
  const auto tables = LockTables(ccx);
  for (const TemporaryTable& each : made) {
    if (each.table) (void)tables->Remove(*each.table);  // its rows go with `made`
  }
  return status;
}

Status SendTempTableResult(RequestContext& ccx, Status status, TemporaryTable& made) {
  status = CheckTempTablePreSend(ccx, status, {&made, 1});
  if (status.Failed()) return status;
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{made.table != nullptr});
  if (made.table) SendOneTempTable(ccx, made);
  return CheckTempTablePostSend(ccx, ccx.client.Flush(), {&made, 1});
}

}  // namespace zolt
