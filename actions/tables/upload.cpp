#include "actions/tables/upload.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "actions/tables/wire.h"
#include "engines/new_tables/filter_rows.h"
#include "engines/new_tables/receiver.h"
#include "request/body.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/local_tables.h"
#include "request/replace.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "runtime/varlist/blob.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr std::uint32_t kKnownFlags = upload::partitioned | upload::ordered | upload::placed |
                                      upload::compress | upload::compressed | upload::timesGiven |
                                      upload::ofGroups | upload::asItWas | upload::numbered;

struct UploadedTable {
  qjVarList columns;
  std::int32_t encoding;
  std::int32_t recordLength;
  std::uint32_t flags;
  Text label;
  Text formatCatalog;
  Text partitionBy;
  Text orderBy;
};

Status ReadColumns(RequestContext& ccx, qjVarList& columns) {
  ClientLink& client = ccx.client;
  std::int64_t length;
  std::vector<std::byte> blob;
  RETURN_IF_FAILED(client.Read(length));
  RETURN_IF_FAILED(client.Read(blob, length));
  const auto unpack = [&]() -> Status {
    auto list = zqjvCreateVarListFromBlob(blob);
    if (!list) return ZOLT_E_INVALID_OPTION;
    columns = std::move(*list);
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Supervise(ccx, unpack); }));
  // Followed by a second list, which is ignored.
  RETURN_IF_FAILED(client.Read(length));
  return client.Read(blob, length);
}

Status ReadText(ClientLink& client, Text& text) {
  std::int32_t length;
  RETURN_IF_FAILED(client.Read(length));
  return client.Read(text, length);
}

Status ReadDefinition(RequestContext& ccx, UploadedTable& table) {
  ClientLink& client = ccx.client;
  RETURN_IF_FAILED(ReadColumns(ccx, table.columns));
  RETURN_IF_FAILED(client.Read(table.encoding));
  RETURN_IF_FAILED(client.Read(table.recordLength));
  RETURN_IF_FAILED(client.Read(table.flags));
  RETURN_IF_FAILED(ReadText(client, table.label));
  RETURN_IF_FAILED(ReadText(client, table.formatCatalog));
  if (table.flags & upload::partitioned) RETURN_IF_FAILED(ReadText(client, table.partitionBy));
  return table.flags & upload::ordered ? ReadText(client, table.orderBy) : Status();
}

// Returns whether the coordinator gets all rows from the client and distributes them. Otherwise each process
// has a connection to the client, which sends it the rows to store and finally confirms them.
bool IsDistributed(const RequestContext& ccx) {
  return ccx.instance.role != Role::Soloist && ccx.header.flags & flag::readByGeneral;
}

// Swaps the bytes of numbers from a client with the other byte order.
void SwapNumberBytes(const qjVarList& columns, std::span<std::byte> rows, std::size_t rowLength) {
  for (const qjVar& column : columns) {
    if (column.type != qjVar::kNumeric) continue;
    const auto begin = static_cast<std::size_t>(column.offset);
    const std::size_t values = static_cast<std::size_t>(std::max(column.attrA, 1));
    const std::size_t end = begin + std::min(values, (rowLength - begin) / sizeof(double)) * sizeof(double);
    for (std::size_t row = 0; row < rows.size(); row += rowLength) {
      for (std::size_t at = begin; at < end; at += sizeof(double)) {
        std::ranges::reverse(rows.subspan(row + at, sizeof(double)));
      }
    }
  }
}

// Copy of a table's rows, unless the table is too large.
struct RowCopy {
  std::vector<std::byte>& bytes;
  std::size_t most;

  void Add(std::span<const std::byte> rows) {
    if (bytes.size() + rows.size() < most) {
      bytes.insert(bytes.end(), rows.begin(), rows.end());
    } else {
      most = 0;
      bytes = {};
    }
  }
};

// Receives rows directly into the blocks of the table.
class UploadReceiver {
 public:
  UploadReceiver(RequestContext& ccx, const ServerTable& owner, RowCopy& itsCopy)
      : client(ccx.client),
        // Clients that are connected to all processes use the server's byte order.
        isForeign(IsDistributed(ccx) &&
                  ccx.body.representation.byteOrder == RepresentationDescriptor::kBigEndian),
        columns(*owner.columns),
        table(*owner.file),
        copy(itsCopy),
        rows(IsDistributed(ccx) ? ccx.Grid() : ccx.instance.alone->World(), owner) {}

  Status Receive(std::int64_t bytes) {
    return rows.Add(bytes, [this](std::span<std::byte> target) {
      RETURN_IF_FAILED(client.Read(target));
      if (isForeign) SwapNumberBytes(columns, target, table.RowLength());
      copy.Add(target);
      return Status();
    });
  }

  // Receives rows with a position in the table.
  Status ReceiveNumbered(std::int64_t bytes, std::int64_t number) {
    const auto length = static_cast<std::int64_t>(table.RowLength());
    const bool isSound = bytes % length == 0 && bytes <= ClientLink::kLargestInput && number >= -1 &&
                         number <= std::numeric_limits<std::int64_t>::max() - bytes / length;
    if (!isSound) return ZOLT_E_INVALID_OPTION;
    RowMemory some;
    RETURN_IF_FAILED(table.Limit().Take(static_cast<std::size_t>(bytes), some));
    RETURN_IF_FAILED(client.Read(std::span(some.data(), some.size())));
    return table.AddBlockToFile(std::move(some), static_cast<std::size_t>(bytes), number);
  }

  // Receives a zlib stream of whole rows.
  Status ReceiveStream(std::int64_t bytes, std::int64_t plainBytes) {
    if (plainBytes < 1 || plainBytes > ClientLink::kLargestInput) return ZOLT_E_INVALID_OPTION;
    std::vector<std::byte> stream;
    RETURN_IF_FAILED(client.Read(stream, bytes));
    RowMemory stored;
    RETURN_IF_FAILED(table.Limit().Take(stream.size(), stored));
    std::ranges::copy(stream, stored.data());
    return table.AddCompressedBufToFile(std::move(stored), static_cast<std::size_t>(plainBytes));
  }

  Status Finish() { return rows.Finish(); }

 private:
  ClientLink& client;
  const bool isForeign;
  const qjVarList& columns;
  TableFile& table;
  RowCopy& copy;
  RowReceiver rows;
};

bool IsAcknowledged(const RequestContext& ccx) {
  return ccx.header.flags2 & upload::acknowledge && !IsDistributed(ccx);
}

// Reports the status of the upload if the client has requested that.
void Acknowledge(RequestContext& ccx, Status status) {
  if (IsAcknowledged(ccx)) ccx.client.Write(status.Code());
}

Status ReceiveRows(RequestContext& ccx, const ServerTable& table, std::uint32_t flags, RowCopy& copy) {
  const bool compressed = flags & upload::compressed, isNumbered = flags & upload::numbered;
  UploadReceiver receiver(ccx, table, copy);
  for (;;) {
    std::int64_t bytes, plainBytes = 0, number = -1;
    RETURN_IF_FAILED(ccx.client.Read(bytes));
    if (bytes < 1) return receiver.Finish();
    if (compressed) RETURN_IF_FAILED(ccx.client.Read(plainBytes));
    if (isNumbered) RETURN_IF_FAILED(ccx.client.Read(number));
    Acknowledge(ccx, {});
    RETURN_IF_FAILED(compressed   ? receiver.ReceiveStream(bytes, plainBytes)
                     : isNumbered ? receiver.ReceiveNumbered(bytes, number)
                                  : receiver.Receive(bytes));
    Acknowledge(ccx, {});
  }
}

// Receives the rows and the client's confirmation.
Status ReceiveFile(RequestContext& ccx, const ServerTable& table, std::uint32_t flags, RowCopy copy) {
  if (IsDistributed(ccx) && !ccx.instance.TalksToClients())
    return ReceiveDistributedRows(ccx.Grid(), *table.file);
  const ClientLink::LocalReads localReads(ccx.client);
  Status status = Attempt([&] { return ReceiveRows(ccx, table, flags, copy); });
  const bool isConfirmedLater = MayReplace(ccx);  // the confirmation follows later
  if (IsDistributed(ccx) && !isConfirmedLater) return status;
  if (status.Failed()) {
    Acknowledge(ccx, status);  // for the block
    Acknowledge(ccx, status);  // for the upload
  }
  const bool isCaptain = !ccx.instance.TalksToClients();
  if (status.Ok() || (IsAcknowledged(ccx) && !isCaptain)) {
    std::int32_t end = 0;
    KeepFirst(status, ccx.client.Read(end));
    KeepFirst(status, end == 0 ? Status() : ZOLT_E_INVALID_OPTION);
  }
  if (status.Failed() && isCaptain) ccx.client.Disconnect();
  return status;
}

// Returns the file with its blocks ordered by row number.
std::shared_ptr<TableFile> OrderedByNumber(const TableFile& file) {
  std::vector<TableFile::Place> places(file.Blocks().begin(), file.Blocks().end());
  std::ranges::stable_sort(places, {}, [](const TableFile::Place& place) { return place.numbers.begin; });
  auto ordered = std::make_shared<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  for (const TableFile::Place& place : places) ordered->ShareBlock(place.block, nullptr, place.numbers);
  return ordered;
}

// Sets all properties of the table that are known before its rows.
Status Define(const RequestContext& ccx, UploadedTable& definition, ServerTable& table) {
  const bool isKnown =
      !(definition.flags & ~kKnownFlags) && FitInto(definition.columns, definition.recordLength);
  const std::uint32_t forOne = definition.flags & (upload::compressed | upload::numbered);
  if (!isKnown || (IsDistributed(ccx) && forOne) || forOne == (upload::compressed | upload::numbered))
    return ZOLT_E_INVALID_OPTION;
  table.columns = std::make_shared<const qjVarList>(
      CompleteColumns(definition.columns, definition.recordLength, ccx.header.flags & upload::plainTexts));
  if (const Transcoder* encoding = CreateTranscoder(definition.encoding)) table.encoding = encoding;
  table.label = std::move(definition.label);
  if (!definition.formatCatalog.empty()) table.formatCatalogs.push_back(std::move(definition.formatCatalog));
  if (definition.flags & upload::timesGiven) {
    table.created = ccx.header.value1;
    table.modified = ccx.header.value2;
  }
  table.isOfGroups = definition.flags & upload::ofGroups;
  if (definition.partitionBy.empty()) return {};
  table.partitionBy = std::move(definition.partitionBy);
  table.orderBy = std::move(definition.orderBy);
  return PartitionKey(table).Check(ccx.journal.get());
}

}  // namespace

Status ReceiveTableData(RequestContext& ccx, const std::shared_ptr<ServerTable>& newTable,
                        std::vector<std::byte>& copy) {
  ServerTable& table = *newTable;
  UploadedTable definition;
  RETURN_IF_FAILED(ReadDefinition(ccx, definition));
  const bool isPartitioned = !definition.partitionBy.empty();
  const auto define = [&] { return Define(ccx, definition, table); };
  VisibleTable wanted;
  const Status status = Agreed(ccx, [&] {
    RETURN_IF_FAILED(Supervise(ccx, define));
    wanted = WholeTable(newTable);
    return ChooseRows(ccx, wanted, ccx.visible.where);
  });
  if (isPartitioned) ccx.client.Write(status.Code());  // the client waits for this
  RETURN_IF_FAILED(status);

  const bool compress = definition.flags & (upload::compress | upload::compressed);
  table.file = std::make_shared<TableFile>(static_cast<std::size_t>(definition.recordLength),
                                           TablesOf(ccx).Limit(), compress && !isPartitioned);
  const bool staysInOrder = IsDistributed(ccx) && !isPartitioned && !wanted.clause;
  const LocalTableStore* const copies = staysInOrder ? ccx.instance.localTables : nullptr;
  const std::int64_t most = copies ? copies->LargestCopy() : 0;
  {
    std::optional<ClientLink::ClientWait> clientWait;
    // Most rows are sent to the other processes.
    if (ccx.client.IsReadByAll()) clientWait.emplace(ccx.client);
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      const Status received =
          ReceiveFile(ccx, table, definition.flags, {copy, static_cast<std::size_t>(most)});
      if (definition.flags & upload::numbered) table.file = OrderedByNumber(*table.file);
      return received;
    }));
  }
  ccx.client.BeginConversation();  // some clients send a final message that isn't needed
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FilterRows(ccx.Threads(), wanted.clause.get(), table.file); }));
  if (!(definition.flags & upload::timesGiven)) table.modified = qjzdttme();
  if (!isPartitioned) return {};
  return Agreed(ccx, [&] { return PartitionTable(ccx, table, compress); });
}

}  // namespace zolt
