// Finds the weights with which a network comes closest to what the rows have.
#pragma once

#include <cstdint>
#include <vector>

#include "engines/networks/network_rows.h"
#include "numeric/networks/activations.h"
#include "numeric/optimize/newton.h"
#include "request/request.h"

namespace zolt {

// How weights are drawn, by the codes of clients.
enum class Draw : std::int32_t { Normal = 1, Uniform, Cauchy };

struct NetworkRules {
  static constexpr std::int32_t kLimitedMemory = 1, kSimplex = 14;  // techniques

  ErrorFunction error = ErrorFunction::Normal;
  std::int32_t technique = kLimitedMemory;
  bool isAsked = true;             // or it stands for another one
  double lower = -10, upper = 10;  // of weights and biases
  // The bounds hold for a target that is scaled as the inputs are, where the network allows that. Otherwise
  // no output would reach numbers far from 0.
  bool scalesTarget = true;
  double decay = 0;            // times the squares of all weights, added to the error
  bool searchesBiases = true;  // otherwise all have this one:
  double bias = 0;
  NewtonSearch::Limits limits{};

  // Where searches start, unless the model has weights already.
  Draw draw = Draw::Normal;
  double seed = 0;  // 0: any

  std::int32_t tries = 1;
  std::int32_t kept = 1;  // the best ones
  // Each further try starts near the last one that was good enough, which may be worse as long as it is hot.
  bool walks = false;
  double step = 0.01, temperature = 1000, cooling = 1;
};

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
  std::vector<Step> steps{};  // of all tries
  std::vector<Try> best{};    // one for each member of the model
  // How the last search ended that has converged, or else the last one.
  NewtonSearch::End end = NewtonSearch::kRunning;
};

// Fills the members of the model; the search starts from the one that it has, if any. `fit` is complete where
// the client is talked to. Fails with ZOLT_E_NO_START_POINT when no try has found an error that is a number,
// and without rows. Collective.
Status FitNetwork(RequestContext& ccx, const Work& rows, const NetworkColumns& columns,
                  const NetworkRules& rules, NetworkModel& model, NetworkFit& fit);

}  // namespace zolt
