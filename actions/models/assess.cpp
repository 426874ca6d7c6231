// Assesses predictions: lift, ROC and regression errors.
#include <cmath>

#include "actions/models/assess_tables.h"
#include "actions/models/wire.h"
#include "groups/group_selection.h"
#include "request/parameters.h"
#include "runtime/text/strings.h"
#include "scan/missing_value_filter.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostBins = 100'000;

struct AssessmentQuery : QJPLIM_ASSESS_PARMS {
  std::vector<const qjVar*> predictions;
  std::vector<std::string> events;
  std::string eventText;  // the events as sent by the client

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_ASSESS_PARMS>(*this);
    list.Check(eventCount >= 0 && binCount <= kMostBins);
    list.NumericColumns(predictions, varNameChars, varNameCount);
    list.Item("assessFlags=", assessFlags);
    list.Item("Tolerance=", tolerance);
    list.Item("CutStep=", cutStep);
    list.Item("MaxIterations=", maxIterations);
    list.Item("NumBins=", binCount);
    list.Item("yVarName=", yVarName);
    list.Item("yFormat=", yFormat);
    if (eventCount > 0) list.Elements("event=", eventText, eventBytes);
  }
};

Status SetDefaults(AssessmentQuery& query) {
  constexpr std::int32_t kUsualBins = 20;
  constexpr double kUsualStep = 0.01, kLeastStep = 1e-6;
  if (query.binCount < 2) query.binCount = kUsualBins;
  if (query.maxIterations < 1) query.maxIterations = 5 * query.binCount;
  if (!(query.cutStep > 0 && query.cutStep < 1)) query.cutStep = kUsualStep;
  if (query.cutStep < kLeastStep) return ZOLT_E_NO_MEMORY;
  query.events = SplitTexts(query.eventText);
  return KeepNamed(query.events, query.eventCount);
}

// Sums such as 0.1 + 0.1 + 0.1 are slightly above the decimal number, so that a prediction of 0.3 is below.
// Others, such as 2 / 3, aren't rounded up for the same reason.
void RoundDown(std::vector<double>& cutOffs) {
  constexpr double kPerUnit = 1e10, kErrorOfSum = 1e-3;
  for (double& cutOff : cutOffs) cutOff = std::floor(cutOff * kPerUnit + kErrorOfSum) / kPerUnit;
}

Status Prepare(RequestContext& ccx, AssessmentQuery& query, Assessment& assessment) {
  RETURN_IF_FAILED(SetDefaults(query));
  const TextView name = FieldText(query.yVarName);
  if (name.empty()) return ccx.journal->Report(ZOLT_E_RESPONSE_MISSING);
  assessment.bins = query.binCount;
  assessment.predictions = query.predictions;
  assessment.events = query.events;
  std::vector<const qjVar*> complete = query.predictions;
  if (query.events.empty()) {
    RETURN_IF_FAILED(FindNumericColumn(ccx, name, assessment.y));
    complete.push_back(assessment.y);
  } else {
    RETURN_IF_FAILED(FindColumn(ccx, name, assessment.y));
    const Text format(FieldText(query.yFormat));
    assessment.target.options.showsDecimals = IsOurClient(ccx);
    RETURN_IF_FAILED(assessment.target.AddTexts(ccx, ccx.visible,
                                                FormatColumns({assessment.y}, format + U'\0', true).front()));
    assessment.target.keys.front().keepsMissing = true;
    assessment.cutOffs = CutOffs(query.cutStep);
    if (IsOurClient(ccx)) RoundDown(assessment.cutOffs);
    assessment.comparesRows = IsOurClient(ccx);
  }
  // Restricts the rows to those with a target and all predictions, so that bin boundaries and counts are
  // based on the same rows.
  assessment.visible = ccx.visible;
  assessment.visible.clause = WithoutMissing(ccx.visible.clause, PlacesOf(complete), ValuesIn::AllColumns);
  return {};
}

Status Compute(RequestContext& ccx, Parameters<AssessmentQuery>& query, TableReply& result) {
  RETURN_IF_FAILED(query.Read());
  GroupBy groupBy, target;
  Assessment assessment{.groupBy = groupBy, .target = target};
  RETURN_IF_FAILED(SetupGroupBy(ccx, groupBy));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Prepare(ccx, query, assessment); }));
  RETURN_IF_FAILED(CountAssessedRows(ccx, assessment));
  return MakeAssessTables(ccx, assessment, result);
}

}  // namespace

Status Assess(RequestContext& ccx) {
  Parameters<AssessmentQuery> query(ccx);
  TableReply result;
  const Status status = Compute(ccx, query, result);
  return SendTableReply(ccx, status, result, AfterFailure::Zero);
}

}  // namespace zolt
