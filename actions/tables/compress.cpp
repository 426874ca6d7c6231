// Creates compressed or uncompressed copies of tables, and reports the sizes.
#include "results/compress.h"
#include "engines/new_tables/copy.h"
#include "engines/values/class_levels.h"
#include "request/action_codes.h"
#include "request/finish_table.h"
#include "request/grants.h"
#include "request/wire.h"
#include "results/table_reply.h"

namespace zolt {
namespace {

constexpr std::int32_t kOnlySizes = 0x1;  // in actionCount

TableSize MeasureTable(RequestContext& ccx) {
  const TableFile& file = *ccx.visible.file;
  TableSize bytes;
  for (const TableFile::Place& place : file.Blocks()) {
    bytes.plain += static_cast<std::int64_t>(place.block->bytes);
    if (file.IsCompressed()) bytes.compressed += static_cast<std::int64_t>(place.block->stored.size());
  }
  return {ccx.Grid().Sum(bytes.plain), ccx.Grid().Sum(bytes.compressed)};
}

Status CopyTable(RequestContext& ccx, Rows rows, TemporaryTable& newTable, TableSize& bytes) {
  if (ccx.visible.table->isView) return ZOLT_E_NOT_ON_VIEW;
  RowLayout layout;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOutCopy(ccx, ccx.visible, layout); }));
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable, rows));
  RETURN_IF_FAILED(CopyRows(ccx, ccx.visible, *newTable.table, bytes));
  FinishTable(ccx, *newTable.table);
  return StoreLevels(ccx, newTable.table);
}

// Copies the table unless it has the requested form already. If permissions hide a part of the table, a copy
// of the visible part is created in any case, so that the total size isn't revealed.
Status Compute(RequestContext& ccx, TableReply& result) {
  const bool compress = ccx.header.action == action::compress;
  const bool onlyMeasures = ccx.header.actionCount & kOnlySizes;
  if (onlyMeasures && HidesSome(ccx.visible)) return ZOLT_E_NOT_AUTHORIZED;
  TableSize size;
  if (onlyMeasures || (ccx.visible.file->IsCompressed() == compress && !HidesSome(ccx.visible))) {
    size = MeasureTable(ccx);
  } else {
    const Rows rows = compress ? Rows::Compressed : Rows::Plain;
    RETURN_IF_FAILED(CopyTable(ccx, rows, result.stored.emplace_back(), size));
  }
  return Agreed(ccx, [&] {
    const ServerTable& table = *(result.stored.empty() ? ccx.visible.table : result.stored.front().table);
    result.tables.push_back(CompressTable(ccx, table.wideName, size));
    return Status();
  });
}

}  // namespace

Status CompressUncompress(RequestContext& ccx) {
  TableReply result;
  const Status status = Compute(ccx, result);
  return SendTableReply(ccx, status, result, AfterFailure::Nothing);
}

}  // namespace zolt
