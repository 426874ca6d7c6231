#include "actions/clusters/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::clusters {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::cluster, "Cluster", Counted, Cluster, TableUse::Read, FromGeneral},
  };
  return kActions;
}

}  // namespace zolt::clusters
