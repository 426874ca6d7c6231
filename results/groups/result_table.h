// Writes the results of a grouped request as a table for further processing. Each process writes the rows of
// the groups that it owns; the table is sorted by their keys.
//
//   Groups<StatePerGroup<Sales>> sales;
//   RETURN_IF_FAILED(ScanGroups(ccx, groupBy, StatePerGroup<Sales>(), sales, GroupsAt::Owners));
//   RowLayout layout;
//   AddKeyColumns(groupBy, layout);
//   layout.AddNumVar(U"_Sum_");
//   const auto write = [&](GroupPlace group, GroupRows& rows) { rows.Add().Add(sales[group].sum); };
//   return MakeGroupTable(ccx, groupBy, sales.KeysForTable(), layout, write, made);
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "groups/group_by.h"
#include "groups/grouped_states.h"
#include "request/temporary.h"
#include "results/groups/key_writer.h"
#include "runtime/text/strings.h"

namespace zolt {

// Adds two columns for each key, its value and its text: `year` and `year_f`.
void AddKeyColumns(const GroupBy& groupBy, RowLayout& layout);
// The same for a single key whose texts are `width` bytes wide. `names` are reserved for other keys, even
// `year_f`.
void AddKeyColumn(const FormattedColumn& column, std::size_t width, const NameSet& names, RowLayout& layout);

// Writes a key of a group into its two columns.
void AddKey(const GroupBy& groupBy, const GroupKeys& keys, std::uint32_t group, std::size_t column,
            RowWriter& row);

// Adds the column `_Column_`, for tables with a row for each column that the action works on. Returns its
// values: the column names in the encoding of the table.
std::vector<std::string> AddNameColumn(const RequestContext& ccx, const std::vector<const qjVar*>& columns,
                                       RowLayout& layout);

// Returns the columns of a finished table. Until then, the keys have the formats of their texts, but plain
// keys (see PeriodStart) have others.
std::shared_ptr<const qjVarList> FinishKeyColumns(const RequestContext& ccx, const GroupBy& groupBy,
                                                  std::shared_ptr<const qjVarList> columns);

// Collects the rows of one group after the other.
class GroupRows {
 public:
  GroupRows(std::size_t keys, const RowLayout& layout) : keyColumns(2 * keys), rows(layout) {}

  // Begins the rows of a group. `values` are the key values to write; null writes those of the group's
  // levels.
  void Begin(GroupPlace group, const char* values) { next = {group, kMissing, values}; }
  // A group that follows soon, so that callers can prefetch their data about it.
  GroupPlace soon{};
  // Adds a row for the group; the caller writes the columns that follow the keys. If groups are steps of an
  // axis, `place` is the row's own value on it.
  RowWriter& Add(double place = kMissing) {
    groups.push_back({next.group, place, next.values});
    return rows.Skip(keyColumns);
  }
  // Returns the rows added since the last call, with their keys. Valid until the next row is added.
  std::span<const std::byte> Finish(const GroupKeyWriter& keys);

 private:
  const std::size_t keyColumns;
  RowWriter rows;
  std::vector<RowOfGroup> groups;  // one entry per row
  RowOfGroup next{};
};

// Writes the rows of a group, possibly none. Called by several threads for different groups.
using WriteGroup = std::function<void(GroupPlace group, GroupRows& rows)>;

// The value to write if several values have the same text: the smallest one of all groups with this text
// (OfText), the smallest one that the keys know (KnownOfText), or the smallest one of the group (OfGroup).
enum class KeyValues { OfText, KnownOfText, OfGroup };

// Creates a table with the key columns and the action's own ones, partitioned by the keys unless the client
// disables this. `rowsOfGroup` is the approximate number of rows per group. Collective.
Status MakeGroupTable(RequestContext& ccx, const GroupBy& groupBy,
                      const std::vector<const GroupKeys*>& partitions, const RowLayout& layout,
                      const WriteGroup& write, TemporaryTable& made, KeyValues values = KeyValues::OfText,
                      std::size_t rowsOfGroup = 1);

// Sends the table as the result if the action has created one. Otherwise sends the status and returns false;
// the caller must then send the rest of the reply.
bool ReplyWithTable(RequestContext& ccx, Status& status, TemporaryTable& made);

}  // namespace zolt
