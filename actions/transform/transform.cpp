// Imputes missing values, treats outliers, applies functions and bins values, for many columns at once. The
// result is a new table, a report, and a program that applies the same transformations to other rows.
#include "actions/transform/question.h"
#include "engines/transform/fit.h"
#include "engines/transform/transformed_table.h"
#include "groups/chosen_rows.h"
#include "groups/wanted_groups.h"
#include "results/answer.h"
#include "results/transform_program.h"
#include "results/transform_tables.h"

namespace zolt {
namespace {

Status Compute(RequestContext& ccx, Parameters<TransformQuestion>& question, TableAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  TransformPlan plan;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Status status = question.FillIn(ccx, plan);
    return status.Ok() ? PlanTransforms(ccx, plan) : status;
  }));
  Work work = ccx.work;
  if (ChoosesGroups(ccx)) {
    GroupBy groupBy;
    RETURN_IF_FAILED(SetupGroupBy(ccx, groupBy));
    RETURN_IF_FAILED(KeepRowsOf(ccx, groupBy, work));
  }
  RETURN_IF_FAILED(FitTransforms(ccx, work, plan));
  const bool binsMissing = question.binMissing != 0;
  if (question.scoreTable) {
    RETURN_IF_FAILED(MakeTransformedTable(ccx, plan, question.carried, binsMissing, answer.kept[0]));
  }
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    answer.tables = TransformTables(ccx, plan, binsMissing);
    if (question.wantScoreCode) {
      answer.tables.push_back(TransformProgram(ccx, plan, binsMissing, question.CodeOptions()));
    }
    return Status();
  });
}

}  // namespace

Status Transform(RequestContext& ccx) {
  Parameters<TransformQuestion> question(ccx);
  TableAnswer answer;
  answer.kept.resize(1);  // clients read a name even if there is no table
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer, AfterFailure::Zero);
}

}  // namespace zolt
