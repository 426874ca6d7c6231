#include <algorithm>
#include <vector>

#include "actions/tables/actions.h"
#include "actions/tables/keys.h"
#include "actions/tables/wire.h"
#include "tables/columns/row_layout.h"
#include "threads/protection.h"
#include "threads/reply.h"
#include "threads/tables.h"

namespace zolt {
namespace {

constexpr std::uint32_t kHandOverKeys = 0x1000;  // in flags2

struct Definition {
  QJPLIM_CREATETABLE record;
  Text partitionBy;
  Text orderBy;
  Text label;
  std::vector<QJPLIM_CREATECOLUMN> columns;
};

Status ReadDefinition(ClientLink& client, Definition& table) {
  RETURN_IF_FAILED(client.Read(table.record));
  RETURN_IF_FAILED(client.Read(table.partitionBy, table.record.partitionByLength));
  RETURN_IF_FAILED(client.Read(table.orderBy, table.record.orderByLength));
  RETURN_IF_FAILED(client.Read(table.label, table.record.labelLength));
  RETURN_IF_FAILED(client.Read(table.columns, table.record.columnCount));
  return {};
}

Status Check(const Definition& table) {
  const bool hasLengths = std::ranges::all_of(
      table.columns, [](const auto& column) { return column.type == qjVar::kNumeric || column.length > 0; });
  const bool isPlain = table.partitionBy.empty() && table.orderBy.empty();
  return table.columns.empty() || !hasLengths || !isPlain ? ZOLT_E_INVALID_OPTION : Status();
}

RowLayout LayOut(const std::vector<QJPLIM_CREATECOLUMN>& columns) {
  RowLayout layout;
  for (const QJPLIM_CREATECOLUMN& column : columns) {
    const TextView name = FieldText(column.name);
    const TextView format = FieldText(column.format);
    qjVar var = column.type == qjVar::kNumeric ? NumericColumn(name) : CharacterColumn(name, column.length);
    var.label = FieldText(column.label).substr(0, static_cast<std::size_t>(std::max(column.labelLength, 0)));
    if (!format.empty()) {
      var.format = format;
      var.formatD = column.formatDecimals;
      if (column.formatWidth > 0) var.formatWidth = var.formatW = column.formatWidth;
    }
    layout.AddVar(std::move(var));
  }
  return layout;
}

Status Define(RequestContext& ccx, const Definition& definition, ServerTable& table) {
  if (const Transcoder* encoding = CreateTranscoder(definition.record.encoding)) table.encoding = encoding;
  table.label = definition.label;
  const RowLayout layout = LayOut(definition.columns);
  table.columns = layout.Columns();
  table.file = std::make_shared<TableFile>(layout.RowLength(), TablesOf(ccx).limit,
                                           definition.record.options & QJPLIM_CREATETABLE::kCompress);
  RETURN_IF_FAILED(MakeKeys(ccx, table));
  return ccx.header.flags2 & kHandOverKeys ? HandOverKeys(ccx, table) : PublishKeys(ccx, table);
}

}  // namespace

Status CreateTable(RequestContext& ccx) {
  TableList::Reservation name;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const std::string_view wanted = ccx.header.TableName();
    return TablesOf(ccx).list.Reserve(wanted, name).Ok() ? Status()
                                                         : ccx.journal->Report(ZOLT_E_870, {wanted});
  }));
  const ProtectionEntry& right = ccx.instance.protection[InstanceState::kAddTables];
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Challenge(ccx, right, ZOLT_E_PERMISSION_VALUE); }));
  ccx.client.Write(std::int32_t{0});

  Definition definition;
  RETURN_IF_FAILED(ReadDefinition(ccx.client, definition));
  if (const Status status = Check(definition); status.Failed()) {
    if (ccx.header.flags2 & kHandOverKeys) WriteKeys(ccx.client, {});  // the client expects three
    return status;
  }
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, ccx.header.TableName()));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Define(ccx, definition, *table); }));
  ShowTable(ccx, std::move(name), std::move(table));
  return {};
}

}  // namespace zolt
