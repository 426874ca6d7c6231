#include "actions/recommender/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::recommender {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::recommender,
       .name = "Recommender",
       .run = Recommender,
       .use = TableUse::None,
       .result = GivesTable::Always,
       .prove = ProveRightToRecommender},
  };
  return kActions;
}

}  // namespace zolt::recommender
