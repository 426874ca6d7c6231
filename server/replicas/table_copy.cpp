#include "server/replicas/table_copy.h"

#include <algorithm>

#include "request/action_codes.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tables/columns/computed.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr unsigned kForOwner = 0700;

UploadOptions Describe(const ServerTable& table) {
  UploadOptions options{.recordLength = static_cast<std::int32_t>(table.file->RowLength()),
                        .encoding = table.encoding->Id(),
                        .compress = table.file->IsCompressed(),
                        .label = table.label,
                        .partitionBy = table.partitionBy,
                        .orderBy = table.orderBy};
  options.flags = upload::timesGiven | (table.isOfGroups ? upload::ofGroups : 0u);
  if (!table.formatCatalogs.empty()) options.formatCatalog = table.formatCatalogs.front();
  return options;
}

qjVarList StoredColumns(const ServerTable& table) {
  qjVarList stored(qjVarList::Namesakes::Keep);
  for (const qjVar& column : *table.columns) {
    if (column.offset >= 0) stored.AddVar(column);
  }
  return stored;
}

}  // namespace

TableCopy::TableCopy(const ServerAddress& replica, const ProtectionEntry& right, const ServerTable& original)
    : server(replica), table(original), connection(replica) {
  QJPLIM_ACTION header = MakeHeader(action::addTable, table.name);
  if (!HasLevels(table)) header.flags |= upload::plainTexts;
  header.value1 = table.created;
  header.value2 = table.modified;
  connection.Write(header);
  connection.AnswerChallenge(right.key);
  connection.Expect();
  for (std::size_t i = 0; i < keys.size(); ++i) {
    ProtectionEntry entry;
    entry.name = connection.Read<Text>(connection.Read<std::int32_t>());
    entry.key = keys[i] = connection.Read<std::uint64_t>();
    (void)WriteKey(entry, static_cast<int>(i), kForOwner);  // the grid needs no key file
  }
  connection.Write(std::int32_t{0});
  DescribeTable(connection, StoredColumns(table), Describe(table));
  if (!table.partitionBy.empty()) connection.Expect();
}

void TableCopy::Write(std::span<const std::byte> rows) {
  constexpr std::size_t kBlock = std::size_t{1} << 20;
  if (buffered.size() + rows.size() >= kBlock) {
    Send(buffered);
    buffered.clear();
  }
  if (rows.size() >= kBlock) return Send(rows);
  buffered.insert(buffered.end(), rows.begin(), rows.end());
}

void TableCopy::Send(std::span<const std::byte> rows) {
  if (rows.empty()) return;                         // an empty block would end the table
  if (connection.HasAnswer()) connection.Expect();  // the replica has failed and reads no more rows
  connection.Write(static_cast<std::int64_t>(rows.size()));
  connection.Write(rows);
}

ReadReplicas::Keys TableCopy::Finish() {
  Send(buffered);
  connection.Write(std::int64_t{0});
  connection.Write(std::int32_t{0});  // status of this side
  connection.Expect();
  if (table.computed) {
    for (const Formula& formula : table.computed->formulas) {
      AskAddColumn(server, table.name, formula.names.front(), formula.program);
    }
  }
  return keys;
}

bool CopyGivesSameResult(const RequestContext& ccx) {
  const TableFile& file = *ccx.visible.table->file;
  return ccx.header.action != action::fitModel || file.globalRows == file.liveRows;
}

bool CanBeCopied(const ServerTable& table) {
  const auto isOfOne = [](const Formula& formula) { return formula.names.size() == 1; };
  const bool isPlain = !table.isTemporary && !table.isView && !table.isInReplica && !table.attachments;
  // Only the grid can read all values of a column with several values per row.
  const auto hasMany = [&table](const qjVar& column) {
    return CountValues(*table.columns, column, table.file->RowLength()) > 1;
  };
  return isPlain && table.formatCatalogs.size() <= 1 &&
         std::none_of(table.columns->begin(), table.columns->end(), hasMany) &&
         (!table.computed || std::ranges::all_of(table.computed->formulas, isOfOne));
}

}  // namespace zolt
