// Actions that aggregate by group or count distinct values.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction AggregateRows, DistinctCount, GroupByScores, PartDistinct, TopK;
}

namespace zolt::groups {

std::span<const Action> Actions() {
  using enum Action::Effort;
  static constexpr Action kActions[] = {
      {.code = action::distinctCount,
       .name = "DistinctCount",
       .run = DistinctCount,
       .result = GivesTable::OfGroups,
       .effort = Little},
      {.code = action::topK, .name = "TopK", .run = TopK, .effort = Little},
      {.code = action::groupBy, .name = "GroupBy", .run = GroupByScores, .result = GivesTable::Always},
      {.code = action::partDistinct, .run = PartDistinct, .result = GivesTable::Always},
      {.code = action::aggregate,
       .name = "Aggregate",
       .run = AggregateRows,
       .result = GivesTable::Always,
       .effort = Little},
  };
  return kActions;
}

}  // namespace zolt::groups
