// Which groups a request wants: all that its columns make, or some of those that a table lists.
#pragma once

#include "groups/best.h"

namespace zolt {

inline constexpr TextView kScoreColumn = U"_Score_";

// Which groups a client wants, as it says so: `flags` and `limit` are those of GroupBySpec, keys have a text
// for each column, which a NUL ends.
struct GroupWishes {
  double lowerScore, upperScore;
  std::string_view lowerKey, upperKey;
  std::uint32_t flags;
  std::int32_t limit;
};
Status ReadWishes(const GroupWishes& wishes, const GroupBy& groupBy, BestWanted& wanted);

// The groups that a request wants: those that it has chosen in a table, or what its header says. Collective.
Status SetupGroupBy(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy);
inline Status SetupGroupBy(RequestContext& ccx, GroupBy& groupBy) {
  return SetupGroupBy(ccx, ReadLevelOptions(ccx.header), groupBy);
}

}  // namespace zolt
