// What answers about groups have in common: their order, the names of the keys, and the keys themselves.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "groups/group_by.h"

namespace zolt {

// Whether the client orders groups by columns that the action works on or by keys, if by anything. Failures
// are journaled.
Status CheckOrderBySpec(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                        const std::vector<FormattedColumn>& keys);

// Of a column that the action works on; `aggregator` is what the client calls it by.
using GroupStatistic = std::function<double(GroupPlace group, std::size_t column, std::int32_t aggregator)>;

// What it means when the client orders groups by a name that one of their keys has.
struct KeyOrder {
  bool byText;                      // otherwise by the values behind the texts
  bool isBeforeStatistics = false;  // of a column that the action works on and that has the name, too
};

// The groups in the order that the client wants, as many as he wants.
std::vector<GroupPlace> ChooseGroups(RequestContext& ccx, const std::vector<const GroupKeys*>& partitions,
                                     const GroupBy& groupBy, const std::vector<const qjVar*>& columns,
                                     KeyOrder keyOrder, const GroupStatistic& statistic);

void SendGroupByVarNames(RequestContext& ccx, const GroupBy& groupBy);
// The same before records of groups, for those clients that expect it there.
void AnnounceKeys(RequestContext& ccx, const GroupBy& groupBy);

// Sends the records of so many groups, each with about `recordsOfGroup`. All workers make them, some at a
// time, and the first one sends them meanwhile: `recordsOf` gives those of the groups from `begin` to `end`.
using RecordsOfGroups = std::function<std::vector<std::byte>(std::size_t begin, std::size_t end)>;
void SendRecords(RequestContext& ccx, std::size_t groups, std::size_t recordsOfGroup,
                 const RecordsOfGroups& recordsOf);

// The same for records that each have the key of their group, which may be far longer than they are.
void SendRecords(RequestContext& ccx, const GroupBy& groupBy, std::size_t groups, std::size_t recordsOfGroup,
                 const RecordsOfGroups& recordsOf);

// Each text in the width of its column, and a NUL after it.
std::string KeyForClient(const GroupKeys& keys, std::uint32_t group);

}  // namespace zolt
