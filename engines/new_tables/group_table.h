// Temporary tables that tell of the groups of a request. The process that talks to the client makes their
// rows; in a grid others keep them. The columns by which the request groups stand in front, and the table is
// partitioned by them, so that later requests can ask for one group alone.
//
//   GroupTable table(groupBy, fitted.groups);
//   const std::int32_t n = table.layout.AddNumVar(U"N").offset;
//   return table.Make(ccx, [&](RowsByGroup& rows) {
//     for (std::uint32_t group = 0; group < counts.size(); ++group)
//       std::memcpy(rows.Add(group, 1) + n, &counts[group], sizeof(double));
//   }, made);
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "engines/new_tables/dealt_table.h"
#include "groups/group_by.h"

namespace zolt {

class GroupTable;

class RowsByGroup {
 public:
  // Room for some rows of a group: their numbers are missing and their texts blank, but for the values of the
  // group. Valid until the next call.
  std::byte* Add(std::uint32_t group, std::size_t count);

 private:
  friend class GroupTable;

  RowsByGroup(const GroupTable& itsTable, RowDealer& itsDealer);
  void Deal();

  const GroupTable& table;
  RowDealer& dealer;
  std::vector<std::byte> fresh;  // a row without values
  std::vector<std::byte> rows;
  Status status;
};

class GroupTable {
 public:
  // Both stay the caller's. Only the process that talks to the client needs to know the groups.
  GroupTable(const GroupBy& itsGroupBy, const GroupKeys& itsGroups);

  RowLayout layout;  // begins with the columns of the groups

  // `write` is called where the client is talked to, whose layout holds. Collective.
  Status Make(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write, TemporaryTable& made);

 private:
  friend class RowsByGroup;

  void WriteGroup(std::uint32_t group, std::byte* row) const;

  const GroupBy& groupBy;
  const GroupKeys& groups;
};

}  // namespace zolt
