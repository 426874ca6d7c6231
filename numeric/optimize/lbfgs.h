// Minimises a smooth function of many variables, each of which may have bounds: the L-BFGS-B method in its
// first form (Byrd, Lu, Nocedal and Zhu, SIAM Journal on Scientific Computing 16, 1995).
//
// An iteration finds the Cauchy point of a quadratic model, minimises the model over the variables that are
// free there, searches along the line to the result, and learns from the step. Apart from the caller's
// function it costs some vector operations for each remembered step.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/missing.h"

namespace zolt {

// How a run ended, or where it stands.
enum LbfgsStatus : std::int32_t {
  kLbfgsStart = 1006,  // set by the caller; stays when the first evaluation fails
  kLbfgsTrying = 1001,
  kLbfgsForgot = 1004,
  kLbfgsMoved = 1005,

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

  // Set by a caller that wants no more of a run: nothing is done.
  kLbfgsFirstStop = 10001,
  kLbfgsLastStop = 10003
};

struct LbfgsReport {
  void* user;
  bool restarted;  // a search has ended higher since the last report, and the method begun anew
  std::int32_t iteration;
  std::int32_t evaluations;
  std::int32_t activeCount;  // variables at their bounds
  double step;
  double projGradNorm;
  double value;
  double decrease;
  double theta;
};

// The record of one run, which must stay where it is. Arrays are the caller's and have n elements.
struct LbfgsState {
  std::int64_t n = 0;
  double* x = nullptr;                 // the start, then the solution
  const std::int32_t* kind = nullptr;  // of bounds: 0 none, 1 lower, 2 upper, 3 both
  const double* lower = nullptr;       // read where there are such bounds
  const double* upper = nullptr;

  // Computes f and g at x. Anything but 0 ends the run at once.
  std::int32_t (*evaluate)(void* user) = nullptr;
  void* user = nullptr;
  double* f = nullptr;
  double* g = nullptr;
  // Called after the first evaluation and after every iteration, or null.
  void (*report)(LbfgsReport*) = nullptr;

  std::int64_t m = 0;        // steps to remember
  double factr = 0;          // smallest relative decrease, in units of 1.1e-16
  double pgtol = 0;          // smallest component of the projected gradient
  std::int32_t maxIter = 0;  // these two are no limits below 1
  std::int64_t maxEvals = 0;
  std::int32_t status = kLbfgsStart;

  std::int64_t badIndex = 0;  // the variable whose bounds are wrong, when `status` says so
  std::int64_t iter = 0;
  std::int64_t evals = 0;
  double projGradNorm = 0;
  double decrease = kMissing;
  double timeCauchy = 0, timeSubspace = 0, timeLineSearch = 0, timeTotal = 0;  // seconds

  double* z = nullptr;  // the point that the next search leads to
  class LbfgsRun* run = nullptr;
  void (*destroy)(LbfgsState*) = nullptr;  // frees the run's memory; null before there is some

  // Where these are only some of the variables, or none: other processes make the same run with the rest.
  const struct Variables* dealt = nullptr;

  LbfgsState() = default;
  LbfgsState(const LbfgsState&) = delete;
  LbfgsState& operator=(const LbfgsState&) = delete;
  ~LbfgsState() {
    if (destroy != nullptr) destroy(this);
  }
};

}  // namespace zolt

// Runs until `status` tells an end and returns 0. Called again it goes on, with new limits perhaps. Returns 1
// when the caller's function failed, and 101 without memory.
ZOLT_EXPORT std::int32_t qjplimzlbfgs(zolt::LbfgsState* state);

// Two steps of an iteration for those who make their own. The state has been through `qjplimzlbfgs`, with a
// limit of one evaluation perhaps; f and g are those at x.

// Puts the Cauchy point of the quadratic model at z. Returns 0.
ZOLT_EXPORT std::int32_t zlbfgsc(zolt::LbfgsState* state);
// Searches from x along the line to z and leaves x, f and g where it ends. Returns 0 with the way it ended in
// `status`: moved, search failed or evaluation limit. Returns 1 when it found nowhere to go, without an
// evaluation, or when the caller's function failed, with the status of trying.
ZOLT_EXPORT std::int32_t zlbfgsl(zolt::LbfgsState* state);
