#include "actions/stats/column_wire.h"
#include "host/api/formats.h"
#include "request/columns.h"
#include "request/reply.h"
#include "request/wire.h"

namespace zolt {
namespace {

QJPLIM_COLINFO FillInColInfo(const qjVar& column, bool isForUs) {
  QJPLIM_COLINFO info{};
  info.type = column.type == qjVar::kNumeric ? QJPLIM_COLINFO::kNumeric : QJPLIM_COLINFO::kCharacter;
  info.attributeA = column.attrA;
  info.isClass = column.measure == 1;
  info.length = static_cast<std::int32_t>(column.length);
  info.formattedWidth = static_cast<std::int32_t>(column.formatWidth);
  info.offset = column.offset;
  info.number = column.tag;
  info.nameLength = FillField(info.name, column.name);
  info.formatNameLength = FillField(info.formatName, column.format);
  info.formatWidth = column.formatW;
  info.formatDecimals = isForUs || !IsPercentage(column.format, column.formatD) ? column.formatD : 0;
  info.labelLength = static_cast<std::int32_t>(column.label.size());
  info.attributeC = column.attrC;
  return info;
}

Status ChooseColumns(RequestContext& ccx, std::vector<const qjVar*>& columns) {
  const TextView name = FieldText(ccx.header.firstColumn);
  if (name.empty()) {
    columns = AllColumns(ccx);
    return {};
  }
  const qjVar* column;
  RETURN_IF_FAILED(FindColumn(ccx, name, column));
  columns.push_back(column);
  return {};
}

}  // namespace

Status ColumnInfo(RequestContext& ccx) {
  std::vector<const qjVar*> columns;
  const Status status = SendStatus(ccx, ChooseColumns(ccx, columns));
  ccx.client.Write(static_cast<std::int32_t>(columns.size()));
  for (const qjVar* column : columns) {
    ccx.client.Write(FillInColInfo(*column, IsOurClient(ccx)));
    ccx.client.WriteText(column->label);
  }
  return status;
}

}  // namespace zolt
