#include "request/compressed_results.h"

#include "request/body.h"

namespace zolt {

bool WantsCompressed(const RequestContext& ccx) {
  return ccx.body.tables && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kCompressResult;
}

Status CompressRows(std::shared_ptr<TableFile>& rows) {
  const auto packed = std::make_shared<TableFile>(rows->RowLength(), rows->Limit(), true);
  for (const TableFile::Place& place : rows->Blocks()) {
    TableFile parts(rows->RowLength(), rows->Limit(), true);
    RETURN_IF_FAILED(parts.AddBlockToFile(place.block->stored, place.block->bytes));
    // The rows may be numbered like those that they were derived from, so the numbers can be fewer or more
    // than the rows: they apply to all parts of a block.
    for (const TableFile::Place& part : parts.Blocks())
      packed->ShareBlock(part.block, nullptr, place.numbers);
  }
  rows = packed;
  return {};
}

}  // namespace zolt
