// Parameters of a request for models.
#pragma once

#include <limits>
#include <optional>
#include <vector>

#include "actions/models/wire.h"
#include "numeric/optimize/newton.h"
#include "request/parameters.h"
#include "score_code/program_options.h"

namespace zolt {

// An effect of the model: one or more columns, whose product it is.
struct EffectQuery : QJPLIM_EFFECT_PARMS {
  std::vector<std::int32_t> variables;  // column numbers

  std::string_view Name() const { return {effectName, static_cast<std::size_t>(effectNameLength)}; }
};

struct FitQuery : QJPLIM_FITMODEL_PARMS {
  static constexpr int kLevelWithParameterLimit = 3;

  int clientLevel = 0;
  std::vector<Text> classVariables, classFormats, idVariables;
  std::vector<EffectQuery> effectList;
  QJPLIM_OPTIMIZE_PARMS optimization{};
  QJPLIM_CODEGEN_PARMS scoreCode{};
  Text roleVariable;
  double linkPower = 1;
  double tDegreesOfFreedom = 3;
  std::int32_t parameterLimit = std::numeric_limits<std::int32_t>::max();
  std::optional<FormattedColumn> responseLevels;  // of a binary response

  bool Has(Flag flag) const { return fitModelFlags & flag; }

  void Describe(ParameterList& list);
  // Fills in defaults. Returns an error for invalid parameters.
  Status Complete(RequestContext& ccx);

 private:
  void DescribeEffects(ParameterList& list);
  void DescribeOptimization(ParameterList& list);
};

// Returns `limits` with those replaced that the client has specified.
NewtonSearch::Limits LimitsOf(const QJPLIM_OPTIMIZE_PARMS& wanted, NewtonSearch::Limits limits);

}  // namespace zolt
