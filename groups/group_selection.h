// Selection of groups for a request: all groups, or some of those that a table lists.
#pragma once

#include "groups/top_groups.h"

namespace zolt {

inline constexpr TextView kScoreColumn = U"_Score_";

// A client's selection criteria. `flags` and `limit` have the format of GroupBySpec. Keys consist of a text
// for each column, terminated by NUL.
struct GroupCriteria {
  double lowerScore, upperScore;
  std::string_view lowerKey, upperKey;
  std::uint32_t flags;
  std::int32_t limit;
};
// Converts the criteria to a query for SelectTopGroups.
Status ReadGroupCriteria(const GroupCriteria& requests, const GroupBy& groupBy, TopGroupsQuery& wanted);

// Reads the grouping of a request, which either selects groups from a table or specifies key columns in its
// header. Collective.
Status SetupGroupBy(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy);
inline Status SetupGroupBy(RequestContext& ccx, GroupBy& groupBy) {
  return SetupGroupBy(ccx, ReadLevelOptions(ccx.header), groupBy);
}

}  // namespace zolt
