// The groups with the largest and those with the smallest scores.
#pragma once

#include <string>
#include <vector>

#include "groups/group_scores.h"
#include "groups/scan_groups.h"

namespace zolt {

// Only groups between these count. A missing score or no key is no bound.
struct ScoreBounds {
  double lowest = kMissing, highest = kMissing;
  std::vector<std::string> lowestKey, highestKey;  // a text for each column, as wide as those of its levels
  bool withLowest = false, withHighest = false, withLowestKey = false, withHighestKey = false;
};

struct BestWanted {
  std::size_t top = 0, bottom = 0;
  // More groups of the last score, so that no choice is made among those that are the same.
  std::size_t ties = 0;
  double tolerance = 0;  // scores differ by more
  ScoreBounds bounds{};
};

struct BestGroups {
  BestGroups(const GroupBy& groupBy, const ScoreRule& rule)
      : found{GroupKeys(groupBy.keys), ScorePerGroup(rule)} {}

  ByGroup<ScorePerGroup> found;            // those below and others
  std::vector<std::uint32_t> top, bottom;  // ascending by score, then by key
  double count = 0;                        // of all groups
  // Groups that have the last score of the list are missing in it.
  bool isTopCut = false, isBottomCut = false;
  Score others;  // of those that aren't in either list
};

// The process that talks to the client gets them, the others nothing. `groupBy` gives the order of keys.
// Collective.
Status FindBest(RequestContext& ccx, const GroupBy& groupBy, const ScoreRule& rule, const BestWanted& wanted,
                const Groups<ScorePerGroup>& groups, BestGroups& best);

// The same for all groups of the rows of `work`, without limits of their number. Collective.
Status ScanBest(RequestContext& ccx, const Work& work, GroupBy& groupBy, const ScoreRule& rule,
                const BestWanted& wanted, BestGroups& best);

}  // namespace zolt
