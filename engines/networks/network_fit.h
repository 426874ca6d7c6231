// Trains a neural network: finds the weights that minimize the error over the rows.
#pragma once

#include <cstdint>
#include <vector>

#include "engines/networks/network_rows.h"
#include "numeric/networks/activations.h"
#include "numeric/optimize/newton.h"
#include "request/request.h"

namespace zolt {

// The distribution of random initial weights; values are codes of clients.
enum class Draw : std::int32_t { Normal = 1, Uniform, Cauchy };

// Parameters of the training.
struct NetworkRules {
  // Techniques, by the codes of clients: L-BFGS and Nelder-Mead.
  static constexpr std::int32_t kLimitedMemory = 1, kSimplex = 14;

  ErrorFunction error = ErrorFunction::Normal;
  std::int32_t technique = kLimitedMemory;
  bool isRequested = true;         // false if the client requested another technique that this one replaces
  double lower = -10, upper = 10;  // bounds of weights and biases
  // The bounds apply to a target that is scaled like the inputs, if the network allows that. Otherwise no
  // output could reach numbers far from 0.
  bool scalesTarget = true;
  double decay = 0;  // L2 penalty: its product with the sum of squared weights is added to the error
  bool searchesBiases = true;  // otherwise all biases have this value:
  double bias = 0;
  NewtonSearch::Limits limits{};

  // Initial weights, unless the model has some already.
  Draw draw = Draw::Normal;
  double seed = 0;  // 0: random
  // Fits initial weights to the number of inputs of each hidden node, and applies the penalty to the
  // differences from them: they make hidden nodes respond to different inputs, which a penalty on the weights
  // themselves would undo. Outputs begin with 0. If the model has weights already, these differences are from
  // the initial weights of the same seed.
  bool penalizesChanges = false;

  std::int32_t restarts = 1;  // number of restarts
  std::int32_t kept = 1;      // number of best networks to return
  // Simulated annealing: each restart begins near the last accepted result, which may be worse while the
  // temperature is high.
  bool usesAnnealing = false;
  double step = 0.01, temperature = 1000, cooling = 1;
};

// Progress and results of the training.
struct NetworkFit {
  struct Step {
    std::int32_t attempt, iteration, evaluations;
    double objective, change, gradient;
  };
  struct Try {
    std::int32_t number;
    double objective;
  };

  double rows = 0;
  std::size_t coefficients = 0;
  std::vector<Step> steps{};  // of all restarts
  std::vector<Try> best{};    // one for each member of the model
  // The result of the last search that converged, or else of the last one.
  NewtonSearch::End end = NewtonSearch::kRunning;
};

// Replaces the members of the model; the search starts from its first one, if any. `fit` is only complete on
// the coordinator. Fails with ZOLT_E_NO_START_POINT if there are no rows or no restart gives a finite error.
// Collective.
Status FitNetwork(RequestContext& ccx, const VisibleTable& rows, const NetworkColumns& columns,
                  const NetworkRules& rules, NetworkModel& model, NetworkFit& fit);

}  // namespace zolt
