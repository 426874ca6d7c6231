// Actions by which a grid and its replicas communicate. Other clients can't use them.
#include "request/authentication.h"
#include "request/flags.h"
#include "request/replicas.h"
#include "request/source_keys.h"
#include "request/temporary.h"
#include "request/wire.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

void WriteNames(ClientLink& client, const Text& names) {
  client.Write(static_cast<std::int32_t>(names.size()));
  client.WriteText(names);
}

// Blocks are numbered consecutively, or by their partition.
std::int64_t NumberOf(std::size_t block, const ServerTable& table) {
  if (!table.partitions) return static_cast<std::int64_t>(block);
  std::int64_t number = -1;
  for (const Partition& partition : table.partitions->partitions) number += partition.firstBlock <= block;
  return number;
}

Status WriteBlocks(ClientLink& client, const ServerTable& table) {
  const std::span<const TableFile::Place> blocks = table.file->Blocks();
  BlockReader reader;
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    const FileBlock& block = *blocks[i].block;
    if (block.bytes == 0) continue;
    const std::byte* const rows = reader.ResolveView(block, table.file->Limit());
    if (!rows) return ZOLT_E_NO_MEMORY;
    client.Write(NumberOf(i, table));
    client.Write(static_cast<std::int64_t>(block.bytes));
    client.Write(std::span(rows, block.bytes));
    const std::vector<RowMark> marks = blocks[i].marks ? blocks[i].CopyMarks() : std::vector<RowMark>();
    client.Write(static_cast<std::int64_t>(marks.size()));
    client.Write(std::as_bytes(std::span(marks)));
    RETURN_IF_FAILED(client.Flush());
  }
  client.Write(std::array<std::int64_t, 2>{});
  return {};
}

}  // namespace

Status AskIfReplica(RequestContext& ccx) {
  if (!ccx.instance.Data<ReadReplicas>().Has(ccx.header.actionCount)) return ZOLT_E_INVALID_OPTION;
  return Challenge(ccx, KeyOfReplica(ccx), ZOLT_E_PERMISSION_VALUE);
}

// Registers a temporary table that a replica is creating. The rows stay in the replica. An entry in the
// grid's list lets clients find the table; it has a temporary name and the settings of the table that it is
// derived from.
Status AddRankTempTable(RequestContext& ccx) {
  TemporaryTable made;
  RETURN_IF_FAILED(AddTempTable(ccx, {}, made));
  made.table->isInReplica = true;
  SharedTable source;
  if (TablesOf(ccx).list.Find(ccx.header.TableName(), source).Ok()) {
    CopyTableSettings(*made.table, *source);
    ccx.sources.push_back(KeysToRead(*source));
  }
  PublishTable(ccx, std::move(made.name), made.table);
  if (ccx.instance.TalksToClients()) {
    std::vector<ReadReplicas::Keys> keys(static_cast<std::size_t>(ccx.Grid().Size()));
    // Every client that knows the name may use it.
    keys[static_cast<std::size_t>(ccx.header.actionCount)].fill(ProtectionEntry::kNoKey);
    ccx.instance.Data<ReadReplicas>().Add(made.table, ReadReplicas::kNotMeasured, std::move(keys));
  }
  ccx.answered = true;  // the reply begins with the length of the name instead of a status
  ccx.client.Write(static_cast<std::int32_t>(made.table->name.size()));
  ccx.client.WriteBytes(made.table->name);
  ccx.client.Write(made.table->created);
  ccx.client.Write(made.table->modified);
  return {};
}

Status PullTable(RequestContext& ccx) {
  ccx.answered = true;
  if (ccx.instance.role != Role::Soloist) return {};
  const ServerTable& table = *ccx.visible.table;
  const std::uint32_t ordered = table.orderBy.empty() ? 0 : upload::ordered;
  const std::uint32_t compressed = table.file->IsCompressed() ? upload::compress : 0;
  const std::uint32_t groups = table.isOfGroups ? upload::ofGroups : 0;
  ccx.client.Write(compressed | groups | (table.partitionBy.empty() ? 0 : upload::partitioned | ordered));
  if (!table.partitionBy.empty()) WriteNames(ccx.client, table.partitionBy);
  if (!table.partitionBy.empty() && ordered) WriteNames(ccx.client, table.orderBy);
  // Without the end marker the receiver detects the failure.
  RETURN_IF_FAILED(WriteBlocks(ccx.client, table));
  ccx.client.Write(table.created);
  ccx.client.Write(table.modified);
  ccx.client.Write(table.file->liveRows);
  return {};
}

Status TableSize(RequestContext& ccx) {
  if (ccx.instance.role != Role::Soloist) {
    ccx.answered = true;
    return {};
  }
  SharedTable table;
  RETURN_IF_FAILED(TablesOf(ccx).list.Find(ccx.header.TableName(), table));
  std::int64_t bytes = 0;
  for (const TableFile::Place& place : table->file->Blocks()) {
    bytes += static_cast<std::int64_t>(place.block->bytes);
  }
  ccx.answered = true;
  ccx.client.Write(std::int32_t{0});
  ccx.client.Write(table->file->globalRows);
  ccx.client.Write(bytes);
  return {};
}

}  // namespace zolt
