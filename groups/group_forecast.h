// Predicts from a random sample whether a grouping will have nearly as many groups as rows.
#pragma once

#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// The prediction; `areMany` and `areFew` may both be false.
struct GroupForecast {
  bool areMany = false;
  bool areFew = false;                // so that few threads suffice to merge and finish them
  std::vector<bool> haveFewLevels{};  // by key: so few that each thread can have a copy
};

// `keepsValues` means that the aggregate states store every value; then any large number of groups counts as
// many. Compressed blocks aren't sampled; their groups count as neither many nor few. Collective; all
// processes get the same result.
Status PredictGroups(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                     bool keepsValues, GroupForecast& forecast);

}  // namespace zolt
