#include "request/table_info.h"

namespace zolt {

QJPLIM_TABLEINFO FillInTableInfo(const ServerTable& table) {
  QJPLIM_TABLEINFO info{};
  info.rows = table.file->liveRows;
  info.columns = static_cast<std::int32_t>(table.columns->size());
  info.nameLength = static_cast<std::int32_t>(table.name.size());
  FillField(info.name, table.name);
  if (!table.isTemporary) info.ownerLength = FillField(info.owner, table.owner);
  info.creationTextLength = FillField(info.creationText, table.creationText);
  info.encoding = table.encoding->Id();
  FillField(info.encodingName, FromAscii(table.encoding->Name()));
  info.created = table.created;
  info.modified = table.modified;
  info.labelLength = static_cast<std::int32_t>(table.label.size());
  info.partitionByLength = static_cast<std::int32_t>(table.partitionBy.size());
  info.orderByLength = static_cast<std::int32_t>(table.orderBy.size());
  return info;
}

void WriteTableInfo(ClientLink& client, const ServerTable& table, std::size_t temporaryColumns) {
  QJPLIM_TABLEINFO info = FillInTableInfo(table);
  info.columns += static_cast<std::int32_t>(temporaryColumns);
  client.Write(info);
  client.WriteText(table.label);
  client.WriteText(table.partitionBy);
  client.WriteText(table.orderBy);
}

}  // namespace zolt
