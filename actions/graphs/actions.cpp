#include "actions/graphs/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::graphs {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::hypergroup, "Hypergroup", Counted, HypGrp, TableUse::Read, FromGeneral},
      {action::graph, "", Counted, Graph, TableUse::Read, FromGeneral},
      {action::hypGrpWhere, "", Counted, HypGrpWhere, TableUse::Read, FromGeneral},
  };
  return kActions;
}

}  // namespace zolt::graphs
