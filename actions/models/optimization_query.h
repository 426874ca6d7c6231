// Parameters of an optimization request.
#pragma once

#include <string>
#include <vector>

#include "actions/models/wire.h"
#include "engines/optimizer/optimization.h"
#include "request/parameters.h"

namespace zolt {

// The options that the log shows for each fit, too. Of these, integers are shown even if they are 0.
template <typename Add>
void ShowOptions(const QJPLIM_OPTIMIZE_PARMS& options, Add add) {
  add("optimizeFlags=", std::vector{static_cast<std::int32_t>(options.optimizeFlags)});
  add("technique=", std::vector{options.technique});
  add("minimumIterations=", std::vector{options.minimumIterations});
  add("nbest=", std::vector{options.nbest});
  add("maximumIterations=", options.maximumIterations);
  add("maximumFunctionCalls=", options.maximumFunctionCalls);
  add("maximumCPUTime=", options.maximumCPUTime);
  add("functionTolerance=", options.functionTolerance);
  add("gradientTolerance=", options.gradientTolerance);
  add("singular=", options.singular);
  add("alpha=", options.alpha);
}

struct OptimizationQuery : QJPLIM_OPTIMIZE_PARMS {
  struct Constraint : LinearConstraint {
    std::vector<double> factors;
    std::vector<std::string> parameters;

    std::string Text() const;  // as displayed in results
  };

  std::int32_t constraintCount = 0;
  Text programText;
  std::vector<Text> names;
  std::vector<double> values;  // start values; a missing value ends the list of each name
  std::vector<BoundSpec> boundList;
  std::vector<Constraint> constraints;

  bool Has(std::uint32_t flag) const { return optimizeFlags & flag; }
  std::int32_t TableCount() const { return 4 + Has(kHistory) + !constraints.empty(); }

  void Describe(ParameterList& list);
  // Returns an error for invalid programs and for constraints on unknown parameters.
  Status MakePlan(RequestContext& ccx, OptimizationPlan& plan) const;
};

}  // namespace zolt
