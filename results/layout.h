// Layout of result tables. A layout is a function that creates a table from the results of an action:
//
//   QJTable LevelsTable(const RequestContext& ccx, const RowOrigin& origin, const Levels& levels) {
//     QJTable table = MakeQJTab(ccx, U"ClassLevels", origin);
//     table.AddColumns({{U"Class", CellType::Character}, {U"Levels"}, {U"Values", CellType::Character}});
//     for (const Level& level : levels) table.AddRow(level.name, level.count, level.values);
//     return table;
//   }
//
// The caller owns the table; if it can't be completed, an exception reports the reason. Create tables before
// sending the status to the client, so that it learns of a failure.
#pragma once

#include <string_view>
#include <vector>

#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// A group-by variable and its value in a group.
struct GroupCell {
  TextView name;          // name of the group-by variable
  std::string_view text;  // its value, in the encoding of the request's table
};

// Identifies the rows that a result describes, in columns that precede those of the layout: "Table",
// "Partition" if there is a key, and the group-by variables.
struct RowOrigin {
  std::string_view partitionKey{};
  std::vector<GroupCell> groups{};
};

// Creates an empty table. 8-bit texts have the encoding of the request's table.
QJTable MakeQJTab(const RequestContext& ccx, TextView name);
QJTable MakeQJTab(const RequestContext& ccx, TextView name, const RowOrigin& origin);

// The following rows describe another partition or group.
void AddSourceAndKey(const RequestContext& ccx, const RowOrigin& origin, QJTable& table);

}  // namespace zolt
