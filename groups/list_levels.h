// All levels of a column, for those who want to know where each stands among them.
#pragma once

#include <string>
#include <vector>

#include "groups/group_by.h"
#include "groups/keys.h"
#include "runtime/util/numbering.h"

namespace zolt {

struct LevelList {
  Numbering identities{0};           // numbered in the order of the levels
  std::vector<std::string> texts{};  // in the same order

  std::size_t Size() const { return texts.size(); }
  // The level that a group has in the column, which is one of its keys.
  std::uint32_t PlaceOf(const GroupKeys& keys, std::uint32_t group, std::size_t column) const {
    return identities.Find(keys.Column(column).Identity(keys.Level(group, column)));
  }
};

// The levels that rows have in the only column of `groupBy`, where the client is talked to; none in other
// processes. Fails with ZOLT_W_GROUPBY_876 when there are too many. Collective.
Status ListLevels(RequestContext& ccx, GroupBy& groupBy, LevelList& levels);

}  // namespace zolt
