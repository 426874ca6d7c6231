// Result tables and how they are laid out. A layout is a function that makes the table from what an action
// has found:
//
//   QJTable LevelsTable(const RequestContext& ccx, const RowOrigin& origin, const Levels& levels) {
//     QJTable table = MakeQJTab(ccx, U"ClassLevels", origin);
//     table.AddColumns({{U"Class", CellType::Character}, {U"Levels"}, {U"Values", CellType::Character}});
//     for (const Level& level : levels) table.AddRow(level.name, level.count, level.values);
//     return table;
//   }
//
// A table belongs to who makes it; one that couldn't be finished is gone with the exception that tells why.
// Make tables before the client gets its status, so that it learns of a failure there.
#pragma once

#include <string_view>
#include <vector>

#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

struct GroupCell {
  TextView name;          // of a group-by variable
  std::string_view text;  // of its value, in the encoding of the request's table
};

// What rows are about, in columns that stand in front of a layout's own: "Table", "Partition" if there is a
// key, and the group-by variables.
struct RowOrigin {
  std::string_view partitionKey{};
  std::vector<GroupCell> groups{};
};

// An empty table. It takes 8-bit texts as the request's table has them.
QJTable MakeQJTab(const RequestContext& ccx, TextView name);
QJTable MakeQJTab(const RequestContext& ccx, TextView name, const RowOrigin& origin);

// From here on the rows are about another partition or group.
void AddSourceAndKey(const RequestContext& ccx, const RowOrigin& origin, QJTable& table);

}  // namespace zolt
