// The results of a grouped request as a table, for clients who want to go on with them. Each process writes
// the rows of those groups that it owns, and the table has them in the order of their keys.
//
//   Groups<PartPerGroup<Sales>> sales;
//   RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<Sales>(), sales, GroupsAt::TheirOwner));
//   RowLayout layout;
//   AddKeyColumns(groupBy, layout);
//   layout.AddNumVar(U"_Sum_");
//   const auto write = [&](GroupPlace group, GroupRows& rows) { rows.Add().Add(sales[group].sum); };
//   return MakeGroupTable(ccx, groupBy, sales.KeysForTable(), layout, write, made);
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "groups/by_group.h"
#include "groups/group_by.h"
#include "groups/key_writer.h"
#include "request/temporary.h"
#include "runtime/text/strings.h"

namespace zolt {

// For each key the value that it stands for, and its text: `year` and `year_f`.
void AddKeyColumns(const GroupBy& groupBy, RowLayout& layout);
// The same for one of several whose texts are `width` bytes wide. All keep their names, even `year_f`.
void AddKeyColumn(const FormattedColumn& column, std::size_t width, const NameSet& names, RowLayout& layout);

// One key of a group in those two columns.
void AddKey(const GroupBy& groupBy, const GroupKeys& keys, std::uint32_t group, std::size_t column,
            RowWriter& row);

// The column `_Column_`, for tables with a row for each column that the action works on. Returns what stands
// there: the names in the encoding of the table.
std::vector<std::string> AddNameColumn(const RequestContext& ccx, const std::vector<const qjVar*>& columns,
                                       RowLayout& layout);

// Takes the rows of one group after the other.
class GroupRows {
 public:
  GroupRows(std::size_t keys, const RowLayout& layout) : keyColumns(2 * keys), rows(layout) {}

  // `values` are those that the texts of its keys stand for, unless any that has them will do.
  void Begin(GroupPlace group, const char* values) { next = {group, kMissing, values}; }
  // A group that comes soon. As it lies anywhere, writers may fetch what they know of it.
  GroupPlace soon{};
  // A row for the group, whose columns behind those of the keys are still to come. Where groups are steps of
  // an axis, rows may have places of their own there.
  RowWriter& Add(double place = kMissing) {
    groups.push_back({next.group, place, next.values});
    return rows.Skip(keyColumns);
  }
  // The rows since the last time, with their keys. Good until the next one is added.
  std::span<const std::byte> Finish(const GroupKeyWriter& keys);

 private:
  const std::size_t keyColumns;
  RowWriter rows;
  std::vector<RowOfGroup> groups;  // of these
  RowOfGroup next{};
};

// Several threads call it, each for other groups. A group may have no row at all.
using WriteGroup = std::function<void(GroupPlace group, GroupRows& rows)>;

// Where many values have one text, the smallest of them stands in the table: that of all groups with the
// text, which the keys may know already, or that of the group.
enum class KeyValues { OfText, KnownOfText, OfGroup };

// Makes a table whose columns are those of the keys and then the action's own, partitioned by the keys unless
// the client doesn't want that. A group has about `rowsOfGroup` rows. Collective.
Status MakeGroupTable(RequestContext& ccx, const GroupBy& groupBy,
                      const std::vector<const GroupKeys*>& partitions, const RowLayout& layout,
                      const WriteGroup& write, TemporaryTable& made, KeyValues values = KeyValues::OfText,
                      std::size_t rowsOfGroup = 1);

// Answers with the table if the action has made one. Otherwise the client gets the status, and what it
// expects behind that is still to be sent: false.
bool AnswerWithTable(RequestContext& ccx, Status& status, TemporaryTable& made);

}  // namespace zolt
