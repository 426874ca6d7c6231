#include "actions/models/fit_query.h"

#include <cmath>

#include "actions/models/optimization_query.h"
#include "host/api/missing.h"
#include "numeric/likelihood/family.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostEffects = 100'000;
constexpr double kLargestSeed = 0x1p53;

}  // namespace

void FitQuery::Describe(ParameterList& list) {
  list.Record<QJPLIM_FITMODEL_PARMS>(*this);
  (void)list.Check(modelNameLength >= 0 && modelNameLength <= std::ssize(modelName));
  list.Item("modelName=", FieldText(modelName));
  list.Item("distribution=", distribution);
  list.Item("linkFuntion=", linkFunction);  // programs that read the log expect this spelling
  list.Item("fitModelFlags=", fitModelFlags);
  list.Item("additionalTables=", testColumnLimit);
  list.Item("selectTables=", selectTables);
  list.Item("excludeTables=", excludeTables);
  list.Item("scoreVarFlags=", scoreVarFlags);
  list.Item("classLevelTableLevels=", classLevelTableLevels);
  list.Item("responseVar=", responseVar);
  list.Item("weightVar=", weightVar);
  list.Item("freqVar=", freqVar);
  list.Item("trialVar=", trialVar);
  list.Item("offsetVar=", offsetVar);
  list.Item("alpha=", alpha);
  list.Names("classVars=", classVariables, classVarsLength, classVarCount);
  list.Names("classVarFormatNames=", classFormats, classVarFormatNamesLength);
  list.Names("idVarNames=", idVariables, idVarNamesLength, idVarCount);
  DescribeEffects(list);
  DescribeOptimization(list);
  if (Has(kRole)) list.Name("roleVar=", roleVariable);
  if (linkFunction == Link::kPower) list.Record(linkPower);
  if (distribution == Family::kT) list.Record(tDegreesOfFreedom);
  if (Has(kScoreCode)) {
    list.Record(scoreCode);
    list.Item(LogOptions(scoreCode));
  }
  if (clientLevel >= kLevelWithParameterLimit) list.Record(parameterLimit);
}

void FitQuery::DescribeEffects(ParameterList& list) {
  if (!list.Check(effectCount >= 0 && effectCount <= kMostEffects)) effectCount = 0;
  effectList.resize(static_cast<std::size_t>(effectCount));
  for (std::size_t i = 0; i < effectList.size(); ++i) {
    EffectQuery& effect = effectList[i];
    list.Record<QJPLIM_EFFECT_PARMS>(effect);
    const std::int32_t length = effect.effectNameLength;
    if (!list.Check(length >= 0 && length <= std::ssize(effect.effectName))) effect.effectNameLength = 0;
    list.Elements(effect.variables, effect.varCount);
    LogFields parts;
    parts.Add("effectName=", effect.Name());
    parts.Add("varIDs=", effect.variables);
    parts.Add("crossedNum=", effect.crossedNum);
    list.Item("effect-" + std::to_string(i) + "=", parts);
  }
}

void FitQuery::DescribeOptimization(ParameterList& list) {
  if (Has(kOptimization)) {
    list.Record(optimization);
  } else {
    optimization = {};
    optimization.technique = 4;
    optimization.minimumIterations = -1;
    optimization.maximumIterations = optimization.maximumFunctionCalls = kMissing;
    optimization.maximumCPUTime = std::numeric_limits<double>::max();
    optimization.functionTolerance = optimization.gradientTolerance = kMissing;
    optimization.singular = 1.110223024625157e-12;
  }
  LogFields parts;
  ShowOptions(optimization, [&](std::string_view key, const auto& value) { parts.Add(key, value); });
  list.Item("Optimization=", parts);
}

Status FitQuery::Complete(RequestContext& ccx) {
  if (IsMissing(linkPower) || linkFunction != Link::kPower) {
    linkPower = distribution == Family::kInverseGaussian ? -2 : 1;
  }
  if (!(tDegreesOfFreedom >= 3)) tDegreesOfFreedom = 3;
  if (parameterLimit < 1) parameterLimit = std::numeric_limits<std::int32_t>::max();
  if (testColumnLimit <= 0) testColumnLimit = 300;
  if (!(stayLevel > 0 && stayLevel < 1)) stayLevel = 0.1;
  if (!(alpha > 0 && alpha < 1)) alpha = 0.05;
  if (classLevelTableLevels < 0) classLevelTableLevels = std::numeric_limits<std::int32_t>::max();

  if (validationFraction == 0) validationSeed = 0;  // ignore an unused seed
  if (validationSeed > kLargestSeed) {
    return ccx.journal->Report(ZOLT_E_SEED_TOO_LARGE, {kLargestSeed, validationSeed});
  }
  if (!(validationSeed > 0)) validationSeed = 0;
  if (IsMissing(validationFraction) || validationFraction < 0 || Has(kRole)) validationFraction = 0;
  if (validationFraction > 1) validationFraction /= 100;
  return {};
}

NewtonSearch::Limits LimitsOf(const QJPLIM_OPTIMIZE_PARMS& wanted, NewtonSearch::Limits limits) {
  const auto choose = [](double requested, auto& limit) {
    if (requested >= 0 && requested < 1e9)
      limit = static_cast<std::remove_reference_t<decltype(limit)>>(requested);
  };
  choose(wanted.gradientTolerance, limits.gradient);
  choose(wanted.functionTolerance, limits.value);
  choose(wanted.minimumIterations, limits.fewestSteps);
  choose(wanted.maximumIterations, limits.mostSteps);
  choose(wanted.maximumFunctionCalls, limits.mostEvaluations);
  return limits;
}

}  // namespace zolt
