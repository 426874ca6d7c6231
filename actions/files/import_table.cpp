// Creates a table from the stream that ExportTable sends. Each process reads the rows that it will store from
// its own connection.
#include <algorithm>
#include <array>
#include <vector>

#include "actions/files/wire.h"
#include "engines/new_tables/row_distributor.h"
#include "request/finish_table.h"
#include "request/flags.h"
#include "request/formulas.h"
#include "request/replace.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "scan/visible_rows.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// The program of computed columns, with the number of the first one.
struct ReceivedFormula {
  std::int32_t column;
  Text program;
};

// Description of the table that precedes its rows, see ExportHeader.
struct ReceivedTable {
  ExportHeader header{};
  std::vector<std::byte> columns;
  std::int32_t encoding = 0;
  std::uint32_t flags = 0;
  Text label, formatCatalog, partitionBy, orderBy;
  std::vector<ReceivedFormula> formulas;
};

Status ReadDescription(ClientLink& client, ReceivedTable& table) {
  const ExportHeader& header = table.header;
  RETURN_IF_FAILED(client.Read(table.header));
  if (header.columnsLength == 0) return {};  // without a reply
  client.Write(std::int32_t{0});
  RETURN_IF_FAILED(client.Read(table.columns, header.columnsLength));
  RETURN_IF_FAILED(client.Read(table.encoding));
  RETURN_IF_FAILED(client.Read(table.flags));
  RETURN_IF_FAILED(client.Read(table.label, header.labelLength));
  RETURN_IF_FAILED(client.Read(table.formatCatalog, header.formatCatalogLength));
  RETURN_IF_FAILED(client.Read(table.partitionBy, header.partitionByLength));
  RETURN_IF_FAILED(client.Read(table.orderBy, header.orderByLength));
  std::int32_t count;
  RETURN_IF_FAILED(client.Read(count));
  for (; count > 0; --count) {
    std::int32_t length;
    ReceivedFormula& formula = table.formulas.emplace_back();
    RETURN_IF_FAILED(client.Read(formula.column));
    RETURN_IF_FAILED(client.Read(length));
    RETURN_IF_FAILED(client.Read(formula.program, length));
  }
  return {};
}

// Separates stored columns from those that formulas compute. Each formula computes the columns from its own
// one up to that of the next formula.
Status FindFormulas(const qjVarList& all, const std::vector<ReceivedFormula>& numbered, qjVarList& stored,
                    std::vector<Formula>& formulas) {
  auto next = numbered.begin();
  std::int32_t number = 0;
  for (qjVar column : all) {
    ++number;
    column.measure = 0;  // levels belong to the exported table
    if (column.offset >= 0) {
      stored.AddVar(std::move(column));
      continue;
    }
    if (next != numbered.end() && next->column == number) formulas.push_back({{}, (next++)->program});
    if (formulas.empty()) return ZOLT_E_INVALID_OPTION;
    formulas.back().names.push_back(column.name);
  }
  return next == numbered.end() ? Status() : ZOLT_E_INVALID_OPTION;
}

Status Define(RequestContext& ccx, ReceivedTable& read, ServerTable& table, std::vector<Formula>& formulas) {
  qjVarList stored(qjVarList::Namesakes::Keep);
  const std::optional all = read.columns.empty() ? qjVarList() : zqjvCreateVarListFromBlob(read.columns);
  if (!all) return ZOLT_E_INVALID_OPTION;
  RETURN_IF_FAILED(FindFormulas(*all, read.formulas, stored, formulas));
  std::int64_t length = read.header.recordLength;
  if (read.columns.empty()) length = sizeof(double);  // a table without columns
  if (!read.columns.empty() && !FitInto(stored, length)) return ZOLT_E_INVALID_OPTION;
  table.columns = std::make_shared<const qjVarList>(std::move(stored));
  if (const Transcoder* encoding = CreateTranscoder(read.encoding)) table.encoding = encoding;
  table.label = std::move(read.label);
  if (!read.formatCatalog.empty()) table.formatCatalogs = {std::move(read.formatCatalog)};
  const bool isPartitioned =
      read.flags & upload::partitioned && !(ccx.header.importFlags & transfer::withoutPartitions);
  // Partitioned rows are compressed afterwards.
  table.file = std::make_shared<TableFile>(static_cast<std::size_t>(length), TablesOf(ccx).Limit(),
                                           read.flags & upload::compress && !isPartitioned);
  if (!isPartitioned) return {};
  table.partitionBy = std::move(read.partitionBy);
  table.orderBy = std::move(read.orderBy);
  return PartitionKey(table).Check(ccx.journal.get());
}

// Clients send a whole block before they read its status, even if it is refused.
Status SkipBlock(ClientLink& client, std::int64_t bytes) {
  std::array<std::byte, std::size_t{64} << 10> ignored;
  for (std::int64_t length; bytes > 0; bytes -= length) {
    length = std::min(bytes, std::ssize(ignored));
    RETURN_IF_FAILED(client.Read(std::span(ignored).first(static_cast<std::size_t>(length))));
  }
  return {};
}

// Replies to each block with its status.
Status ReceiveRows(RequestContext& ccx, TableFile& file) {
  const ClientLink::LocalReads localReads(ccx.client);
  for (;;) {
    std::int64_t bytes = 0;
    RETURN_IF_FAILED(ccx.client.Read(bytes));
    if (bytes == 0) return {};
    if (bytes < 0) return ZOLT_E_STOPPED_BY_CLIENT;
    std::int64_t refused = 0;  // bytes
    const Status status = Attempt([&]() -> Status {
      const bool isWhole = bytes % static_cast<std::int64_t>(file.RowLength()) == 0;
      if (!isWhole || bytes > ClientLink::kLargestInput) return ZOLT_E_INVALID_OPTION;
      refused = bytes;
      RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(bytes)));
      RowMemory rows(static_cast<std::size_t>(bytes));
      refused = 0;
      RETURN_IF_FAILED(ccx.client.Read(std::span(rows.data(), rows.size())));
      return file.AddBlockToFile(std::move(rows), static_cast<std::size_t>(bytes));
    });
    RETURN_IF_FAILED(SkipBlock(ccx.client, refused));
    ccx.client.Write(status.Code());
    if (status.Failed()) (void)ccx.client.Flush();  // the client has to end the rows of the other processes
    RETURN_IF_FAILED(status);
  }
}

// On a grid, previous rows may be in another process. Finds the first formula that uses their values.
Status CheckFormulas(RequestContext& ccx, const std::vector<Formula>& formulas, ServerTable& table) {
  const bool isDivided = ccx.Grid().Size() > 1 && !table.partitions;
  const auto carriesValues = [&table] { return table.computed->program->CarriesValues(); };
  if (!IsOurClient(ccx) || !isDivided || !carriesValues()) return {};
  auto end = formulas.begin();
  do {
    RETURN_IF_FAILED(compileFormulas(ccx, table, {formulas.begin(), ++end}));
  } while (!carriesValues());
  const Text name = std::prev(end)->names.front();
  ccx.journal->Message(StatusLevel::Error,
                       U"Column \"" + name +
                           U"\" uses values of previous rows, which a grid can't compute. Before saving the "
                           U"table, store the values in a copy: zolt copy TABLE --keep COLUMNS --into NEW");
  return ZOLT_E_PROGRAM_INVALID;
}

Status Fill(RequestContext& ccx, ServerTable& table) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeKeys(ccx, table); }));
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return ccx.instance.TalksToClients() ? OfferKeys(ccx, table) : Status(); }));
  const ClientLink::DirectExchange exchange(ccx.client);
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(ccx.client.ReadConsent(ZOLT_E_STOPPED_BY_CLIENT));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return SettleKeys(ccx, table); }));

  ReceivedTable description;
  std::vector<Formula> formulas;
  RETURN_IF_FAILED(ReadDescription(ccx.client, description));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Define(ccx, description, table, formulas); }));
  if (!description.columns.empty()) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ReceiveRows(ccx, *table.file); }));
  }
  if (!table.partitionBy.empty()) {
    if (ccx.instance.role != Role::Soloist) RETURN_IF_FAILED(SendToPartitionOwners(ccx, table, table.file));
    const bool compress = description.flags & upload::compress;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionTable(ccx, table, compress); }));
  }
  FinishTable(ccx, table);
  if (formulas.empty()) return {};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return compileFormulas(ccx, table, formulas); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckFormulas(ccx, formulas, table); }));
  return Agreed(ccx, [&] { return ComputeColumns(ccx, table); });
}

}  // namespace

Status ImportTable(RequestContext& ccx) {
  const bool isComplete = ccx.instance.role == Role::Soloist || ccx.client.IsReadByAll();
  if (!isComplete) return ZOLT_E_INVALID_OPTION;
  ccx.client.Write(std::int32_t{0});

  TableList::Reservation name;
  RETURN_IF_FAILED(ReserveOrReplace(ccx, ccx.header.TableName(), name));
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, ccx.header.TableName()));
  RETURN_IF_FAILED(Fill(ccx, *table));
  return PublishOrReplace(ccx, std::move(name), table);
}

}  // namespace zolt
