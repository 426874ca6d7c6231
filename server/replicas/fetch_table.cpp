#include "server/replicas/fetch_table.h"

#include <algorithm>
#include <optional>

#include "actions/stats/column_wire.h"
#include "client/tables.h"
#include "engines/new_tables/row_distributor.h"
#include "request/action_codes.h"
#include "request/finish_table.h"
#include "request/flags.h"
#include "request/replicas.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "server/replicas/table_size.h"
#include "tables/columns/row_layout.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

constexpr std::size_t kSmall = std::size_t{1} << 20;  // tables up to this size are stored in a single process

// Properties of the table that all processes need before the rows are distributed.
struct Description {
  std::vector<std::byte> columns;
  std::int64_t bytes = 0;
  std::int64_t rowLength = 0;
  Text partitionBy, orderBy;
  bool isCompressed = false, isOfGroups = false;
};

qjVar ColumnOf(Connection& connection) {
  const auto info = connection.Read<QJPLIM_COLINFO>();
  qjVar column;
  column.type = info.type == QJPLIM_COLINFO::kNumeric ? qjVar::kNumeric : qjVar::kCharacter;
  column.name = FieldText(info.name);
  column.label = connection.Read<Text>(info.labelLength);
  column.length = info.length;
  column.offset = info.offset;
  column.format = FieldText(info.formatName);
  column.formatWidth = info.formattedWidth;
  column.formatW = info.formatWidth;
  column.formatD = info.formatDecimals;
  column.attrA = info.attributeA;
  column.attrC = info.attributeC;
  return column;
}

// Reads the table from its replica, in the General. Failures are thrown.
class Source {
 public:
  Source(const ReadReplicas::ReplicaUse& itsVisit, std::string_view itsName)
      : replica(itsVisit), name(itsName), rows(Address()) {}

  Description Describe() {
    Description description;
    const ReplicaTableSize extent = AskTableSize(Address(), name);
    description.bytes = extent.bytes;
    description.rowLength = extent.rows > 0 ? extent.bytes / extent.rows : 0;
    description.columns = zqjvCreateBlobFromVarList(Columns(description.rowLength));
    rows.Write(MakeHeader(action::pullTable, name));
    rows.AnswerChallenge(replica.At().right.key);
    rows.Expect();
    const auto flags = rows.Read<std::uint32_t>();
    description.isCompressed = (flags & upload::compress) != 0;
    description.isOfGroups = (flags & upload::ofGroups) != 0;
    if (flags & upload::partitioned) description.partitionBy = rows.Read<Text>(rows.Read<std::int32_t>());
    if (flags & upload::ordered) description.orderBy = rows.Read<Text>(rows.Read<std::int32_t>());
    return description;
  }

  Status StreamRows(RowDistributor& distributor, std::size_t rowLength) {
    for (;;) {
      (void)rows.Read<std::int64_t>();  // number of the block
      const auto bytes = rows.Read<std::int64_t>();
      if (bytes == 0) return {};
      auto block = rows.Read<std::vector<std::byte>>(bytes);
      const auto rowMarks = rows.Read<std::string>(rows.Read<std::int64_t>());
      std::size_t live = 0;
      for (std::size_t row = 0; row < rowMarks.size(); ++row) {
        if (rowMarks[row] != static_cast<char>(RowMark::Live)) continue;
        std::copy_n(block.begin() + static_cast<std::ptrdiff_t>(row * rowLength), rowLength,
                    block.begin() + static_cast<std::ptrdiff_t>(live++ * rowLength));
      }
      if (!rowMarks.empty()) block.resize(live * rowLength);
      RETURN_IF_FAILED(distributor.Add(block));
    }
  }

 private:
  ServerAddress Address() const { return {.host = replica.At().host, .port = replica.At().port}; }

  qjVarList Columns(std::int64_t& rowLength) {
    Connection connection(Address());
    connection.Write(MakeHeader(action::columnInfo, name));
    connection.AnswerChallenge(replica.keys[0]);
    connection.Expect();
    connection.Expect();
    qjVarList columns(qjVarList::Namesakes::Keep);
    for (auto count = connection.Read<std::int32_t>(); count > 0; --count) {
      qjVar column = ColumnOf(connection);
      if (column.offset < 0) continue;  // computed column
      rowLength = std::max(rowLength, column.offset + column.length);
      columns.AddVar(std::move(column));
    }
    return columns;
  }

  const ReadReplicas::ReplicaUse& replica;
  const std::string name;
  Connection rows;
};

void Broadcast(Communicator& grid, Description& description) {
  const int general = grid.Size() - 1;
  BroadcastWhole(grid, general, description.columns);
  BroadcastWhole(grid, general, description.partitionBy);
  BroadcastWhole(grid, general, description.orderBy);
  grid.Broadcast(description.bytes, general);
  grid.Broadcast(description.rowLength, general);
  grid.Broadcast(description.isCompressed, general);
  grid.Broadcast(description.isOfGroups, general);
}

Status Define(RequestContext& ccx, const Description& description, ServerTable& table) {
  const auto columns = zqjvCreateVarListFromBlob(description.columns);
  if (!columns || !FitInto(*columns, description.rowLength)) return ZOLT_E_INVALID_OPTION;
  const auto rowLength = static_cast<std::int32_t>(description.rowLength);
  table.columns = std::make_shared<const qjVarList>(CompleteColumns(*columns, rowLength, true));
  // Partitioned rows are compressed afterwards.
  const bool compress = description.isCompressed && description.partitionBy.empty();
  table.file = std::make_shared<TableFile>(static_cast<std::size_t>(description.rowLength),
                                           TablesOf(ccx).Limit(), compress);
  table.partitionBy = description.partitionBy;
  table.orderBy = description.orderBy;
  table.isOfGroups = description.isOfGroups;
  table.isInReplica = false;
  return table.partitionBy.empty() ? Status() : PartitionKey(table).Check(ccx.journal.get());
}

Status TakeRows(RequestContext& ccx, Source* source, const Description& description, ServerTable& table) {
  if (!source) return ReceiveDistributedRows(ccx.Grid(), *table.file);
  const bool isSmall = description.bytes <= std::int64_t{kSmall};
  RowDistributor distributor(ccx.Grid(), table, {},
                             isSmall ? RowDistributor::Places::First : RowDistributor::Places::All);
  return Attempt([&] {
    try {
      return source->StreamRows(distributor, table.file->RowLength());
    } catch (const ConnectionLost&) {
      return ReportLostReplica(ccx);
    }
  });
}

Status Replace(RequestContext& ccx, const SharedTable& old, const SharedTable& next) {
  const auto tables = LockTables(ccx);
  return Agreed(ccx, [&] { return tables->Replace(*old, next); });
}

}  // namespace

Status FetchFromReplica(RequestContext& ccx, std::string_view name) {
  SharedTable old;
  RETURN_IF_FAILED(FindTable(ccx, name, old));
  const TableChangeLock held(old->identity, ccx.Grid());
  RETURN_IF_FAILED(FindTable(ccx, name, old));
  if (!old->isInReplica) return {};  // another request has fetched the rows

  ReadReplicas& replicas = ccx.instance.Data<ReadReplicas>();
  std::unique_ptr<ReadReplicas::ReplicaUse> replica;
  std::optional<Source> source;
  Description description;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    replica = replicas.Find(*old);
    const Status status = Attempt([&] {
      if (!replica) return ZOLT_E_CONNECT_FAILED;
      description = source.emplace(*replica, name).Describe();
      return Status();
    });
    return status.Ok() ? Status() : ReportLostReplica(ccx);
  }));
  Broadcast(ccx.Grid(), description);
  const auto next = std::make_shared<ServerTable>(*old);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Define(ccx, description, *next); }));
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return TakeRows(ccx, source ? &*source : nullptr, description, *next); }));
  if (!next->partitionBy.empty())
    RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionTable(ccx, *next, description.isCompressed); }));
  FinishTable(ccx, *next);
  RETURN_IF_FAILED(Replace(ccx, old, next));
  replicas.Move(*old, next);
  return {};
}

}  // namespace zolt
