#include "actions/trees/scored_rows.h"

#include "groups/group_by.h"
#include "request/flags.h"
#include "request/wire.h"
#include "scan/present_rows.h"

namespace zolt {

Status Scoring::Prepare(RequestContext& ccx, const TreeDesign& design) {
  const bool hasShareRows = question.isForest ? question.Has(RandomForestOptions::kShares)
                                              : question.Has(QJPLIM_DTREE_PARMS::kShares);
  hasShareColumns = ccx.header.flags2 & flag2::zoltClient && forest.HasClasses() && !hasShareRows;
  return Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumns(ccx, question.carriedNames, carried));
    places = PlacesOf(carried);
    std::vector<KeyColumn> keys;
    for (const TreeColumn& column : design.columns) {
      GroupBy groupBy;
      RETURN_IF_FAILED(groupBy.AddTexts(ccx, ccx.work, column.source));
      keys.push_back(groupBy.keys.front());
      keys.back().keepsMissing = true;
    }
    walks.emplace(forest, std::move(keys), design.target, question.Has(QJPLIM_DTREE_PARMS::kSkipMissing));
    return {};
  });
}

RowPart Scoring::PartOf(const SelectedRows& rows, std::size_t i, const TreeWalker& walker) const {
  using Tree = QJPLIM_DTREE_PARMS;
  const bool isForest = question.isForest;
  if (!isForest && !question.Has(Tree::kAsTable)) return RowPart::Scored;
  const auto isThere = [&](const ValuePlace& place) {
    return HasValue(place, rows.Row(i), rows.Computed(i));
  };
  const bool isLeftOut = question.Has(Tree::kSkipMissing) && !std::ranges::all_of(places, isThere);
  if (isLeftOut && !isForest) return RowPart::LeftOut;
  const bool keepsTargets =
      isForest ? question.Has(RandomForestOptions::kKeepTarget) : question.Has(Tree::kKeepTarget);
  if (keepsTargets && walker.HasTarget(i)) return RowPart::Kept;
  return isLeftOut ? RowPart::LeftOut : RowPart::Scored;
}

void AddShareColumns(const Scoring& scoring, TextView name, RowLayout& layout) {
  if (!scoring.hasShareColumns) return;
  const std::size_t classes = scoring.forest.First().nodes.front().target->texts.size();
  for (std::size_t i = 0; i < classes; ++i) {
    layout.AddNumVar(Text(name) + FromAscii(std::to_string(i)) + U'_');
  }
}

}  // namespace zolt
