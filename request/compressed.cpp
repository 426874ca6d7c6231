#include "request/compressed.h"

#include "request/body.h"

namespace zolt {

bool WantsCompressed(const RequestContext& ccx) {
  return ccx.body.tables && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kCompressResult;
}

Status PackRows(std::shared_ptr<TableFile>& rows) {
  const auto packed = std::make_shared<TableFile>(rows->RowLength(), rows->Limit(), true);
  for (const TableFile::Place& place : rows->Blocks()) {
    TableFile parts(rows->RowLength(), rows->Limit(), true);
    RETURN_IF_FAILED(parts.AddBlockToFile(place.block->stored, place.block->bytes));
    // Numbers may be those of the rows that these were made of, fewer or more: they hold for all parts.
    for (const TableFile::Place& part : parts.Blocks())
      packed->ShareBlock(part.block, nullptr, place.numbers);
  }
  rows = packed;
  return {};
}

}  // namespace zolt
