// Temporary tables that tell of the groups of a request. The process that talks to the client makes their
// rows, and in a grid others keep them; or each makes and keeps those of its own groups. The columns by which
// the request groups stand in front, and the table is partitioned by them, so that later requests can ask for
// one group alone.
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
#include "groups/period_start.h"

namespace zolt {

class GroupTable;

class RowsByGroup {
 public:
  // Room for some rows of a group: their numbers are missing and their texts blank, but for the values of the
  // group. Valid until the next call.
  std::byte* Add(std::uint32_t group, std::size_t count);

 private:
  friend class GroupTable;

  using Taker = std::function<Status(std::span<const std::byte> rows)>;

  RowsByGroup(const GroupTable& itsTable, Taker taker);
  void Deal();

  const GroupTable& table;
  const Taker take;
  std::vector<std::byte> fresh;  // a row without values
  std::vector<std::byte> rows;
  Status status;
};

class GroupTable {
 public:
  // Both stay the caller's. Only who makes rows needs to know the groups.
  GroupTable(const GroupBy& itsGroupBy, const GroupKeys& itsGroups);

  RowLayout layout;  // begins with the columns of the groups

  // `write` is called where the client is talked to, whose layout holds. Collective.
  Status Make(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write, TemporaryTable& made);
  // `write` is called in all processes, which have groups of their own and the same layout. Collective.
  Status MakeByOwners(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write,
                      TemporaryTable& made);

  // More than that have no partitions, which take several times as much memory as the rows of a group.
  static constexpr std::int64_t kMostPartitions = 100'000;

 private:
  friend class RowsByGroup;

  void WriteGroup(std::uint32_t group, std::byte* row) const;
  Text PartitionBy(std::int64_t count) const;  // groups
  Status Write(const std::function<void(RowsByGroup&)>& write, RowsByGroup::Taker take) const;

  void FindPeriodStarts(const RequestContext& ccx);

  const GroupBy& groupBy;
  const GroupKeys& groups;
  std::vector<PeriodStart> starts;  // of the columns of the groups
};

}  // namespace zolt
