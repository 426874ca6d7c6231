// Action that runs external modules.
#include "actions/external/wire.h"
#include "request/action.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {
ActionFunction ExecuteExternal;
}

namespace zolt::external {
namespace {

TableAccess AccessToExecute(const QJPLIM_ACTION& header) {
  const bool endsProcesses = header.subAction == kEndProcesses && header.actionCount != 0;
  return {endsProcesses && header.TableName().empty() ? TableUse::None : TableUse::Read};
}

}  // namespace

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::executeExternal,
       .name = "ExecuteExternal",
       .run = ExecuteExternal,
       .result = TableResult::Always,
       .accessFor = AccessToExecute,
       .needsGrid = true},
  };
  return kActions;
}

}  // namespace zolt::external
