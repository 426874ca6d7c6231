// Actions that create tables from others.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction DeriveTable, MakeSchema, RedistributeData;
}

namespace zolt::derived {

std::span<const Action> Actions() {
  static constexpr Action kActions[] = {
      {.code = action::partitionTable,
       .name = "PartitionTable",
       .run = RedistributeData,
       .result = TableResult::Always,
       .takesViews = false,
       .needsGrid = true},
      {.code = action::deriveTable, .run = DeriveTable, .result = TableResult::Always, .needsGrid = true},
      {.code = action::defineSchema,
       .name = "DefineSchema",
       .run = MakeSchema,
       .result = TableResult::Always,
       .needsGrid = true},
  };
  return kActions;
}

}  // namespace zolt::derived
