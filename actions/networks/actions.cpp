// Action for neural networks.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction ArtificialNeuralNet;
}

namespace zolt::networks {

std::span<const Action> Actions() {
  using enum Action::Effort;
  static constexpr Action kActions[] = {
      {.code = action::neural,
       .name = "Neural",
       .run = ArtificialNeuralNet,
       .result = TableResult::Always,
       .effort = Model},
  };
  return kActions;
}

}  // namespace zolt::networks
