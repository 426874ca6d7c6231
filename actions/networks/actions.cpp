#include "actions/networks/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::networks {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::neural, "Neural", Counted, ArtificialNeuralNet, TableUse::Read, FromGeneral,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::networks
