// The tables that tell of trained networks, and of how well they fit rows.
#pragma once

#include "engines/networks/network_fit.h"
#include "engines/networks/network_model.h"
#include "results/layout.h"

namespace zolt {

struct NetworkReport {
  std::int64_t read;  // rows, used or not
  const NetworkModel& model;
  const NetworkRules& rules;
  const NetworkFit& fit;
  Architecture architecture;
  TextView weightName;
};

QJTable NetworkConvergence(const RequestContext& ccx, const NetworkReport& report);
QJTable OptIterHistory(const RequestContext& ccx, const NetworkReport& report);
QJTable NetworkInfo(const RequestContext& ccx, const NetworkReport& report);
// The rows that the networks would have as a table of the server.
QJTable ANNWeightInfo(const RequestContext& ccx, const NetworkModel& model);

struct NetworkScore {
  double rows = 0;    // with all inputs
  double judged = 0;  // those of them that have a target, by their weights
  double error =
      0;  // squares of errors, or wrong classes, by the same; missing when no row can have a target
  std::int64_t read = 0;

  void Add(const NetworkScore& other);
};
QJTable ScoreInfo(const RequestContext& ccx, const NetworkModel& model, const NetworkScore& score);

const char* NameOf(Architecture architecture);
// Of networks with loops none count as layers.
inline std::int32_t HiddenLayers(const Network& network) {
  return network.hasLoops ? 0 : network.nodes.back().layer - 1;
}

}  // namespace zolt
