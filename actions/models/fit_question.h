// What a client wants to know of a model.
#pragma once

#include <limits>
#include <optional>
#include <vector>

#include "actions/models/wire.h"
#include "numeric/optimize/newton.h"
#include "request/parameters.h"
#include "results/program_options.h"

namespace zolt {

struct EffectQuestion : QJPLIM_EFFECT_PARMS {
  std::vector<std::int32_t> variables;  // by the numbers of their columns

  std::string_view Name() const { return {effectName, static_cast<std::size_t>(effectNameLength)}; }
};

struct FitQuestion : QJPLIM_FITMODEL_PARMS {
  static constexpr int kLevelWithParameterLimit = 3;

  int clientLevel = 0;
  std::vector<Text> classVariables, classFormats, idVariables;
  std::vector<EffectQuestion> effectList;
  QJPLIM_OPTIMIZE_PARMS optimization{};
  QJPLIM_CODEGEN_PARMS scoreCode{};
  Text roleVariable;
  double linkPower = 1;
  double tDegreesOfFreedom = 3;
  std::int32_t parameterLimit = std::numeric_limits<std::int32_t>::max();
  std::optional<FormattedColumn> responseLevels;  // of a response that is one of two

  bool Has(Flag flag) const { return fitModelFlags & flag; }

  void Describe(ParameterList& list);
  // Gives what the client has left out its usual value. Fails for what can't be.
  Status Complete(RequestContext& ccx);

 private:
  void DescribeEffects(ParameterList& list);
  void DescribeOptimization(ParameterList& list);
};

// Limits that the client leaves open stay as they are.
NewtonSearch::Limits LimitsOf(const QJPLIM_OPTIMIZE_PARMS& wanted, NewtonSearch::Limits limits);

}  // namespace zolt
