// Common parts of replies about groups: sorting, the names of the key columns, and the keys.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "groups/group_by.h"

namespace zolt {

// Checks that the client's sort columns are columns that the action works on or keys, if it has any. Reports
// errors to the journal.
Status CheckOrderBySpec(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                        const std::vector<FormattedColumn>& keys);

// A statistic of a column that the action works on; `aggregator` is the client's code for it.
using GroupStatistic = std::function<double(GroupPlace group, std::size_t column, std::int32_t aggregator)>;

// How to interpret a sort column that has the name of a key column.
struct KeyOrder {
  bool byText;                      // else by the values
  bool isBeforeStatistics = false;  // takes precedence over a statistic of the same name
};

// Sorts the groups as the client requests and applies its result limit.
std::vector<GroupPlace> ChooseGroups(RequestContext& ccx, const std::vector<const GroupKeys*>& partitions,
                                     const GroupBy& groupBy, const std::vector<const qjVar*>& columns,
                                     KeyOrder keyOrder, const GroupStatistic& statistic);

// Sends the number of key columns and their names.
void SendGroupByVarNames(RequestContext& ccx, const GroupBy& groupBy);
// Sends the names of the key columns to clients that expect them before the records of groups. Returns
// whether the client does.
bool AnnounceKeys(RequestContext& ccx, const GroupBy& groupBy);

// Returns the records of the groups from `begin` to `end`. Called by several threads at once.
using SerializeGroups = std::function<std::vector<std::byte>(std::size_t begin, std::size_t end)>;
// Sends the records of `groups` groups, each with about `recordsOfGroup` records. All threads serialize
// batches of groups while the first one sends those that are ready.
void SendRecords(RequestContext& ccx, std::size_t groups, std::size_t recordsOfGroup,
                 const SerializeGroups& recordsOf);

// The same for records that contain the key of their group, which may be much longer than the rest.
void SendRecords(RequestContext& ccx, const GroupBy& groupBy, std::size_t groups, std::size_t recordsOfGroup,
                 const SerializeGroups& recordsOf);

// The key texts, each padded to the width of its column and terminated by NUL.
std::string KeyForClient(const GroupKeys& keys, std::uint32_t group);

}  // namespace zolt
