// L-BFGS-B: minimizes a smooth function of many variables with optional bounds, in the method's original form
// (Byrd, Lu, Nocedal and Zhu, SIAM Journal on Scientific Computing 16, 1995).
//
// Each iteration finds the Cauchy point of a quadratic model, minimizes the model over the variables that are
// free there, searches along the line to the result, and updates the model. In addition to the caller's
// function this costs some vector operations per remembered step.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/missing.h"

namespace zolt {

// The state of a run or the reason of its end.
enum LbfgsStatus : std::int32_t {
  kLbfgsStart = 1006,  // set by the caller; remains if the first evaluation fails
  kLbfgsTrying = 1001,
  kLbfgsMemoryCleared = 1004,  // after an unsuccessful iteration
  kLbfgsMoved = 1005,          // after a successful iteration

  kLbfgsGradientConverged = 3,
  kLbfgsValueConverged = 4,
  kLbfgsSearchFailed = 103,
  kLbfgsRestartedTooOften = 121,
  kLbfgsIterationLimit = 100002,
  kLbfgsEvaluationLimit = 100007,

  kLbfgsNoMemory = 101,
  kLbfgsBadTolerance = 105,
  kLbfgsBadBoundKind = 107,
  kLbfgsBadMemorySize = 108,
  kLbfgsNoVariables = 109,
  kLbfgsBoundsCross = 110,

  // Set by the caller to prevent further work.
  kLbfgsFirstStop = 10001,
  kLbfgsLastStop = 10003
};

// State after an iteration, for a callback that logs the progress.
struct LbfgsReport {
  void* user;
  // A search has ended with a higher value since the last report, and the method was restarted.
  bool restarted;
  std::int32_t iteration;
  std::int32_t evaluations;
  std::int32_t activeCount;  // variables at their bounds
  double step;
  double projGradNorm;
  double value;
  double decrease;
  double theta;
};

// The state of a run; its address must not change. Arrays have n elements and belong to the caller.
struct LbfgsState {
  std::int64_t n = 0;
  double* x = nullptr;                 // initial values, then the solution
  const std::int32_t* kind = nullptr;  // of bounds: 0 none, 1 lower, 2 upper, 3 both
  const double* lower = nullptr;       // read only for existing bounds
  const double* upper = nullptr;

  // Computes f and g at x. A nonzero result ends the run immediately.
  std::int32_t (*evaluate)(void* user) = nullptr;
  void* user = nullptr;
  double* f = nullptr;
  double* g = nullptr;
  // Called after the first evaluation and after every iteration, unless null.
  void (*report)(LbfgsReport*) = nullptr;

  std::int64_t m = 0;        // number of remembered steps
  double factr = 0;          // minimum relative decrease, in units of 1.1e-16
  double pgtol = 0;          // tolerance of the largest component of the projected gradient
  std::int32_t maxIter = 0;  // values below 1 mean no limit, also for maxEvals
  std::int64_t maxEvals = 0;
  std::int32_t status = kLbfgsStart;

  std::int64_t badIndex = 0;  // the variable with invalid bounds, if `status` reports one
  std::int64_t iter = 0;
  std::int64_t evals = 0;
  double projGradNorm = 0;
  double decrease = kMissing;
  double timeCauchy = 0, timeSubspace = 0, timeLineSearch = 0, timeTotal = 0;  // seconds

  double* z = nullptr;  // target of the next line search
  class LbfgsRun* run = nullptr;
  void (*destroy)(LbfgsState*) = nullptr;  // frees the run's memory; null before it is allocated

  // For distributed runs, in which each process has some of the variables or none.
  const struct Variables* distributed = nullptr;

  LbfgsState() = default;
  LbfgsState(const LbfgsState&) = delete;
  LbfgsState& operator=(const LbfgsState&) = delete;
  ~LbfgsState() {
    if (destroy != nullptr) destroy(this);
  }
};

}  // namespace zolt

// Runs until `status` contains a reason to end and returns 0. Another call continues the run, possibly with
// new limits. Returns 1 if the caller's function failed, and 101 if there is too little memory.
ZOLT_EXPORT std::int32_t qjplimzlbfgs(zolt::LbfgsState* state);

// Two steps of an iteration, for callers that control the iterations themselves. `qjplimzlbfgs` must have
// been called before, possibly with a limit of one evaluation; f and g must be those at x.

// Stores the Cauchy point of the quadratic model in z. Returns 0.
ZOLT_EXPORT std::int32_t zlbfgsc(zolt::LbfgsState* state);
// Line search from x towards z; updates x, f and g. Returns 0 with the result in `status`: moved, search
// failed or evaluation limit. Returns 1 if there is no descent, without evaluating, or if the caller's
// function failed, with the status kLbfgsTrying.
ZOLT_EXPORT std::int32_t zlbfgsl(zolt::LbfgsState* state);
