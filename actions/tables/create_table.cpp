#include <algorithm>
#include <vector>

#include "actions/tables/wire.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "runtime/text/strings.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

struct CreatedTable : QJPLIM_CREATETABLE {
  Text partitionBy;
  Text orderBy;
  Text label;
  std::vector<QJPLIM_CREATECOLUMN> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_CREATETABLE>(*this);
    list.Elements(partitionBy, partitionByLength);
    list.Elements(orderBy, orderByLength);
    list.Elements(label, labelLength);
    list.Elements(columns, columnCount);
  }
};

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

// Checks a list of names, each terminated by a NUL.
Status CheckNames(RequestContext& ccx, const qjVarList& columns, TextView names) {
  while (!names.empty()) {
    const TextView name = TakeName(names);
    if (!columns.FindName(name))
      return ccx.journal->Report(ZOLT_E_TABLE_VAR_NOT_FOUND, {name, ccx.header.TableName()});
  }
  return {};
}

// In uploads, "-" means descending order, but here it is part of the name.
Text InAscendingOrder(TextView names) {
  Text ordered;
  while (!names.empty()) (ordered += U'+').append(TakeName(names)) += U'\0';
  return ordered;
}

Status Define(RequestContext& ccx, const CreatedTable& definition, ServerTable& table) {
  const RowLayout layout = LayOut(definition.columns);
  if (!FitInto(*layout.Columns(), static_cast<std::int64_t>(layout.RowLength())))
    return ZOLT_E_INVALID_OPTION;
  table.columns = layout.Columns();
  RETURN_IF_FAILED(CheckNames(ccx, *table.columns, definition.partitionBy));
  const bool compress = definition.options & QJPLIM_CREATETABLE::kCompress;
  if (compress && !definition.orderBy.empty()) return ccx.journal->Report(ZOLT_E_COMPRESS_ORDERED);
  RETURN_IF_FAILED(CheckNames(ccx, *table.columns, definition.orderBy));
  if (const Transcoder* encoding = CreateTranscoder(definition.encoding)) table.encoding = encoding;
  table.label = definition.label;
  if (!ccx.body.formatCatalog.empty()) table.formatCatalogs = {ccx.body.formatCatalog};
  table.file = std::make_shared<TableFile>(layout.RowLength(), TablesOf(ccx).Limit(), compress);
  if (definition.partitionBy.empty()) return {};
  table.partitionBy = definition.partitionBy;
  table.orderBy = InAscendingOrder(definition.orderBy);
  RETURN_IF_FAILED(PartitionKey(table).Check(ccx.journal.get()));
  return PartitionTable(ccx, table, compress);
}

}  // namespace

Status CreateTable(RequestContext& ccx) {
  const std::string_view wanted = ccx.header.TableName();
  TableList::Reservation name;
  const Status reserved = ReserveName(ccx, wanted, name);
  // Another request may have created the table meanwhile.
  if (reserved == ZOLT_E_TABLE_EXISTS) return ccx.journal->Report(ZOLT_E_TABLE_NAME_IN_USE, {wanted});
  RETURN_IF_FAILED(reserved);
  ccx.client.Write(std::int32_t{0});

  Parameters<CreatedTable> definition(ccx);
  RETURN_IF_FAILED(definition.Read());
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, wanted));
  const Status status = Agreed(ccx, [&] {
    const Status defined = Define(ccx, definition, *table);
    return defined.Ok() ? MakeKeys(ccx, *table) : defined;
  });
  const bool expectsKeys = ccx.header.flags2 & flag2::handOverKeys;
  if (status.Failed()) {
    if (expectsKeys && ccx.instance.TalksToClients()) WriteKeys(ccx.client, {});
    return status;
  }
  const Status published = Agreed(ccx, [&] { return PublishKeys(ccx, *table); });
  // A client that gets the keys expects this status, whatever has failed.
  if (published.Failed()) return expectsKeys ? ZOLT_E_CLIENT_IO : published;
  PublishTable(ccx, std::move(name), std::move(table));
  return {};
}

}  // namespace zolt
