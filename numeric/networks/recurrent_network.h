// Recurrent networks, whose nodes may be connected in any way: in each step all nodes compute their values
// from those of the previous step, until the outputs converge. Rows don't influence each other.
#pragma once

#include <vector>

#include "numeric/networks/network.h"

namespace zolt {

class RecurrentNetwork {
 public:
  explicit RecurrentNetwork(const Network& network);

  void Run(const Network& network, const NetworkWeights& weights, const NetworkRows& rows);
  // The values of a node other than an input, by row.
  const double* Values(std::size_t node) const { return &settled[(node - inputs) * NetworkRows::kMost]; }

 private:
  void Sweep(const Network& network, const NetworkWeights& weights, const NetworkRows& rows);

  const std::size_t inputs;
  std::vector<char> hasSources;              // by node
  std::vector<double> settled, now, before;  // of all nodes except inputs
};

}  // namespace zolt
