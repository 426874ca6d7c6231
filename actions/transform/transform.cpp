// Imputes missing values, treats outliers, applies functions and bins values, for many columns at once. The
// result is a new table, a report, and a program that applies the same transformations to other rows.
#include "actions/transform/transform_query.h"
#include "engines/transform/fit.h"
#include "engines/transform/transformed_table.h"
#include "groups/group_selection.h"
#include "groups/selected_group_rows.h"
#include "results/table_reply.h"
#include "results/transform_tables.h"
#include "score_code/transform_program.h"

namespace zolt {
namespace {

Status Compute(RequestContext& ccx, Parameters<TransformQuery>& query, TableReply& result) {
  RETURN_IF_FAILED(query.Read());
  TransformPlan plan;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Status status = query.FillIn(ccx, plan);
    return status.Ok() ? PlanTransforms(ccx, plan) : status;
  }));
  VisibleTable visible = ccx.visible;
  if (SelectsGroups(ccx)) {
    GroupBy groupBy;
    RETURN_IF_FAILED(SetupGroupBy(ccx, groupBy));
    RETURN_IF_FAILED(KeepSelectedGroups(ccx, groupBy, visible));
  }
  RETURN_IF_FAILED(FitTransforms(ccx, visible, plan));
  const bool binsMissing = query.binMissing != 0;
  if (query.scoreTable) {
    RETURN_IF_FAILED(MakeTransformedTable(ccx, plan, query.carried, binsMissing, result.stored[0]));
  }
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    result.tables = TransformTables(ccx, plan, binsMissing);
    if (query.wantScoreCode) {
      result.tables.push_back(TransformProgram(ccx, plan, binsMissing, query.CodeOptions()));
    }
    return Status();
  });
}

}  // namespace

Status Transform(RequestContext& ccx) {
  Parameters<TransformQuery> query(ccx);
  TableReply result;
  result.stored.resize(1);  // clients read a name even if there is no table
  const Status status = Compute(ccx, query, result);
  return SendTableReply(ccx, status, result, AfterFailure::Zero);
}

}  // namespace zolt
