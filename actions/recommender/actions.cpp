#include "actions/recommender/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::recommender {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  // It asks for the right to a recommender itself: that isn't one to a table.
  static constexpr Action kActions[] = {
      {action::recommender, "Recommender", Counted, Recommender, TableUse::None, FromGeneral,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::recommender
