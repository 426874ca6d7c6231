#include "client/selection.h"

namespace zolt {
namespace {

void WriteColumns(Connection& connection, const Selection& rows) {
  QJPLIM_COMPUTEDCOL_PARMS parameters{};
  parameters.expressionLength = static_cast<std::int32_t>(rows.program.size());
  connection.Write(parameters);
  connection.WriteText(rows.program);
  const Text names = JoinNames(rows.columns);
  connection.Write(static_cast<std::int32_t>(rows.columns.size()));
  connection.Write(static_cast<std::int32_t>(names.size()));
  connection.WriteText(names);
}

}  // namespace

void Ask(Connection& connection, std::int32_t action, const Selection& rows) {
  QJPLIM_ACTION header = MakeHeader(action, rows.table);
  header.whereLength = static_cast<std::int32_t>(rows.where.size());
  if (!rows.columns.empty()) header.flags |= flag::computedColumns;
  connection.Write(header);
  connection.WriteText(rows.where);
  if (!rows.columns.empty()) WriteColumns(connection, rows);
  connection.ProveRight();
}

Text JoinNames(std::span<const Text> names) {
  Text list;
  for (const Text& name : names) (list += name) += U'\0';
  return list;
}

}  // namespace zolt
