// Actions that return rows of tables.
#include "request/action.h"
#include "request/action_codes.h"

namespace zolt {
ActionFunction AddSortOrder, FetchRows, ScoreTable, SortOrderInfo, StreamScore;
}

namespace zolt::rows {

std::span<const Action> Actions() {
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {.code = action::fetchRows, .name = "FetchRows", .run = FetchRows, .reply = FromAll, .isPlain = true},
      {.code = action::addSortOrder, .name = "AddSortOrder", .run = AddSortOrder, .needsGrid = true},
      {.code = action::sortOrderInfo, .name = "SortOrderInfo", .run = SortOrderInfo, .needsGrid = true},
      {.code = action::score, .name = "Score", .run = ScoreTable, .result = TableResult::Always},
      {.code = action::streamScore, .run = StreamScore, .needsGrid = true},
      {.code = action::fetchRowsOBY,
       .run = FetchRows,
       .reply = FromAll,
       .takesAnyGrant = true,
       .isPlain = true},
  };
  return kActions;
}

}  // namespace zolt::rows
