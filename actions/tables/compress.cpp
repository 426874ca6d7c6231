// Creates compressed or uncompressed copies of tables, and reports the sizes.
#include "results/compress.h"
#include "engines/new_tables/copy.h"
#include "engines/values/class_levels.h"
#include "request/action_codes.h"
#include "request/finish_table.h"
#include "request/grants.h"
#include "request/wire.h"
#include "results/answer.h"

namespace zolt {
namespace {

constexpr std::int32_t kOnlyTellSizes = 0x1;  // in actionCount

TableSize MeasureTable(RequestContext& ccx) {
  const TableFile& file = *ccx.work.file;
  TableSize bytes;
  for (const TableFile::Place& place : file.Blocks()) {
    bytes.plain += static_cast<std::int64_t>(place.block->bytes);
    if (file.IsCompressed()) bytes.compressed += static_cast<std::int64_t>(place.block->stored.size());
  }
  return {ccx.Grid().Sum(bytes.plain), ccx.Grid().Sum(bytes.compressed)};
}

Status CopyTable(RequestContext& ccx, Rows rows, TemporaryTable& made, TableSize& bytes) {
  if (ccx.work.table->isView) return ZOLT_E_NOT_ON_VIEW;
  RowLayout layout;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOutCopy(ccx, ccx.work, layout); }));
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made, rows));
  RETURN_IF_FAILED(CopyRows(ccx, ccx.work, *made.table, bytes));
  FinishTable(ccx, *made.table);
  return KeepLevels(ccx, made.table);
}

// Copies the table unless it has the requested form already. If permissions hide a part of the table, a copy
// of the visible part is created in any case, so that the total size isn't revealed.
Status Compute(RequestContext& ccx, TableAnswer& answer) {
  const bool compress = ccx.header.action == action::compress;
  const bool onlyTells = ccx.header.actionCount & kOnlyTellSizes;
  if (onlyTells && HidesSome(ccx.work)) return ZOLT_E_NOT_AUTHORIZED;
  TableSize size;
  if (onlyTells || (ccx.work.file->IsCompressed() == compress && !HidesSome(ccx.work))) {
    size = MeasureTable(ccx);
  } else {
    const Rows rows = compress ? Rows::Compressed : Rows::Plain;
    RETURN_IF_FAILED(CopyTable(ccx, rows, answer.kept.emplace_back(), size));
  }
  return Agreed(ccx, [&] {
    const ServerTable& table = *(answer.kept.empty() ? ccx.work.table : answer.kept.front().table);
    answer.tables.push_back(CompressTable(ccx, table.wideName, size));
    return Status();
  });
}

}  // namespace

Status CompressUncompress(RequestContext& ccx) {
  TableAnswer answer;
  const Status status = Compute(ccx, answer);
  return SendAnswer(ccx, status, answer, AfterFailure::Nothing);
}

}  // namespace zolt
