// The groups with the largest and the smallest scores (top-n and bottom-n).
#pragma once

#include <string>
#include <vector>

#include "groups/group_scores.h"
#include "groups/scan_groups.h"

namespace zolt {

// Considers only groups within these bounds. A missing score or an empty key means no bound.
struct ScoreBounds {
  double lowest = kMissing, highest = kMissing;
  std::vector<std::string> lowestKey, highestKey;  // a text per key column, padded like its levels
  bool withLowest = false, withHighest = false, withLowestKey = false, withHighestKey = false;
};

// How many groups a client wants, and which ones are considered.
struct TopGroupsQuery {
  std::size_t top = 0, bottom = 0;
  // Number of additional groups to return if their score equals the last one in the list.
  std::size_t ties = 0;
  double tolerance = 0;         // scores that differ by at most this are equal
  bool areMissingLast = false;  // in `bottom`, which is then the only list
  ScoreBounds bounds{};
};

// The result: a list of groups with the largest scores and one with the smallest.
struct TopGroups {
  TopGroups(const GroupBy& groupBy, const ScoreRule& rule)
      : found{GroupKeys(groupBy.keys), ScorePerGroup(rule)} {}

  GroupedStates<ScorePerGroup> found;      // includes the groups in `top` and `bottom`
  std::vector<std::uint32_t> top, bottom;  // ascending by score, then by key
  double count = 0;                        // number of all groups
  // Whether the list excludes groups with the same score as its last one.
  bool isTopCut = false, isBottomCut = false;
  Score others;  // aggregate of the groups in neither list
};

// Returns the result in the coordinator only. `groupBy` defines the order of keys. Collective.
Status SelectTopGroups(RequestContext& ccx, const GroupBy& groupBy, const ScoreRule& rule,
                       const TopGroupsQuery& wanted, const Groups<ScorePerGroup>& groups, TopGroups& best);

// Scans and selects in one step, for all groups of the rows of `visible`, without limiting their number.
// Collective.
Status ScanTopGroups(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                     const ScoreRule& rule, const TopGroupsQuery& wanted, TopGroups& best);

}  // namespace zolt
