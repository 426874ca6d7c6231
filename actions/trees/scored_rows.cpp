#include "actions/trees/scored_rows.h"

#include <algorithm>

#include "groups/group_by.h"
#include "request/wire.h"
#include "scan/missing_value_filter.h"

namespace zolt {

Status Scoring::Prepare(RequestContext& ccx, const TreeDesign& design) {
  const bool hasShareRows = query.isForest ? query.Has(RandomForestOptions::kProbabilities)
                                           : query.Has(QJPLIM_DTREE_PARMS::kProbabilities);
  hasProbabilityColumns = IsOurClient(ccx) && forest.HasClasses() && !hasShareRows;
  const auto needsLevel = [](const FlatForest::Column& column) { return column.isSplit && column.isNominal; };
  notesUnknown = IsOurClient(ccx) && !hasShareRows && !query.Has(QJPLIM_DTREE_PARMS::kSkipMissing) &&
                 std::ranges::any_of(flatForest.columns, needsLevel);
  return Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumns(ccx, query.carriedNames, carried));
    places = PlacesOf(carried);
    std::vector<KeyColumn> keys;
    for (const TreeColumn& column : design.columns) {
      GroupBy groupBy;
      RETURN_IF_FAILED(groupBy.AddTexts(ccx, ccx.visible, column.source));
      groupBy.DropTrailingBlanks();
      keys.push_back(groupBy.keys.front());
      keys.back().keepsMissing = true;
    }
    scoringForest.emplace(flatForest, std::move(keys), design.target,
                          query.Has(QJPLIM_DTREE_PARMS::kSkipMissing), query.isForest);
    scoringForest->notesUnknown = notesUnknown;
    return {};
  });
}

RowUse Scoring::UseOf(const SelectedRows& rows, std::size_t i, bool hasTarget) const {
  using Tree = QJPLIM_DTREE_PARMS;
  const bool isForest = query.isForest;
  if (!isForest && !query.Has(Tree::kAsTable)) return RowUse::Scored;
  const auto isThere = [&](const ValueLocation& place) {
    return HasValue(place, rows.Row(i), rows.Computed(i));
  };
  const bool isLeftOut = query.Has(Tree::kSkipMissing) && !std::ranges::all_of(places, isThere);
  if (isLeftOut && !isForest) return RowUse::Excluded;
  const bool keepsTargets =
      isForest ? query.Has(RandomForestOptions::kKeepTarget) : query.Has(Tree::kKeepTarget);
  if (keepsTargets && hasTarget) return RowUse::TargetKept;
  return isLeftOut ? RowUse::Excluded : RowUse::Scored;
}

void RowsToScore::Read(const SelectedRows& rows) {
  leafFinder.Read(rows);
  uses.clear();
  std::vector<std::uint32_t> scored;
  for (std::uint32_t i = 0; i < rows.Size(); ++i) {
    uses.push_back(scoring.UseOf(rows, i, leafFinder.HasTarget(i)));
    if (uses.back() == RowUse::Scored) scored.push_back(i);
  }
  leafFinder.Choose(scored);
}

void AddColumnsForOurClient(const Scoring& scoring, TextView probability, RowLayout& layout) {
  const std::size_t classes =
      scoring.hasProbabilityColumns ? scoring.forest.First().nodes.front().target->texts.size() : 0;
  for (std::size_t i = 0; i < classes; ++i) {
    layout.AddNumVar(Text(probability) + FromAscii(std::to_string(i)) + U'_');
  }
  if (scoring.notesUnknown) layout.AddNumVar(U"_Unknown_");
}

}  // namespace zolt
