// Temporary tables with results by group. Either the coordinator writes all rows, and in a grid the worker
// processes store them, or each process writes the rows of its own groups. The grouping columns come first,
// and the table is partitioned by them, so that later requests can select a single group.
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

#include "engines/new_tables/written_table.h"
#include "groups/group_by.h"
#include "groups/period_start.h"

namespace zolt {

class GroupTable;

// Buffers the rows that a caller writes for each group.
class RowsByGroup {
 public:
  // Appends rows of a group: numbers are missing and texts blank, except for the values of the group. The
  // result is valid until the next call.
  std::byte* Add(std::uint32_t group, std::size_t count);

 private:
  friend class GroupTable;

  using Consumer = std::function<Status(std::span<const std::byte> rows)>;

  RowsByGroup(const GroupTable& itsTable, Consumer consumer);
  void Flush();

  const GroupTable& table;
  const Consumer consume;
  std::vector<std::byte> emptyRow;
  std::vector<std::byte> rows;
  Status status;
};

class GroupTable {
 public:
  // Both arguments must outlive this object. Only processes that write rows need the groups.
  GroupTable(const GroupBy& itsGroupBy, const GroupKeys& itsGroups);

  RowLayout layout;  // starts with the grouping columns

  // `write` is called on the coordinator, whose layout is used. Collective.
  Status Make(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write, TemporaryTable& newTable);
  // `write` is called in all processes, which have their own groups and the same layout. Collective.
  Status MakeByOwners(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write,
                      TemporaryTable& newTable);

  // Tables with more groups aren't partitioned, since a partition takes several times as much memory as the
  // rows of a group.
  static constexpr std::int64_t kMostPartitions = 100'000;

 private:
  friend class RowsByGroup;

  void WriteGroup(std::uint32_t group, std::byte* row) const;
  Text PartitionBy(std::int64_t count) const;  // `count` is the number of groups
  Status Write(const std::function<void(RowsByGroup&)>& write, RowsByGroup::Consumer consume) const;

  void FindPeriodStarts(const RequestContext& ccx);

  const GroupBy& groupBy;
  const GroupKeys& groups;
  std::vector<PeriodStart> periodStarts;  // by grouping column
};

}  // namespace zolt
