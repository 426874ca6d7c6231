#include "engines/rules/rule_query.h"

#include <limits>
#include <utility>

#include "groups/group_by.h"
#include "runtime/text/strings.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr auto kSum = static_cast<std::int32_t>(Combining::Sum),
               kMean = static_cast<std::int32_t>(Combining::Mean),
               kLeast = static_cast<std::int32_t>(Combining::Least),
               kMost = static_cast<std::int32_t>(Combining::Most);

bool IsNegative(double value) { return IsBelow(value, 0); }

// Swaps two bounds in the wrong order. Equal bounds select exactly this value.
void PutInOrder(double& least, double& below) {
  if (IsMissing(least) || IsMissing(below) || IsBelow(least, below)) return;
  const bool areEqual = !IsBelow(below, least);
  std::swap(least, below);
  if (areEqual) below = JustAbove(below);
}

void PutInOrder(std::int32_t& least, std::int32_t& below) {
  least = std::max(least, 0);
  below = std::max(below, 0);
  if (least == 0 || below == 0 || below > least) return;
  below == least ? void(++below) : std::swap(least, below);
}

// Selects the first of `known` that `code` contains, or the default if `code` is 0.
Status NormalizeAggregate(std::int32_t& code, std::int32_t defaultValue,
                          std::initializer_list<std::int32_t> known) {
  if (code == 0) return code = defaultValue, Status();
  for (const std::int32_t each : known) {
    if (code & each) return code = each, Status();
  }
  code = 0;
  return ZOLT_E_UNKNOWN_STATISTIC;
}

Status FindKey(RequestContext& ccx, const VisibleTable& visible, TextView name, TextView format,
               bool inOwnFormat, bool keepsMissing, KeyedColumn& found) {
  if (name.empty()) return ZOLT_E_NAME_EMPTY;
  RETURN_IF_FAILED(FindColumn(ccx, visible, name, found.column));
  const bool isNumeric = found.column->type == qjVar::kNumeric;
  if (format.empty() && !(isNumeric && inOwnFormat)) {
    const ValueLocation place = PlaceOf(*found.column);
    const auto length = static_cast<std::size_t>(found.column->length);
    found.key = {.place = place, .width = length, .keepsMissing = keepsMissing, .byValue = true};
    return {};
  }
  const FormattedColumn formatted = FormatColumns({found.column}, Text(format) + U'\0', true).front();
  GroupBy groupBy;
  groupBy.options.keepsMissing = keepsMissing;
  RETURN_IF_FAILED(groupBy.AddTexts(ccx, visible, formatted));
  found.key = groupBy.keys.front();
  return {};
}

}  // namespace

void RuleQuery::Describe(ParameterList& list) {
  list.Record<ARMParms>(*this);
  if (clientLevel < 4) itemKeyLen = 0;
  list.Item("itemName=", itemName);
  list.Item("itemFmtName=", itemFmtName);
  list.Item("tranName=", tranName);
  list.Item("tranFmtName=", tranFmtName);
  list.Item("minNumItems=", minNumItems);
  list.Item("maxNumItems=", maxNumItems);
  list.Item("minSupport=", minSupport);
  list.Item("maxSupport=", maxSupport);
  list.Item("nBatchNodes=", nBatchNodes);
  list.Item("freqName=", freqName);
  list.Item("weightName=", weightName);
  list.Item("weightItemAgg=", weightItemAgg);
  list.Item("weightAgg=", weightAgg);
  list.Item("minScore=", minScore);
  list.Item("maxScore=", maxScore);
  list.Item("itemsetTblName=", FieldText(itemsetTblName));
  list.Item("ruleFreqName=", ruleFreqName);
  list.Item("ruleWeightName=", ruleWeightName);
  list.Item("ruleWeightItemAgg=", ruleWeightItemAgg);
  list.Item("ruleWeightAgg=", ruleWeightAgg);
  list.Item("ruleMinScore=", ruleMinScore);
  list.Item("ruleMaxScore=", ruleMaxScore);
  list.Item("ruleMinConf=", ruleMinConf);
  list.Item("ruleMaxConf=", ruleMaxConf);
  list.Item("ruleMinNumLHS=", ruleMinNumLHS);
  list.Item("ruleMaxNumLHS=", ruleMaxNumLHS);
  list.Item("ruleMinNumRHS=", ruleMinNumRHS);
  list.Item("ruleMaxNumRHS=", ruleMaxNumRHS);
  list.Item("sequMinNumItems=", sequMinNumItems);
  list.Item("sequMaxNumItems=", sequMaxNumItems);
  list.Item("sequFreqName=", sequFreqName);
  list.Item("sequWeightName=", sequWeightName);
  list.Item("sequWeightItemAgg=", sequWeightItemAgg);
  list.Item("sequWeightAgg=", sequWeightAgg);
  list.Item("timeName=", timeName);
  list.Item("sequWindowAgg=", sequWindowAgg);
  list.Item("sequMinScore=", sequMinScore);
  list.Item("sequMaxScore=", sequMaxScore);
  list.Item("sequMinDuration=", sequMinDuration);
  list.Item("sequMaxDuration=", sequMaxDuration);
  list.Item("sequMinWindow=", sequMinWindow);
  list.Item("sequMaxWindow=", sequMaxWindow);
  list.Item("sequMinSupport=", sequMinSupport);
  list.Item("sequMaxSupport=", sequMaxSupport);
  list.Item("sequItemsetFilter=", sequItemsetFilter);
  list.Item("flags=", flags);
  if (itemKeyLen > 0) list.Elements("itemKey=", key, itemKeyLen);
  list.Item("sequTimeAgg=", sequTimeAgg);
}

Status RuleQuery::Normalize(RequestContext& ccx, const VisibleTable& visible) {
  key = TrimRight(std::string_view(key).substr(0, key.find('\0')));  // in the same form as the keys of items
  RETURN_IF_FAILED(FindKeys(ccx, visible));
  RETURN_IF_FAILED(FindWeights(ccx, visible, kRuleWeight, FieldText(ruleFreqName), FieldText(ruleWeightName),
                               ruleWeightItemAgg, ruleWeightAgg));
  RETURN_IF_FAILED(FindWeights(ccx, visible, kSequenceWeight, FieldText(sequFreqName),
                               FieldText(sequWeightName), sequWeightItemAgg, sequWeightAgg));
  RETURN_IF_FAILED(FindTime(ccx, visible));
  RETURN_IF_FAILED(FindWeights(ccx, visible, kItemsetWeight, FieldText(freqName), FieldText(weightName),
                               weightItemAgg, weightAgg));
  NormalizeBounds();
  return NormalizeTimes();
}

SequenceRules RuleQuery::RulesOfSequences() const {
  const auto aggregate = [](std::int32_t code) -> std::optional<Combining> {
    if (code & kMost) return Combining::Most;
    if (code & kLeast) return Combining::Least;
    if (code & kMean) return Combining::Mean;
    return {};
  };
  return {.firstTimes = Has(kFirstTimes),
          .withoutGaps = Has(kWithoutGaps),
          .areWhole = Has(kWholeSequences),
          .joinedTimes = aggregate(sequTimeAgg),
          .leastDuration = sequMinDuration,
          .mostDuration = sequMaxDuration,
          .mostGap = sequMaxWindow,
          .mostGapInSet = IsMissing(sequMinWindow) ? 0 : sequMinWindow,
          .setTime = aggregate(sequWindowAgg)};
}

Status RuleQuery::FindKeys(RequestContext& ccx, const VisibleTable& visible) {
  const bool keepsMissing = !Has(kSkipMissing);
  RETURN_IF_FAILED(FindKey(ccx, visible, FieldText(itemName), FieldText(itemFmtName), clientLevel >= 4,
                           keepsMissing, item));
  RETURN_IF_FAILED(
      FindKey(ccx, visible, FieldText(tranName), FieldText(tranFmtName), false, keepsMissing, transaction));
  // Our own client compares items with texts such as '7'.
  item.isTrimmed =
      IsOurClient(ccx) && item.IsFormatted() && item.column->type == qjVar::kNumeric && !item.key.format;
  columns.item = item.key;
  columns.basket = transaction.key;
  return {};
}

Status RuleQuery::FindWeights(RequestContext& ccx, const VisibleTable& visible, WeightSet set,
                              TextView frequency, TextView weight, std::int32_t& ofItems,
                              std::int32_t& ofBaskets) {
  const auto find = [&](TextView name, Status otherwise, std::optional<ValueLocation>& place) -> Status {
    if (name.empty()) return {};
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, visible, name, column));
    if (column->type != qjVar::kNumeric) {
      return ccx.journal->Report(otherwise, {name, TextView(visible.table->wideName)});
    }
    place = PlaceOf(*column);
    return {};
  };
  WeightColumns& its = columns.weights[set];
  RETURN_IF_FAILED(find(frequency, ZOLT_E_SCORE_VAR_NOT_NUMERIC, its.frequency));
  RETURN_IF_FAILED(find(weight, ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, its.value));
  if (its.frequency && !its.value) return ccx.journal->Report(ZOLT_E_ARM_WEIGHT_MISSING, {frequency});
  if (!its.value) return {};
  RETURN_IF_FAILED(NormalizeAggregate(ofItems, kSum, {kSum, kMean, kLeast, kMost}));
  RETURN_IF_FAILED(NormalizeAggregate(ofBaskets, kSum, {kSum, kMean, kLeast, kMost}));
  its.ofItems = static_cast<Combining>(ofItems);
  its.ofBaskets = static_cast<Combining>(ofBaskets);
  return {};
}

Status RuleQuery::FindTime(RequestContext& ccx, const VisibleTable& visible) {
  const TextView name = FieldText(timeName);
  if (name.empty()) return Has(kSequences) ? ccx.journal->Report(ZOLT_E_ARM_TIME_MISSING, {}) : Status();
  const qjVar* column;
  RETURN_IF_FAILED(FindColumn(ccx, visible, name, column));
  if (column->type != qjVar::kNumeric) {
    return ccx.journal->Report(ZOLT_E_ARM_TIME_NOT_NUMERIC, {name, TextView(visible.table->wideName)});
  }
  if (!Has(kSequences)) return {};
  columns.time = PlaceOf(*column);
  columns.skipsMissingTimes = Has(kSkipMissingTimes);
  return {};
}

void RuleQuery::NormalizeBounds() {
  maxNumItems = std::max(maxNumItems, 1);
  minNumItems = std::max(minNumItems, 0);
  if (maxNumItems < minNumItems) std::swap(minNumItems, maxNumItems);

  const double usualSupport = Has(kFractions) ? 0.05 : 1;
  if (IsMissing(minSupport) || IsNegative(minSupport)) minSupport = usualSupport;
  if (IsNegative(maxSupport)) maxSupport = kMissing;
  PutInOrder(minSupport, maxSupport);
  if (Has(kFractions)) {
    if (IsBelow(1, minSupport)) minSupport = usualSupport;
    if (IsBelow(1, maxSupport)) maxSupport = kMissing;
  }
  if (IsNegative(sequMaxSupport)) sequMaxSupport = kMissing;
  PutInOrder(sequMinSupport, sequMaxSupport);
  if (IsMissing(ruleMinConf) || IsNegative(ruleMinConf) || IsBelow(1, ruleMinConf)) ruleMinConf = 0.5;
  if (IsNegative(ruleMaxConf) || IsBelow(1, ruleMaxConf)) ruleMaxConf = kMissing;
  PutInOrder(ruleMinConf, ruleMaxConf);
  PutInOrder(ruleMinNumLHS, ruleMaxNumLHS);
  PutInOrder(ruleMinNumRHS, ruleMaxNumRHS);

  const auto normalizeScores = [&](WeightSet set, double& least, double& below) {
    if (!columns.weights[set].value) least = below = kMissing;
    PutInOrder(least, below);
  };
  normalizeScores(kItemsetWeight, minScore, maxScore);
  normalizeScores(kRuleWeight, ruleMinScore, ruleMaxScore);
  normalizeScores(kSequenceWeight, sequMinScore, sequMaxScore);
  if (nBatchNodes <= 0) nBatchNodes = std::numeric_limits<std::int32_t>::max();
}

Status RuleQuery::NormalizeTimes() {
  if (FieldText(timeName).empty()) {
    sequMinDuration = sequMaxDuration = sequMinWindow = sequMaxWindow = kMissing;
    sequTimeAgg = 0;
  }
  for (double* const bound : {&sequMinDuration, &sequMaxDuration, &sequMinWindow, &sequMaxWindow}) {
    if (IsNegative(*bound)) *bound = kMissing;
  }
  if (IsBelow(sequMaxDuration, sequMinDuration)) std::swap(sequMinDuration, sequMaxDuration);
  if (IsBelow(sequMaxWindow, sequMinWindow)) std::swap(sequMinWindow, sequMaxWindow);
  if (sequTimeAgg != 0 && sequTimeAgg != kMean && sequTimeAgg != kLeast && sequTimeAgg != kMost) {
    sequTimeAgg = 0;
    return ZOLT_E_UNKNOWN_STATISTIC;
  }
  if (!IsMissing(sequMinWindow) || !IsMissing(sequMaxWindow)) {
    RETURN_IF_FAILED(NormalizeAggregate(sequWindowAgg, kMean, {kMean, kLeast, kMost}));
  }
  sequMinNumItems = std::max(sequMinNumItems, 1);
  if (sequMaxNumItems <= 0) sequMaxNumItems = maxNumItems;
  if (sequMaxNumItems < sequMinNumItems) std::swap(sequMinNumItems, sequMaxNumItems);
  if (Has(kWholeSequences)) flags |= kWithoutGaps;
  return {};
}

}  // namespace zolt
