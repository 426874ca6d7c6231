// Result tables of trained neural networks and their fit.
#pragma once

#include "engines/networks/network_fit.h"
#include "engines/networks/network_model.h"
#include "results/layout.h"

namespace zolt {

// What the tables of a training report.
struct NetworkReport {
  std::int64_t read;  // including unused rows
  const NetworkModel& model;
  const NetworkRules& rules;
  const NetworkFit& fit;
  Architecture architecture;
  TextView weightName;
};

QJTable NetworkConvergence(const RequestContext& ccx, const NetworkReport& report);
QJTable OptIterHistory(const RequestContext& ccx, const NetworkReport& report);
QJTable NetworkInfo(const RequestContext& ccx, const NetworkReport& report);
// The networks in the format of a saved model table.
QJTable ANNWeightInfo(const RequestContext& ccx, const NetworkModel& model);

// The totals of applying a network to rows.
struct NetworkScore {
  double rows = 0;          // with all inputs
  double targetWeight = 0;  // weight of the rows that also have a target
  // Weighted sum of squared errors, or number of wrong classes; missing if there is no target column.
  double error = 0;
  std::int64_t read = 0;

  void Add(const NetworkScore& other);
};
QJTable ScoreInfo(const RequestContext& ccx, const NetworkModel& model, const NetworkScore& score);

const char* NameOf(Architecture architecture);
// Networks with loops have no layers.
inline std::int32_t HiddenLayers(const Network& network) {
  return network.hasLoops ? 0 : network.nodes.back().layer - 1;
}

}  // namespace zolt
