#include <algorithm>

#include "request/body.h"
#include "request/flags_of.h"
#include "request/reply.h"
#include "request/statistics_tables.h"
#include "request/table_info.h"
#include "request/tables.h"

namespace zolt {
namespace {

QJPLIM_TABLEINFO PseudoTable(const RequestContext& ccx, std::string_view name) {
  QJPLIM_TABLEINFO info{};
  info.nameLength = FillField(info.name, name);
  info.columns = static_cast<std::int32_t>(LayOutStatistics(ccx.instance, name).Columns()->size());
  return info;
}

void WriteAll(RequestContext& ccx, const std::vector<SharedTable>& tables, bool withPseudoTables) {
  ccx.answered = true;  // a number is sent instead of a status, which would be negative
  ccx.client.Write(static_cast<std::int32_t>(tables.size()) + (withPseudoTables ? 2 : 0));
  for (const SharedTable& table : tables) WriteTableInfo(ccx.client, *table);
  if (!withPseudoTables) return;
  ccx.client.Write(PseudoTable(ccx, kMemoryStatistics));
  ccx.client.Write(PseudoTable(ccx, kTableStatistics));
}

}  // namespace

Status TableInfo(RequestContext& ccx) {
  if (ccx.visible.table) {
    SendRCAndMessages(ccx, {});
    ccx.client.Write(std::int32_t{1});
    const auto& temporary = ccx.body.columns;
    WriteTableInfo(ccx.client, *ccx.visible.table, temporary ? temporary->names.size() : 0);
    const TableFile& file = *ccx.visible.table->file;
    if (IsOurClient(ccx)) ccx.client.Write(file.globalRows - file.liveRows);  // deleted rows
    return {};
  }
  // Uses a snapshot of the list, so that slow clients don't block changes.
  std::vector<SharedTable> tables = TablesOf(ccx).list.All();
  std::erase_if(tables, [](const SharedTable& table) { return table->isTemporary; });
  const bool withPseudoTables = Flags2(ccx) & flag2::replyWithTableInfo;
  if (tables.empty() && !withPseudoTables) return ZOLT_E_NO_TABLES;
  WriteAll(ccx, tables, withPseudoTables);
  return {};
}

}  // namespace zolt
