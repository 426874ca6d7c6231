#include "actions/trees/scored_rows.h"

#include "groups/group_by.h"

namespace zolt {

Status Scoring::Prepare(RequestContext& ccx, const TreeDesign& design) {
  return Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumns(ccx, question.carriedNames, carried));
    std::vector<KeyColumn> keys;
    for (const TreeColumn& column : design.columns) {
      GroupBy groupBy;
      RETURN_IF_FAILED(groupBy.AddTexts(ccx, column.source));
      keys.push_back(groupBy.keys.front());
      keys.back().keepsMissing = true;
    }
    walks.emplace(forest, std::move(keys), design.target, question.Has(QJPLIM_DTREE_PARMS::kSkipMissing));
    return {};
  });
}

}  // namespace zolt
