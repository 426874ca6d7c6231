// Whether a grouping will have nearly as many groups as rows, as some rows from all over the table tell.
#pragma once

#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

struct GroupForecast {
  bool areMany = false;
  bool areFew = false;                // so that few workers can merge and finish them
  std::vector<bool> haveFewLevels{};  // the keys: so few that each worker can know them all
};

// Where each value of a row is kept anyway, groups are many however many rows they have. Nobody looks into
// compressed blocks, whose groups are neither many nor few. Collective, and all get the same.
Status ForeseeGroups(RequestContext& ccx, const Work& work, const GroupBy& groupBy, bool keepsValues,
                     GroupForecast& forecast);

}  // namespace zolt
