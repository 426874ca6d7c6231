#include "actions/networks/network_query.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "groups/decimals.h"
#include "runtime/text/strings.h"
#include "tables/table.h"

namespace zolt {

void NetworkQuery::Describe(ParameterList& list) {
  list.Record<ANNParms>(*this);
  const std::int32_t counts[] = {inputVarCount,     formatNamesLength, nominalVarNamesLength,
                                 tempTableVarCount, hiddenLayerCount,  customNodeCount,
                                 connFromCount,     connToCount};
  list.Check(*std::ranges::min_element(counts) >= 0);
  list.Names("inputVarNames=", names, inputVarNamesLength);
  list.Item("TargetVarName=", targetVarName);
  list.Item("weightVarName=", weightVarName);
  if (inputVarNamesLength > 0) list.Elements("Formatnames=", formats, formatNamesLength);
  list.Names("nominalVarNames=", nominalNames, nominalVarNamesLength);
  list.Names("tempTableVarNames=", carriedNames, tempTableVarNamesLength, tempTableVarCount);
  list.Item("missing=", missing);
  list.Item("neuralFlags=", neuralFlags);
  list.Item("architecture=", architecture);
  list.Elements("hiddenUnits=", units, hiddenLayerCount);
  list.Elements("hiddenActivationFunctions=", activations, hiddenLayerCount);
  list.Elements("hiddenCombineFunctions=", combinations, hiddenLayerCount);
  list.Item("targetActivationFunction=", targetActivationFunction);
  list.Item("targetCombineFunction=", targetCombineFunction);
  list.Item("errorFunction=", errorFunction);
  list.Item("retryCount=", retryCount);
  list.Item("ANNCount=", ANNCount);
  list.Item("lowerBound=", lowerBound);
  list.Item("upperBound=", upperBound);
  list.Item("step=", step);
  list.Item("t=", t);
  list.Item("delta=", delta);
  list.Item("randomDistType=", randomDistType);
  list.Item("std=", std);
  list.Item("listNode=", listNode);
  list.Item("optFlags=", optFlags);
  list.Item("tech=", tech);
  list.Item("tlin=", tlin);
  list.Item("maxIter=", maxIter);
  list.Item("maxFuncEval=", maxFuncEval);
  list.Item("seed=", seed);
  list.Item("fConv=", fConv);
  list.Item("gConv=", gConv);
  list.Item("time=", time);
  list.Elements("activationCustomUnits=", ownActivations, customNodeCount);
  list.Elements("combineCustomUnits=", ownCombinations, customNodeCount);
  if (customNodeCount > 0) {
    list.Elements("connFrom=", from, connFromCount);
    list.Elements("connTo=", to, connToCount);
  }
  if (Has(kScoreCode)) {
    list.Record(scoreCode);
    list.Item(LogOptions(scoreCode));
  }
}

Status NetworkQuery::Complete(NetworkTarget kind) {
  const auto choose = [](std::int32_t& value, auto defaultValue) {
    if (value < 1) value = static_cast<std::int32_t>(defaultValue);
  };
  const auto bound = [](double& value, double defaultValue) {
    if (IsMissing(value) || std::abs(value) < 1) value = defaultValue;
  };
  choose(randomDistType, Draw::Normal);
  choose(maxIter, 10);
  choose(ANNCount, 1);
  choose(tech, NetworkRules::kLimitedMemory);
  choose(time, 10);
  const double requested[] = {lowerBound, upperBound};
  bound(lowerBound, -10);
  bound(upperBound, 10);
  if (!(lowerBound < upperBound)) lowerBound = -10, upperBound = 10;
  hasOwnBounds = lowerBound == requested[0] || upperBound == requested[1];

  // Empty layers are removed, because they would disconnect the network.
  if (std::ranges::any_of(units, [](std::int32_t count) { return count < 0; })) return ZOLT_E_INVALID_OPTION;
  for (std::size_t i = units.size(); i-- > 0;) {
    if (units[i] > 0) continue;
    for (auto* const list : {&units, &activations, &combinations}) {
      list->erase(list->begin() + static_cast<std::ptrdiff_t>(i));
    }
  }
  if (units.empty()) architecture = static_cast<std::int32_t>(Architecture::Glim);
  choose(architecture, Architecture::Mlp);
  if (architecture == static_cast<std::int32_t>(Architecture::Glim)) {
    for (auto* const list : {&units, &activations, &combinations}) list->clear();
  }
  hiddenLayerCount = static_cast<std::int32_t>(units.size());
  if (customNodeCount > 0) {
    tech = NetworkRules::kSimplex;
    if (units.empty()) architecture = static_cast<std::int32_t>(Architecture::Custom);
  }
  if (!units.empty() && HasOwnConnections()) return ZOLT_E_INVALID_OPTION;

  choose(std, Scaling::ToDeviations);
  choose(targetActivationFunction,
         kind == NetworkTarget::Number ? Activation::Identity : Activation::Softmax);
  choose(targetCombineFunction, Combination::Linear);
  choose(errorFunction, ErrorFunction::SameDeviance);
  if (kind != NetworkTarget::Class) errorFunction = static_cast<std::int32_t>(ErrorFunction::Normal);
  if (kind == NetworkTarget::Inputs && Has(kTrain)) choose(listNode, 4);
  if (ANNCount > 1) listNode = 0;
  for (auto* const list : {&activations, &ownActivations}) {
    for (std::int32_t& code : *list) choose(code, Activation::Tangent);
  }
  for (auto* const list : {&combinations, &ownCombinations}) {
    for (std::int32_t& code : *list) choose(code, Combination::Linear);
  }
  // For recurrent networks, the first one is also the tolerance of their iterations.
  if (tech != NetworkRules::kSimplex && IsMissing(fConv)) fConv = 1e-5;
  if (IsMissing(gConv)) gConv = 1e-5;
  if (maxFuncEval < 1) {
    maxFuncEval =
        static_cast<std::int32_t>(std::min<std::int64_t>(10 * std::int64_t{maxIter}, 1'000'000'000));
  }
  return {};
}

Status NetworkQuery::Plan(NetworkPlan& plan) const {
  const auto knows = [](std::int32_t most) {
    return [most](std::int32_t code) { return code >= 1 && code <= most; };
  };
  constexpr auto kActivations = static_cast<std::int32_t>(Activation::Softmax);
  constexpr auto kCombinations = static_cast<std::int32_t>(Combination::Radial);
  constexpr std::int32_t kTechniques[] = {1, 2, 3, 4, 9, 10, 11, 13, 14};
  const bool areKnown = std::ranges::all_of(activations, knows(kActivations)) &&
                        std::ranges::all_of(ownActivations, knows(kActivations)) &&
                        std::ranges::all_of(combinations, knows(kCombinations)) &&
                        std::ranges::all_of(ownCombinations, knows(kCombinations)) &&
                        knows(kActivations)(targetActivationFunction) &&
                        knows(kCombinations)(targetCombineFunction) && knows(5)(errorFunction) &&
                        knows(3)(randomDistType) && knows(4)(architecture) && knows(3)(std) &&
                        std::ranges::find(kTechniques, tech) != std::end(kTechniques);
  if (!areKnown) return ZOLT_E_INVALID_OPTION;
  plan.architecture = Architecture(architecture);
  plan.output = {1, Activation(targetActivationFunction), Combination(targetCombineFunction)};
  for (std::size_t i = 0; i < units.size(); ++i) {
    plan.hidden.push_back({units[i], Activation(activations[i]), Combination(combinations[i])});
  }
  if (!HasOwnConnections()) return {};
  for (std::size_t i = 0; i < ownActivations.size(); ++i) {
    plan.hidden.push_back({1, Activation(ownActivations[i]), Combination(ownCombinations[i])});
  }
  for (std::size_t i = 0; i < std::min(from.size(), to.size()); ++i)
    plan.customConnections.push_back({from[i], to[i]});
  return {};
}

NetworkRules NetworkQuery::Rules() const {
  NetworkRules rules;
  rules.error = ErrorFunction(errorFunction);
  // Networks have too many weights for second derivatives: L-BFGS replaces all gradient-based techniques.
  rules.technique = tech == NetworkRules::kSimplex ? tech : NetworkRules::kLimitedMemory;
  rules.isRequested = rules.technique == tech;
  rules.scalesTarget = !hasOwnBounds;
  rules.lower = lowerBound;
  rules.upper = upperBound;
  if (weightDecay > 0) rules.decay = weightDecay;
  rules.searchesBiases = !Has(kNoBiases) && IsMissing(biasValue);
  if (!Has(kNoBiases) && !IsMissing(biasValue)) rules.bias = biasValue;
  rules.limits.gradient = gConv;
  rules.limits.value = IsMissing(fConv) ? 1e-8 : fConv;
  rules.limits.mostSteps = maxIter;
  rules.limits.mostEvaluations = maxFuncEval;
  rules.draw = Draw(randomDistType);
  if (seed > 0) rules.seed = seed;
  rules.restarts = std::max(retryCount, 1);
  rules.kept = std::min(rules.restarts, ANNCount);
  rules.usesAnnealing = rules.restarts > 1 && (!IsMissing(step) || !IsMissing(t) || !IsMissing(delta));
  if (!IsMissing(step)) rules.step = step;
  if (!IsMissing(t)) rules.temperature = t;
  if (!IsMissing(delta)) rules.cooling = delta;
  return rules;
}

Status ChooseColumns(RequestContext& ccx, const NetworkQuery& query, NetworkDesign& design) {
  const TextView targetName = FieldText(query.targetVarName), weightName = FieldText(query.weightVarName);
  if (!targetName.empty()) RETURN_IF_FAILED(FindColumn(ccx, targetName, design.target));
  if (!weightName.empty()) {
    RETURN_IF_FAILED(FindColumn(ccx, weightName, design.weight));
    if (design.weight->type != qjVar::kNumeric) {
      return ccx.journal->Report(ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC,
                                 {weightName, TextView(ccx.visible.table->wideName)});
    }
  }
  for (const Text& name : query.carriedNames) {
    RETURN_IF_FAILED(FindColumn(ccx, name, design.carried.emplace_back()));
  }
  std::vector<const qjVar*> columns;
  for (const Text& name : query.names) RETURN_IF_FAILED(FindColumn(ccx, name, columns.emplace_back()));
  const bool isTargetNamed = !design.target || std::ranges::find(columns, design.target) != columns.end();
  const bool namesInputs = query.inputVarCount > 1 || (query.inputVarCount == 1 && !isTargetNamed);
  if (!namesInputs || columns.empty()) {
    columns = UseAllColumns(ccx);
  } else if (!isTargetNamed) {
    columns.push_back(design.target);
  }
  for (FormattedColumn& column : FormatColumns(columns, query.formats, true)) {
    const auto isIt = [&](const NetworkSource& source) { return source.column.column == column.column; };
    if (std::ranges::any_of(design.sources, isIt)) continue;  // named twice
    const auto isSame = [&](const Text& name) { return IsSameName(name, column.column->name); };
    const bool isClass =
        column.column->type != qjVar::kNumeric || std::ranges::any_of(query.nominalNames, isSame);
    if (isClass && IsOurClient(ccx)) ShowDecimals(ccx.visible, column);
    design.sources.push_back({std::move(column), isClass});
  }
  return {};
}

}  // namespace zolt
