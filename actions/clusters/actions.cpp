// Action for clustering.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction Cluster;
}

namespace zolt::clusters {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::cluster, .name = "Cluster", .run = Cluster, .effort = Action::Effort::Model},
  };
  return kActions;
}

}  // namespace zolt::clusters
