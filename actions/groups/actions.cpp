// Actions that aggregate by group or count distinct values.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
// Declares functions through their type, so each definition must take a RequestContext& and return
// a Status.
ActionFunction AggregateRows, DistinctCount, GroupByScores, PartDistinct, TopK;
}

namespace zolt::groups {

std::span<const Action> Actions() {
  using enum Action::Effort;
  // Static, because the returned span only points to the array and must stay valid after the call.
  // Designators have to follow the order of the members, and members left out keep their defaults.
  static constexpr Action kActions[] = {
      {.code = action::distinctCount,
       .name = "DistinctCount",
       .run = DistinctCount,
       .result = TableResult::OfGroups,
       .effort = Little},
      {.code = action::topK, .name = "TopK", .run = TopK, .effort = Little},
      {.code = action::groupBy, .name = "GroupBy", .run = GroupByScores, .result = TableResult::Always},
      {.code = action::partDistinct, .run = PartDistinct, .result = TableResult::Always},
      {.code = action::aggregate,
       .name = "Aggregate",
       .run = AggregateRows,
       .result = TableResult::Always,
       .effort = Little},
  };
  return kActions;
}

}  // namespace zolt::groups
