// Copies of tables whose rows are compressed or plain, and how much that saves.
#include <array>
#include <optional>

#include "actions/tables/actions.h"
#include "engines/new_tables/copy.h"
#include "request/action_codes.h"
#include "request/reply.h"
#include "request/temporary.h"
#include "results/compress.h"
#include "results/send.h"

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
  RowLayout layout;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOutCopy(ccx, layout); }));
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made, rows));
  return CopyRows(ccx, *made.table, bytes);
}

// Copies the table unless it is as wanted already.
Status Compute(RequestContext& ccx, TemporaryTable& made, std::optional<QJTable>& report) {
  const bool compress = ccx.header.action == action::compress;
  TableSize size;
  if (ccx.work.file->IsCompressed() == compress || ccx.header.actionCount & kOnlyTellSizes) {
    size = MeasureTable(ccx);
  } else {
    RETURN_IF_FAILED(CopyTable(ccx, compress ? Rows::Compressed : Rows::Plain, made, size));
  }
  return Agreed(ccx, [&] {
    report = CompressTable(ccx, made.table ? made.table->wideName : ccx.work.table->wideName, size);
    return Status();
  });
}

}  // namespace

Status CompressUncompress(RequestContext& ccx) {
  TemporaryTable made;
  std::optional<QJTable> report;
  const Status status = CheckTempTablePreSend(ccx, Compute(ccx, made, report), made);
  if (status.Failed()) return status;

  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::array<std::int32_t, 5>{1, 1, 0, 0, 0});
  SendQJTabTable(ccx, &*report);
  ccx.client.Write(std::int32_t{made.table != nullptr});
  if (made.table) SendOneTempTable(ccx, made);
  return CheckTempTablePostSend(ccx, ccx.client.Flush(), made);
}

}  // namespace zolt
