#include "actions/trees/tree_query.h"

#include <algorithm>
#include <cmath>

#include "engines/trees/scoring_forest.h"
#include "groups/decimals.h"
#include "runtime/text/strings.h"
#include "scan/missing_value_filter.h"

namespace zolt {

void TreeQuery::Describe(ParameterList& list) {
  list.Record<QJPLIM_DTREE_PARMS>(*this);
  list.Check(nVarNames >= 0 && nTempTableVarNames >= 0 && treeTableNameLength >= 0 && bins <= 10'000 &&
             targetVarBins <= 10'000);
  list.Names("VarNames=", names, varNamesLength, nVarNames);
  list.Item("TargetVarName=", targetVarName);
  if (varNamesLength > 0) list.Elements("Formatnames=", formats, formatNamesLength);
  list.Item("Bins=", bins);
  list.Item("maxLevel=", maxLevel);
  list.Item("maxBranches=", maxBranches);
  list.Item("leafSize=", leafSize);
  list.ItemOrZero("multiVar=", multiVar);
  list.ItemOrZero("pruneTree=", pruneTree);
  list.ItemOrZero("treeFlag=", static_cast<std::int32_t>(treeFlag));
  list.Names("nominalVarNames=", nominalNames, nominalVarNamesLength);
  list.Names("tempTableVarNames=", carriedNames, tempTableVarNamesLength, nTempTableVarNames);
  list.Item("targetVarBins=", targetVarBins);
  if (treeTableNameLength > 0) list.Item("treeTableName=", FieldText(treeTableName));
  if (isForest) {
    list.Record(forest);
    if (forest.flags & forest.kScoreCode) list.Record(scoreCode);
    if (forest.nEvents != 0) {
      list.Elements(events, forest.eventLength);
      list.Elements(eventWeights, forest.nEvents);
    }
    LogFields parts;
    parts.Add("flags=", forest.flags);
    parts.Add("nTree=", forest.nTree);
    parts.Add("m=", forest.m);
    parts.Add("bootstrap=", forest.bootstrap);
    parts.Add("seed=", forest.seed);
    parts.Add("event=", std::string_view(events));
    list.Item("RandomForestOptions=", parts);
  }
  if (Has(kScoreCode) && !HasTreeFromClient()) list.Record(scoreCode);
  if (Has(kScoreCode) || Has(RandomForestOptions::kScoreCode)) list.Item(LogOptions(scoreCode));
}

Status TreeQuery::Complete(std::size_t columns) {
  if (bins < 1) bins = 2;
  if (targetVarBins == 1) targetVarBins = 2;
  if (maxLevel < 1) maxLevel = 6;
  if (leafSize < 1) leafSize = 1;
  if (maxBranches < 2) maxBranches = 2;
  if (Has(kRegression)) targetVarBins = 1;
  if (!(confidence >= 0 && confidence <= 1)) confidence = 0.25;
  if (!isForest) {
    if (multiVar != 1) maxLevel = std::min(maxLevel, static_cast<std::int32_t>(columns));
    maxLevel = std::max(maxLevel, 2);
    return {};
  }
  if (columns < 2) return ZOLT_E_INVALID_ARGUMENT;
  constexpr std::int32_t kMostTrees = 100'000;
  constexpr double kUsualFraction = 0.6321205588285577;
  const auto inputs = static_cast<std::int32_t>(columns) - 1;
  multiVar = 1;
  perNodeBins = 0;
  maxLevel = std::max(maxLevel, 2);
  if (forest.nTree < 1) forest.nTree = 50;
  if (forest.nTree > kMostTrees) return ZOLT_E_INVALID_OPTION;
  if (forest.m < 1) forest.m = static_cast<std::int32_t>(std::ceil(std::sqrt(inputs)));
  forest.m = std::min(forest.m, inputs);
  if (!(forest.bootstrap > 0 && forest.bootstrap <= 1)) forest.bootstrap = kUsualFraction;
  for (double& weight : eventWeights) weight = weight >= 1 ? std::trunc(std::min(weight, 1e9)) : 1;
  return {};
}

TreeOptions TreeQuery::Rules(const RequestContext& ccx) const {
  TreeOptions rules;
  rules.split.leastRows = leafSize;
  rules.split.mostBranches = static_cast<std::size_t>(maxBranches);
  rules.split.isStrict = Has(kTryAll) || Has(kKeepSmall);
  rules.split.byGainAlone = Has(kByGain);
  rules.split.triesAll = Has(kTryAll);
  rules.split.smoothsTexts = IsOurClient(ccx) && maxBranches == 2;
  rules.mostLevels = maxLevel;
  rules.reusesColumns = multiVar == 1;
  const Pruning after = IsOurClient(ccx) && pruneTree == 3 ? Pruning::ByGain : Pruning::After;
  rules.pruning = pruneTree == 0 ? Pruning::None : pruneTree == 2 ? Pruning::WhileGrowing : after;
  rules.confidence = confidence;
  rules.pruneThreshold = pruneThreshold;
  rules.keepsSmallBranches = Has(kKeepSmall);
  rules.keepsStatistics = rules.keepsLastGains = !isForest;
  return rules;
}

ForestOptions TreeQuery::RulesOfForest(RequestContext& ccx, const TreeDesign& design) const {
  ForestOptions rules{.trees = forest.nTree, .columnsPerNode = forest.m};
  if (!Has(RandomForestOptions::kAllRows) && forest.bootstrap < 1) rules.fraction = forest.bootstrap;
  // Without a seed from the client, all processes use the same random one. It isn't 0, because streams with
  // this seed start randomly.
  rules.seed = NewKey(ccx.instance.host);
  ccx.Grid().Broadcast(rules.seed, ccx.Grid().Size() - 1);
  if (forest.seed >= 1 && forest.seed < 0x1p53) {
    rules.seed = static_cast<std::uint64_t>(forest.seed);
    // The trees use successive seeds. For our client, forests with other seeds have none of them in common.
    constexpr std::uint64_t kMostTrees = 10'000;  // its limit
    if (IsOurClient(ccx)) rules.seed += (rules.seed - 1) * kMostTrees;
  }
  if (eventWeights.empty() || !design.Target().isNominal) return rules;
  LevelMap places;
  std::string_view rest = events;
  for (std::size_t i = 0; i < eventWeights.size(); ++i) {
    places.Add(TakeText(rest), static_cast<std::int32_t>(i));
  }
  for (const std::string& text : design.Target().texts) {
    const std::int32_t place = places.Find(text, {}, -1);
    rules.weights.push_back(place < 0 ? 1 : eventWeights[static_cast<std::size_t>(place)]);
  }
  return rules;
}

Status FindColumns(RequestContext& ccx, const std::vector<Text>& names, std::vector<const qjVar*>& columns) {
  for (const Text& name : names) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, name, column));
    if (std::ranges::find(columns, column) == columns.end()) columns.push_back(column);
  }
  return {};
}

namespace {

// Restricts the rows to those that count, which also determine bins and levels.
void ChooseRows(RequestContext& ccx, const TreeQuery& query, TreeDesign& design) {
  design.rows = ccx.visible;
  if (!query.Has(query.kSkipMissing)) return;
  std::vector<ValueLocation> places;
  for (const TreeColumn& column : design.columns) places.push_back(column.key.place);
  design.rows.clause = WithoutMissing(ccx.visible.clause, std::move(places), ValuesIn::AllColumns);
}

// Without names, uses all columns of the table.
Status ChooseColumns(RequestContext& ccx, const TreeQuery& query, TreeDesign& design) {
  const TextView targetName = FieldText(query.targetVarName);
  if (targetName.empty()) return ZOLT_E_INVALID_ARGUMENT;
  // Rows to score may have no target column.
  const qjVar* target = nullptr;
  const bool lacksTargetColumn = query.IsScoring() && !ColumnsOf(ccx.visible).FindName(targetName);
  if (!lacksTargetColumn) RETURN_IF_FAILED(FindColumn(ccx, targetName, target));
  std::vector<const qjVar*> columns;
  RETURN_IF_FAILED(FindColumns(ccx, query.names, columns));
  const bool isNamed = std::ranges::any_of(columns, [&](const qjVar* column) { return column != target; });
  if (query.nVarNames == 0 || !isNamed) columns = UseAllColumns(ccx);
  if (target && std::ranges::find(columns, target) == columns.end()) columns.push_back(target);
  design.target = static_cast<std::size_t>(std::ranges::find(columns, target) - columns.begin());
  for (FormattedColumn& column : FormatColumns(columns, query.formats, true)) {
    const auto isSame = [&](const Text& name) { return IsSameName(name, column.column->name); };
    const bool isTarget = column.column == target;
    const bool isNominal = column.column->type != qjVar::kNumeric ||
                           std::ranges::any_of(query.nominalNames, isSame) ||
                           (isTarget && query.targetVarBins < 1 && !query.Has(query.kRegression));
    const bool showsDecimals = isNominal && !query.IsScoring() && IsOurClient(ccx);
    if (showsDecimals) ShowDecimals(ccx.visible, column);
    design.columns.push_back({.source = std::move(column), .isNominal = isNominal});
    design.columns.back().key.place = PlaceOf(*design.columns.back().source.column);
  }
  return {};
}

// Formats numeric levels with decimals where the known trees did, so that their texts match.
void ShowDecimalsLikeTrees(const FlatForest& known, const VisibleTable& visible, TreeDesign& design) {
  const bool lacksTarget = design.target == design.columns.size();
  for (const FlatForest::Column& column : known.columns) {
    if (!column.hasDecimals || (!column.isSplit && lacksTarget)) continue;
    ShowDecimals(visible, design.columns[column.place].source);
  }
}

}  // namespace

Status DesignTrees(RequestContext& ccx, TreeQuery& query, FlatForest& known, TreeDesign& design) {
  return Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(ChooseColumns(ccx, query, design));
    const bool lacksTarget = design.target == design.columns.size();
    RETURN_IF_FAILED(query.Complete(design.columns.size() + lacksTarget));
    ChooseRows(ccx, query, design);
    design.isRegression = query.Has(query.kRegression);
    design.targetBins = query.targetVarBins;
    design.inputBins = query.bins;
    design.hasNodeBins = query.perNodeBins != 0;
    design.hasFrequencyBins = !design.hasNodeBins && IsOurClient(ccx);
    design.separatesMissing = query.Has(query.kSeparateMissing);
    if (!query.IsScoring()) return {};
    RETURN_IF_FAILED(CheckScoringTable(ccx, design, known));
    ShowDecimalsLikeTrees(known, ccx.visible, design);
    return {};
  });
}

}  // namespace zolt
