#include "engines/new_tables/recode.h"

#include "engines/new_tables/copy.h"
#include "request/columns.h"
#include "request/copied_columns.h"
#include "request/formulas.h"
#include "request/tables.h"
#include "tables/columns/computed.h"

namespace zolt {
namespace {

Status Recode(RequestContext& ccx, const ServerTable& table, ServerTable& recoded) {
  RowLayout layout;
  std::vector<RowMap::Move> moves;
  for (const qjVar& column : *table.columns) {
    if (column.offset >= 0) moves.push_back(CopyColumn(table, column, layout, {}, recoded.encoding));
  }
  recoded.columns = layout.Columns();
  recoded.file = std::make_shared<TableFile>(layout.RowLength(), table.file->Limit());
  const RowMap map(*recoded.columns, layout.RowLength(), std::move(moves));
  const VisibleTable all = WholeTable(std::make_shared<const ServerTable>(table));
  RETURN_IF_FAILED(CollectRows(ccx, all, map, *recoded.file));
  return table.computed ? compileFormulas(ccx, recoded, table.computed->formulas) : Status();
}

}  // namespace

Status RecodeTable(RequestContext& ccx, const Transcoder& encoding, VisibleTable& visible) {
  if (visible.table->encoding == &encoding) return {};
  const auto recoded = std::make_shared<ServerTable>(*visible.table);
  recoded->encoding = &encoding;
  recoded->partitionBy.clear();
  recoded->orderBy.clear();
  recoded->partitions = nullptr;
  recoded->levels = nullptr;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Recode(ccx, *visible.table, *recoded); }));
  FinishFile(ccx, *recoded->file);
  visible.file = recoded->file;
  visible.table = recoded;
  return Agreed(ccx, [&] { return ChooseRows(ccx, visible, Text(visible.where)); });
}

}  // namespace zolt
