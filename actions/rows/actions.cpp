#include "actions/rows/actions.h"

#include "request/action.h"
#include "request/action_codes.h"

namespace zolt::rows {

std::span<const Action> Actions() {
  using enum Action::Admission;
  using enum Action::Reply;
  static constexpr Action kActions[] = {
      {action::fetchRows, "FetchRows", Counted, FetchRows, TableUse::Read},
      {action::addSortOrder, "AddSortOrder", Counted, AddSortOrder, TableUse::Read, FromGeneral},
      {action::sortOrderInfo, "SortOrderInfo", Counted, SortOrderInfo, TableUse::Read, FromGeneral},
      {action::score, "Score", Counted, ScoreTable, TableUse::Read, FromGeneral, GivesTable::Always},
      {action::streamScore, "", Counted, StreamScore, TableUse::Read, FromGeneral},
      {action::fetchRowsOBY, "", Counted, FetchRows, TableUse::Read},
  };
  return kActions;
}

}  // namespace zolt::rows
