// Exports a table to its client as a stream that ImportTable can read. A client of a grid is connected to
// each process, and gets from each its rows.
#include <algorithm>
#include <utility>

#include "actions/files/wire.h"
#include "engines/sort/sort.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/reply.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "scan/stream_rows.h"
#include "scan/visible_rows.h"
#include "tables/columns/computed.h"
#include "tables/columns/format_catalogs.h"
#include "tables/table.h"

namespace zolt {
namespace {

// The program of computed columns, with the number of the first one.
struct SentFormula {
  std::int32_t column;
  TextView program;
};

// Description of the table that precedes its rows, see ExportHeader.
struct SentTable {
  std::vector<std::byte> columns;
  std::int32_t flags = 0;
  Text formatCatalog;
  TextView partitionBy, orderBy;
  std::vector<SentFormula> formulas;
};

SentTable Describe(const RequestContext& ccx) {
  const ServerTable& table = *ccx.visible.table;
  SentTable description;
  description.columns = zqjvCreateBlobFromVarList(*table.columns);
  description.formatCatalog = JoinCatalogs(table.formatCatalogs);
  if (!(ccx.header.importFlags & transfer::withoutPartitions) && !table.partitionBy.empty()) {
    description.flags = upload::partitioned | upload::placed | (table.orderBy.empty() ? 0 : upload::ordered);
    description.partitionBy = table.partitionBy;
    description.orderBy = table.orderBy;
  }
  if (IsOurClient(ccx) && table.file->IsCompressed()) description.flags |= upload::compress;
  if (!table.computed) return description;
  for (const Formula& formula : table.computed->formulas) {
    const qjVar* const column = table.columns->FindName(formula.names.front());
    description.formulas.push_back({column->tag, formula.program});
  }
  return description;
}

std::int64_t Length(TextView text) { return static_cast<std::int64_t>(text.size()); }

ExportHeader HeaderOf(const VisibleTable& visible, const SentTable& description) {
  ExportHeader header{.columnsLength = static_cast<std::int64_t>(description.columns.size()),
                      .recordLength = static_cast<std::int64_t>(visible.file->RowLength()),
                      .labelLength = Length(visible.table->label),
                      .formatCatalogLength = Length(description.formatCatalog),
                      .partitionByLength = Length(description.partitionBy),
                      .orderByLength = Length(description.orderBy),
                      .largestBlock = 0,
                      .longestFormula = 0};
  std::size_t largest = 0, all = 0;
  for (const TableFile::Place& place : visible.file->Blocks()) {
    largest = std::max(largest, place.block->bytes);
    all += place.block->bytes;
  }
  header.largestBlock = static_cast<std::int64_t>(std::max(largest, std::min(all, kStreamChunkBytes)));
  for (const SentFormula& formula : description.formulas) {
    header.longestFormula = std::max(header.longestFormula, Length(formula.program));
  }
  return header;
}

void Send(RequestContext& ccx, const SentTable& description) {
  ClientLink& client = ccx.client;
  client.Write(std::span(description.columns));
  client.Write(ccx.visible.table->encoding->Id());
  client.Write(description.flags);
  for (const TextView text : {TextView(ccx.visible.table->label), TextView(description.formatCatalog),
                              description.partitionBy, description.orderBy}) {
    client.WriteText(text);
  }
  client.Write(static_cast<std::int32_t>(description.formulas.size()));
  for (const auto& [column, program] : description.formulas) {
    client.Write(column);
    client.Write(static_cast<std::int32_t>(program.size()));
    client.WriteText(program);
  }
}

// Returns the file with deleted rows restored, except purged ones.
std::shared_ptr<TableFile> WithDeletedRows(const TableFile& file) {
  auto all = std::make_shared<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  for (const TableFile::Place& place : file.Blocks()) {
    std::vector<RowMark> marks;
    if (place.marks) marks = place.marks->marks;
    std::ranges::replace(marks, RowMark::Deleted, RowMark::Live);
    all->ShareBlock(place.block, RowMarks::Of(std::move(marks)), place.numbers);
  }
  return all;
}

// Determines the largest chunk that StreamRows yields. The size of blocks would reveal hidden rows.
Status MeasureChunks(const RowSource& source, std::int64_t& largest) {
  largest = 0;
  return StreamRows(source, [&largest](std::span<const std::byte> rows) {
    largest = std::max(largest, std::ssize(rows));
    return Status();
  });
}

Status SendRows(RequestContext& ccx, const RowSource& source) {
  return StreamRows(source, [&ccx](std::span<const std::byte> rows) {
    ccx.client.Write(static_cast<std::int64_t>(rows.size()));
    ccx.client.Write(rows);
    return ccx.client.Flush();
  });
}

// Lists the row ranges of all processes in table order. Collective.
Status FindTurns(RequestContext& ccx, const VisibleTable& visible, std::vector<ExportedRange>& turns) {
  std::unique_ptr<OrderedRows> rows;
  RETURN_IF_FAILED(FindTableOrder(ccx, visible, kAllRows, rows));
  for (const auto& [owner, count] : rows->OwnersInOrder(0, rows->Total())) turns.push_back({owner, count});
  return {};
}

}  // namespace

Status CheckExport(RequestContext& ccx) {
  // A client that is only connected to the coordinator would get a table without rows.
  const bool isComplete = ccx.instance.role == Role::Soloist || ccx.client.IsReadByAll();
  if (!isComplete) return ZOLT_E_INVALID_OPTION;
  for (const qjVar& column : *ccx.visible.table->columns) RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
  return {};
}

Status ExportTable(RequestContext& ccx) {
  const ClientLink::DirectExchange exchange(ccx.client);
  RETURN_IF_FAILED(ccx.client.ReadConsent(ZOLT_E_STOPPED_BY_CLIENT));
  SentTable description;
  ExportHeader header;
  VisibleTable visible = ccx.visible;
  RowSource rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (ccx.header.importFlags & transfer::withDeletedRows) visible.file = WithDeletedRows(*visible.file);
    description = Describe(ccx);
    header = HeaderOf(visible, description);
    const Status found = OpenVisibleRows(ccx, visible, rows);
    return found.Ok() && HidesRows(visible) ? MeasureChunks(rows, header.largestBlock) : found;
  }));
  const bool withTurns = ccx.header.importFlags & transfer::withTurns;
  std::vector<ExportedRange> turns;
  if (withTurns) RETURN_IF_FAILED(FindTurns(ccx, visible, turns));
  const std::int64_t largest = ccx.Grid().Maximum(header.largestBlock);
  if (ccx.instance.TalksToClients() && ccx.header.actionCount == 0) header.largestBlock = largest;
  ccx.client.Write(header);
  RETURN_IF_FAILED(ccx.client.ReadConsent(ZOLT_E_STOPPED_BY_CLIENT));
  Send(ccx, description);
  if (withTurns && ccx.instance.TalksToClients()) {
    ccx.client.Write(std::ssize(turns));
    ccx.client.Write(std::as_bytes(std::span(turns)));
  }
  Status status = Attempt([&] { return SendRows(ccx, rows); });
  ccx.client.Write(status.Ok() ? std::int64_t{0} : std::int64_t{-1});
  KeepFirst(status, ccx.client.Flush());  // the client may read the processes one after the other
  return Agreed(ccx, [&] { return status; });
}

}  // namespace zolt
