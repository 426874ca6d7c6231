#include "results/layout.h"

#include "tables/table.h"

namespace zolt {
namespace {

// Of the rows that the request reads.
const Transcoder& EncodingOf(const RequestContext& ccx) {
  return ccx.visible.table ? *ccx.visible.table->encoding : ccx.instance.transcoder;
}

}  // namespace

QJTable MakeQJTab(const RequestContext& ccx, TextView name) { return QJTable(name, EncodingOf(ccx)); }

QJTable MakeQJTab(const RequestContext& ccx, TextView name, const RowOrigin& origin) {
  QJTable table = MakeQJTab(ccx, name);
  table.AddColumns({{U"Table", CellType::Character}});
  if (!origin.partitionKey.empty()) table.AddColumns({{U"Partition", CellType::Character}});
  for (const GroupCell& group : origin.groups) table.AddColumns({{group.name, CellType::Character}});
  AddSourceAndKey(ccx, origin, table);
  return table;
}

void AddSourceAndKey(const RequestContext& ccx, const RowOrigin& origin, QJTable& table) {
  const Transcoder& encoding = EncodingOf(ccx);
  std::vector<Text> cells{ccx.visible.table ? ccx.visible.table->wideName : Text()};
  if (!origin.partitionKey.empty()) cells.push_back(encoding.Decode(origin.partitionKey));
  for (const GroupCell& group : origin.groups) cells.push_back(encoding.Decode(group.text));
  table.BeginRowsWith(cells);
}

}  // namespace zolt
