#include "engines/new_tables/dealt_table.h"

#include "runtime/varlist/blob.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Serialises the columns of a table.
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
  return ShareObject(ccx.Grid(), shared);
}

Status MakeWrittenTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                        const std::function<void(WrittenRows&)>& write, TemporaryTable& made) {
  const auto deal = [&](RowDealer& dealer) {
    WrittenRows rows(layout, dealer);
    write(rows);
    return rows.Finish();
  };
  return MakeDealtTable(ccx, layout, partitionBy, deal, made);
}

Status MakeDealtTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                      const std::function<Status(RowDealer&)>& write, TemporaryTable& made) {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made));
  ServerTable& table = *made.table;
  table.partitionBy = partitionBy;
  if (!partitionBy.empty()) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(table).Check(ccx.journal.get()); }));
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return TakeDealtRows(ccx.Grid(), *table.file);
    RowDealer dealer(ccx.Grid(), table, {}, RowDealer::Places::First);
    return Attempt([&] { return write(dealer); });
  }));
  return partitionBy.empty() ? Status() : Agreed(ccx, [&] { return PartitionTable(ccx, table, false); });
}

}  // namespace zolt
