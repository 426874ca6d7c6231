// Assesses predictions: lift, ROC and regression errors.
#include "actions/models/assess_tables.h"
#include "actions/models/wire.h"
#include "groups/wanted_groups.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "runtime/text/strings.h"
#include "scan/present_rows.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostBins = 100'000;

struct AssessQuestion : QJPLIM_ASSESS_PARMS {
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

Status SetDefaults(AssessQuestion& question) {
  constexpr std::int32_t kUsualBins = 20;
  constexpr double kUsualStep = 0.01, kLeastStep = 1e-6;
  if (question.binCount < 2) question.binCount = kUsualBins;
  if (question.maxIterations < 1) question.maxIterations = 5 * question.binCount;
  if (!(question.cutStep > 0 && question.cutStep < 1)) question.cutStep = kUsualStep;
  if (question.cutStep < kLeastStep) return ZOLT_E_NO_MEMORY;
  question.events = SplitTexts(question.eventText);
  return KeepNamed(question.events, question.eventCount);
}

Status Prepare(RequestContext& ccx, AssessQuestion& question, Assessment& assessment) {
  RETURN_IF_FAILED(SetDefaults(question));
  const TextView name = FieldText(question.yVarName);
  if (name.empty()) return ccx.journal->Report(ZOLT_E_RESPONSE_MISSING);
  assessment.bins = question.binCount;
  assessment.predictions = question.predictions;
  assessment.events = question.events;
  std::vector<const qjVar*> complete = question.predictions;
  if (question.events.empty()) {
    RETURN_IF_FAILED(FindNumericColumn(ccx, name, assessment.y));
    complete.push_back(assessment.y);
  } else {
    RETURN_IF_FAILED(FindColumn(ccx, name, assessment.y));
    const Text format(FieldText(question.yFormat));
    assessment.target.options.showsDecimals = (Flags2(ccx) & flag2::zoltClient) != 0;
    RETURN_IF_FAILED(assessment.target.AddTexts(ccx, ccx.work,
                                                FormatColumns({assessment.y}, format + U'\0', true).front()));
    assessment.target.keys.front().keepsMissing = true;
    assessment.cutOffs = CutOffs(question.cutStep);
  }
  // Restricts the rows to those with a target and all predictions, so that bin boundaries and counts are
  // based on the same rows.
  assessment.work = ccx.work;
  assessment.work.clause = WithValues(ccx.work.clause, PlacesOf(complete), ValuesIn::AllColumns);
  return {};
}

Status Compute(RequestContext& ccx, Parameters<AssessQuestion>& question, TableAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  GroupBy groupBy, target;
  Assessment assessment{.groupBy = groupBy, .target = target};
  RETURN_IF_FAILED(SetupGroupBy(ccx, groupBy));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Prepare(ccx, question, assessment); }));
  RETURN_IF_FAILED(CountAssessedRows(ccx, assessment));
  return MakeAssessTables(ccx, assessment, answer);
}

}  // namespace

Status Assess(RequestContext& ccx) {
  Parameters<AssessQuestion> question(ccx);
  TableAnswer answer;
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer, AfterFailure::Zero);
}

}  // namespace zolt
