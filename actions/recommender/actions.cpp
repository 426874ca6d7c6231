#include "actions/recommender/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::recommender {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::recommender, "Recommender", Counted, Recommender, TableUse::None, FromGeneral,
       GivesTable::Always, nullptr, ProveRightToRecommender},
  };
  return kActions;
}

}  // namespace zolt::recommender
