// Action that builds recommenders and recommends items.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction ProveRightToRecommender, Recommender;
}

namespace zolt::recommender {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::recommender,
       .name = "Recommender",
       .run = Recommender,
       .use = TableUse::None,
       .result = TableResult::Always,
       .prove = ProveRightToRecommender},
  };
  return kActions;
}

}  // namespace zolt::recommender
