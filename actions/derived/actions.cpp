#include "actions/derived/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::derived {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::partitionTable, "PartitionTable", Counted, RedistributeData, TableUse::Read, FromGeneral,
       GivesTable::Always},
      {action::deriveTable, "", Counted, DeriveTable, TableUse::Read, FromGeneral, GivesTable::Always},
      {action::defineSchema, "DefineSchema", Counted, MakeSchema, TableUse::Read, FromGeneral,
       GivesTable::Always},
  };
  return kActions;
}

}  // namespace zolt::derived
