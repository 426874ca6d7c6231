#include "actions/groups/score_columns.h"

#include <algorithm>

#include "tables/table.h"

namespace zolt {

Status FindScoreColumn(RequestContext& ccx, TextView name, Status notNumeric,
                       std::optional<ValueLocation>& column) {
  if (name.empty()) return {};
  const qjVar* found;
  RETURN_IF_FAILED(FindColumn(ccx, name, found));
  if (found->type != qjVar::kNumeric) {
    return ccx.journal->Report(notNumeric, {TextView(found->name), TextView(ccx.visible.table->wideName)});
  }
  column = PlaceOf(*found);
  return {};
}

Status ChooseStatistic(std::initializer_list<ScoreRule::Statistic> known, std::int32_t flags,
                       std::int32_t& statistic) {
  statistic = ScoreRule::Sum;
  if (flags == 0) return {};
  const auto found = std::ranges::find_if(known, [=](std::int32_t flag) { return (flags & flag) != 0; });
  if (found == known.end()) return ZOLT_E_UNKNOWN_STATISTIC;
  statistic = *found;
  return {};
}

}  // namespace zolt
