/*
 * Turns a transformation request into a plan for the engine. Describe lists the parts of the
 * request in the order of the wire format, and FillIn then checks them and adds one Transformation
 * per record to the plan. The records give the lengths of texts, and a TextSplitter for each of
 * the pools `texts` and `bytes` cuts the texts themselves off the front. FillIn therefore needs
 * the lists of Describe to be read already.
 */
#include "actions/transform/transform_query.h"

#include <algorithm>
#include <cmath>

#include "groups/selected_group_rows.h"
#include "request/columns.h"
#include "request/flags_of.h"
#include "request/temporary.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostBins = 100'000, kMostSmallBins = 10'000;

// Splits concatenated texts by the lengths in the records.
template <typename Text>
class TextSplitter {
 public:
  // Keeps only a view, as do the chunks it returns, so the text must outlive both and mustn't
  // change.
  explicit TextSplitter(const Text& all) : rest(all) {}

  // Takes a text that is followed by a NUL, which isn't counted. Returns an empty text for length 0.
  Status TakeTerminated(std::int32_t length, std::basic_string_view<typename Text::value_type>& chunk) {
    chunk = {};
    if (length <= 0) return length < 0 ? ZOLT_E_INVALID_OPTION : Status();
    // A length of 5 takes 6 characters and returns 5. The sum is made in 64 bits, because the
    // greatest 32-bit length plus 1 would overflow.
    RETURN_IF_FAILED(Take(std::int64_t{length} + 1, chunk));
    chunk.remove_suffix(1);
    return {};
  }
  Status Take(std::int64_t length, std::basic_string_view<typename Text::value_type>& chunk) {
    if (length < 0 || std::cmp_greater(length, rest.size())) return ZOLT_E_INVALID_OPTION;
    chunk = rest.substr(0, static_cast<std::size_t>(length));
    rest.remove_prefix(chunk.size());
    return {};
  }

 private:
  std::basic_string_view<typename Text::value_type> rest;
};

// Codes from 0 to that of `last` are accepted, and kNoPhase only where a phase may be absent. A
// method added behind the last one stays refused until the callers name it.
template <typename Method>
Status ReadMethod(std::int32_t code, Method last, Method& method, bool hasNone = true) {
  const bool isKnown = code >= 0 && code <= static_cast<std::int32_t>(last);
  if (!isKnown && !(hasNone && code == kNoPhase)) return ZOLT_E_INVALID_OPTION;
  method = static_cast<Method>(code);
  return {};
}

// Phases may be absent, but the treatment, location and scale that belong to them are read with
// `hasNone` false and need a real code even if their phase is off.
Status ReadPhases(const TransSpecRequest& spec, Transformation& t) {
  RETURN_IF_FAILED(ReadMethod(spec.imputeMethod, Imputation::Maximum, t.imputation));
  RETURN_IF_FAILED(ReadMethod(spec.outlierMethod, OutlierBounds::ZScore, t.bounds));
  RETURN_IF_FAILED(ReadMethod(spec.outlierTreat, OutlierTreatment::Winsor, t.treatment, false));
  RETURN_IF_FAILED(ReadMethod(spec.outlierLocType, LocationType::TrimmedMean, t.zScore.location, false));
  RETURN_IF_FAILED(ReadMethod(spec.outlierScaleType, ScaleType::Mad, t.zScore.scale, false));
  RETURN_IF_FAILED(ReadMethod(spec.funcMethod, FunctionType::BoxCox, t.function));
  RETURN_IF_FAILED(
      ReadMethod(spec.funcLocType, LocationType::TrimmedMean, t.functionMeasures.location, false));
  RETURN_IF_FAILED(ReadMethod(spec.funcScaleType, ScaleType::Mad, t.functionMeasures.scale, false));
  RETURN_IF_FAILED(ReadMethod(spec.binningMethod, Binning::MonotoneEvidence, t.binning));
  // Keeps the copy of the arguments below within the 10 elements of the record.
  if (spec.nFuncParms < 0 || spec.nFuncParms > std::ssize(spec.funcParms)) return ZOLT_E_INVALID_OPTION;
  if (spec.nBinsRequested > kMostBins || spec.treeBins > kMostBins) return ZOLT_E_INVALID_OPTION;
  if (spec.treeCriterion < 0 || spec.treeCriterion > 2) return ZOLT_E_INVALID_OPTION;

  t.imputedValue = spec.imputeValue;
  t.iqrFactor = spec.outlierIqrFactor;
  t.lowPercent = t.zScore.lowPercent = spec.outlierLowPerc;
  t.highPercent = t.zScore.highPercent = spec.outlierUppPerc;
  t.zScore.factor = spec.outlierScaleConst;
  t.functionMeasures.lowPercent = spec.funcLocLowPerc;
  t.functionMeasures.highPercent = spec.funcLocUppPerc;
  t.functionMeasures.factor = spec.funcScaleFactor;
  t.arguments.assign(spec.funcParms, spec.funcParms + spec.nFuncParms);
  t.bins = spec.nBinsRequested;
  t.mostBins = spec.maxNBins < 1 ? std::numeric_limits<std::int32_t>::max() : spec.maxNBins;
  // The least number never exceeds the most: a minimum of 8 with a maximum of 5 becomes 5.
  t.leastBins = std::min<std::int64_t>(std::max(spec.minNBins, 1), t.mostBins);
  t.treeBins = spec.treeBins;
  t.treeCriterion = spec.treeCriterion;
  t.significance = spec.sigLevel;
  return {};
}

// Returns whether the percentages are valid for trimmed and winsorized means.
bool HasPercents(const Measures& measures) {
  // Missing percentages count as 5 and 95 in this check only; the measures keep them missing. A
  // missing low one with a high one of 3 is refused, because 5 > 3.
  const double low = IsMissing(measures.lowPercent) ? 5 : measures.lowPercent;
  const double high = IsMissing(measures.highPercent) ? 95 : measures.highPercent;
  return !measures.HasPercents() || (low >= 0 && low <= high && high <= 100);
}

}  // namespace

void TransformQuery::Describe(ParameterList& list) {
  list.Record<TransRequestParms>(*this);
  list.Check(nTrans >= 0 && nVarNames >= 0 && varNamesLength >= 0);
  list.Elements(specs, nTrans);
  std::int32_t hasPools = 0;
  list.Record(hasPools);
  if (hasPools != 0) {
    // Integers and numbers are dropped after reading, but the integers lie before the bytes and
    // have to be read to reach them. Without pools, `texts` and `bytes` stay empty, and FillIn
    // refuses any positive length.
    tParmsBuf pools{};
    std::vector<std::int32_t> integers;
    std::vector<double> numbers;
    list.Record(pools);
    list.Elements(texts, pools.nChars);
    list.Elements(integers, pools.nInts);
    list.Elements(bytes, pools.nBytes);
    list.Elements(numbers, pools.nDoubles);
  }
  list.Item("nTrans=", nTrans);
  list.Item("WeightVarName=", weightName);
  list.Item("scoreTable=", static_cast<std::int32_t>(scoreTable));
  if (wantScoreCode) list.Item(CodeOptions());
}

CodeGenOptions TransformQuery::CodeOptions() const {
  std::int32_t flags = 0;
  // Byte i becomes bit i: the bytes 1, 0, 1 give 5.
  for (int i = 0; i < 3; ++i) flags |= codeFlags[i] ? 1 << i : 0;
  return {flags, lineSize, formatWidth, 0};
}

Status TransformQuery::FillIn(RequestContext& ccx, TransformPlan& plan) {
  const bool asTable = WantsTable(ccx);
  // A single partition is no grouping.
  const bool isByGroup = IsByGroup(ccx) && !(Flags2(ccx) & flag2::partitionKey);
  if (isByGroup && !SelectsGroups(ccx)) {
    ccx.journal->Message(StatusLevel::Error, U"Columns can't be transformed by group.");
    return ZOLT_E_INVALID_OPTION;
  }
  if (scoreTable && !asTable) return ZOLT_E_INVALID_OPTION;
  if (defaultNBins > kMostSmallBins || defaultBinningInit < 0 || defaultBinningInit > 3) {
    return ZOLT_E_INVALID_OPTION;
  }
  TextSplitter<Text> names(texts);
  TextSplitter<std::string> strings(bytes);
  const auto isLevel = [](double level) { return level > 0 && level <= 1; };
  std::uint32_t statisticBits = 0;
  for (int i = 0; hasStatistics && i < 6; ++i) statisticBits |= statistics[i] ? 1U << i : 0;
  for (const TransSpecRequest& spec : specs) {
    Transformation& t = plan.transformations.emplace_back();
    RETURN_IF_FAILED(ReadPhases(spec, t));
    TextView name, targets, inputs;
    std::string_view events;
    // The pool has these three texts for each record in turn, so another order would give later
    // texts to the wrong fields.
    RETURN_IF_FAILED(names.TakeTerminated(spec.nameLength, name));
    RETURN_IF_FAILED(names.TakeTerminated(spec.responseVarNamesLength, targets));
    RETURN_IF_FAILED(names.TakeTerminated(spec.transVarNamesLength, inputs));
    // This length includes the NULs, so nothing is added or removed here.
    RETURN_IF_FAILED(strings.Take(spec.byteStringsLength, events));
    t.givenName = TrimRight(name);
    RETURN_IF_FAILED(AddColumns(ccx, targets, t.targets));
    RETURN_IF_FAILED(AddColumns(ccx, inputs, t.inputs));
    RETURN_IF_FAILED(KeepNamed(t.targets, spec.nResponseVarNames));
    RETURN_IF_FAILED(KeepNamed(t.inputs, spec.nTransVarNames));
    t.events = SplitTexts(events);
    RETURN_IF_FAILED(KeepNamed(t.events, spec.nByteStrings));
    if (!HasPercents(t.zScore) || !HasPercents(t.functionMeasures)) return ZOLT_E_INVALID_OPTION;
    t.firstBins = defaultBinningInit == 0 ? FirstBins::Bucket : static_cast<FirstBins>(defaultBinningInit);
    t.firstBinCount = defaultNBins < 2 ? 100 : defaultNBins;
    t.keepsEmptyBins = keepEmptyBins != 0;
    // An invalid level falls back to that of the request, and then to 0.05: 0 with a default of
    // 0.01 gives 0.01. NaN is invalid too, since both comparisons are false.
    if (!isLevel(t.significance)) t.significance = isLevel(defaultSigLevel) ? defaultSigLevel : 0.05;
    t.statistics = statisticBits;
    if (woeAdjust >= 0 && woeAdjust <= 1) t.adjustment = woeAdjust;
  }
  TextView all;
  // These names lie behind those of all records, so they can be taken only after the loop. Their
  // length is checked even if all columns are carried.
  RETURN_IF_FAILED(names.TakeTerminated(varNamesLength, all));
  if (allVars) {
    carried = AllColumns(ccx);
  } else {
    RETURN_IF_FAILED(AddColumns(ccx, all, carried));
    RETURN_IF_FAILED(KeepNamed(carried, nVarNames));
  }
  const TextView weight = FieldText(weightName);
  if (!weight.empty()) {
    RETURN_IF_FAILED(FindColumn(ccx, weight, plan.weight));
    if (plan.weight->type != qjVar::kNumeric) {
      return ccx.journal->Report(ZOLT_E_SCORE_VAR_NOT_NUMERIC,
                                 {weight, TextView(ccx.visible.table->wideName)});
    }
  }
  plan.needsNames = scoreTable || wantScoreCode;
  plan.needsTotals = wantBinDetails;
  return {};
}

}  // namespace zolt
