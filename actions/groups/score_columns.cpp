#include "actions/groups/score_columns.h"

#include "tables/table.h"

namespace zolt {

Status FindScoreColumn(RequestContext& ccx, TextView name, Status notNumeric,
                       std::optional<WhereColumn>& column) {
  if (name.empty()) return {};
  const qjVar* found;
  RETURN_IF_FAILED(FindColumn(ccx, name, found));
  if (found->type != qjVar::kNumeric) {
    return ccx.journal->Report(notNumeric, {TextView(found->name), TextView(ccx.work.table->wideName)});
  }
  column = PlaceOf(*found);
  return {};
}

Status ChooseStatistic(std::int32_t flags, std::int32_t& statistic) {
  statistic = ScoreRule::Sum;
  if (flags == 0) return {};
  for (const std::int32_t known :
       {ScoreRule::Rows, ScoreRule::Sum, ScoreRule::Mean, ScoreRule::Minimum, ScoreRule::Maximum}) {
    statistic = known;
    if (flags & known) return {};
  }
  return ZOLT_E_UNKNOWN_KEYWORD_825;
}

}  // namespace zolt
