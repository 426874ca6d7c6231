#include "actions/trees/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::trees {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::decisionTree, "DecisionTree", Counted, DecisionTree, TableUse::Read, FromGeneral},
      {action::randomForest, "RandomForest", Counted, RandomForest, TableUse::Read, FromGeneral,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::trees
