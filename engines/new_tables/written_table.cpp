/*
 * Fills a new temporary table with rows that the coordinator produces. MakeWrittenTable only puts
 * a WrittenRows in front of the distributor and leaves the rest to MakeDistributedTable, which
 * creates the table, lets the other processes receive what the coordinator writes, and partitions
 * the result at the end. All processes must make these calls together, since the stages end in
 * agreements on their status.
 */
#include "engines/new_tables/written_table.h"

#include "runtime/varlist/blob.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Serializes the columns of a table.
struct SharedLayout {
  RowLayout& layout;

  void Save(std::vector<std::byte>& bytes) const { bytes = zqjvCreateBlobFromVarList(*layout.Columns()); }
  Status Merge(std::span<const std::byte> bytes) {
    const std::optional<qjVarList> columns = zqjvCreateVarListFromBlob(bytes);
    if (!columns) return ZOLT_E_INVALID_OPTION;
    layout = {};
    for (const qjVar& column : *columns) layout.AddVar(column);
    return {};
  }
};

}  // namespace

Status ShareLayout(RequestContext& ccx, RowLayout& layout) {
  SharedLayout shared{layout};
  return BroadcastObject(ccx.Grid(), shared);
}

Status MakeWrittenTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                        const std::function<void(WrittenRows&)>& write, TemporaryTable& newTable) {
  const auto distribute = [&](RowDistributor& distributor) {
    WrittenRows rows(layout, distributor);
    write(rows);
    // Sends the last incomplete batch: of 5000 rows, 4095 went out when the 4096th was started,
    // and 905 are still in the writer.
    return rows.Finish();
  };
  return MakeDistributedTable(ccx, layout, partitionBy, distribute, newTable);
}

Status MakeDistributedTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                            const std::function<Status(RowDistributor&)>& write, TemporaryTable& newTable) {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable));
  ServerTable& table = *newTable.table;
  table.partitionBy = partitionBy;
  if (!partitionBy.empty()) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(table).Check(ccx.journal.get()); }));
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return ReceiveDistributedRows(ccx.Grid(), *table.file);
    RowDistributor distributor(ccx.Grid(), table, {}, RowDistributor::Places::First);
    return Attempt([&] { return write(distributor); });
  }));
  // Partitioning has to wait until all rows are in the file.
  return partitionBy.empty() ? Status() : Agreed(ccx, [&] { return PartitionTable(ccx, table, false); });
}

}  // namespace zolt
