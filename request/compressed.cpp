#include "request/compressed.h"

#include "request/body.h"

namespace zolt {

bool WantsCompressed(const RequestContext& ccx) {
  return ccx.body.tables && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kCompressResult;
}

Status PackRows(std::shared_ptr<TableFile>& rows) {
  const auto packed = std::make_shared<TableFile>(rows->RowLength(), rows->Limit(), true);
  for (const TableFile::Place& place : rows->Blocks()) {
    RETURN_IF_FAILED(packed->AddBlockToFile(place.block->stored, place.block->bytes, place.numbers.begin));
  }
  rows = packed;
  return {};
}

}  // namespace zolt
