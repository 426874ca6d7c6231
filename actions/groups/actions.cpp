#include "actions/groups/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::groups {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::distinctCount, "DistinctCount", Counted, DistinctCount, TableUse::Read, FromGeneral,
       GivesTable::OfGroups},
      {action::topK, "TopK", Counted, TopK, TableUse::Read, FromGeneral},
      {action::groupBy, "GroupBy", Counted, GroupByScores, TableUse::Read, FromGeneral, GivesTable::Always},
      {action::partDistinct, "", Counted, PartDistinct, TableUse::Read, FromGeneral, GivesTable::Always},
      {action::aggregate, "Aggregate", Counted, AggregateRows, TableUse::Read, FromGeneral,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::groups
