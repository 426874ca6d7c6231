// Runs a client's program for each row, and returns the resulting rows or a new table.
#include "actions/rows/wire.h"
#include "engines/new_tables/derive.h"
#include "engines/sort/ordered_rows.h"
#include "request/parameters.h"
#include "request/program_log.h"
#include "request/reply.h"
#include "request/wire.h"

namespace zolt {
namespace {

struct ScoreRequest : QJPLIM_SCORE_PARMS {
  std::vector<Text> columns, variables;
  Text program;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCORE_PARMS>(*this);
    list.Elements(program, programChars);
    list.Names("varNames=", columns, columnChars, columnCount);
    list.Item("scoringcode=", program);
    list.Names("symbolnames=", variables, variableChars, variableCount);
  }
};

void WriteDescription(ClientLink& client, const ServerTable& table) {
  client.Write(std::int32_t{1});
  ScoreHeader header{};
  header.columnCount = static_cast<std::int32_t>(table.columns->size());
  header.recordLength = static_cast<std::int32_t>(table.file->RowLength());
  header.rowCount = static_cast<std::int32_t>(table.file->liveRows);
  client.Write(header);
  for (const qjVar& column : *table.columns) {
    ScoreColumn record{};
    record.nameChars = FillField(record.name, column.name);
    record.length = static_cast<std::int32_t>(column.length);
    record.offset = column.offset;
    record.type = column.type == qjVar::kNumeric ? QJPLIM_FETCH::kNumeric : QJPLIM_FETCH::kCharacter;
    client.Write(record);
  }
}

Status SendTable(RequestContext& ccx, const SharedTable& table) {
  FinishFile(ccx, *table->file);
  const VisibleTable visible = WholeTable(table);
  std::unique_ptr<OrderedRows> rows;
  RETURN_IF_FAILED(FindTableOrder(ccx, visible, table->file->liveRows, rows));
  RecordLayout records(RecordLayout::Head::None);
  for (const qjVar& column : *table->columns) records.Add(PlaceOf(column));

  SendRCAndMessages(ccx, {});
  WriteDescription(ccx.client, *table);
  return SendRows(ccx, *rows, 0, rows->Total(), records);
}

}  // namespace

Status ScoreTable(RequestContext& ccx) {
  Parameters<ScoreRequest> query(ccx);
  RETURN_IF_FAILED(query.Read());
  const bool isByPartition = IsByPartition(ccx);
  using enum DeriveOptions::Partitions;
  TemporaryTable newTable;
  const Status status = DeriveRows(
      ccx, {query.program, query.variables, query.columns, isByPartition ? Always : WhenRead}, newTable);
  if (ccx.programLog) ccx.programLog->isNamedTwice = ClientLevel(ccx) > 1;
  if (WantsTable(ccx)) return SendTempTableResult(ccx, status, newTable);
  RETURN_IF_FAILED(status);
  return SendTable(ccx, newTable.table);
}

}  // namespace zolt
