// Actions that build decision trees and random forests.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
// Declares both functions by their common type, so that the table below can point to them.
ActionFunction DecisionTree, RandomForest;
}

namespace zolt::trees {

std::span<const Action> Actions() {
  using enum Action::Effort;
  static constexpr Action kActions[] = {
      {.code = action::decisionTree, .name = "DecisionTree", .run = DecisionTree, .effort = Model},
      {.code = action::randomForest,
       .name = "RandomForest",
       .run = RandomForest,
       .result = TableResult::Always,
       .effort = Model},
  };
  // The span refers to the static array, so it outlives the call.
  return kActions;
}

}  // namespace zolt::trees
