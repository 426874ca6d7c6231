#include "actions/graphs/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::graphs {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::hypergroup, .name = "Hypergroup", .run = HypGrp},
      {.code = action::graph, .run = Graph},
      {.code = action::hypGrpWhere, .run = HypGrpWhere},
  };
  return kActions;
}

}  // namespace zolt::graphs
