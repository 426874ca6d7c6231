// Actions that interpret the rows of a table as a graph.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction Graph, HypGrp, HypGrpWhere;
}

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
