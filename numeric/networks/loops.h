// Networks whose nodes may feed each other in any way: they work out their values from those that all had
// before, until the outputs settle. Nothing is left from one row to the next.
#pragma once

#include <vector>

#include "numeric/networks/network.h"

namespace zolt {

class LoopRoom {
 public:
  explicit LoopRoom(const Network& network);

  void Run(const Network& network, const NetworkWeights& weights, const NetworkRows& rows);
  // Of a node that is no input, row by row.
  const double* Values(std::size_t node) const { return &settled[(node - inputs) * NetworkRows::kMost]; }

 private:
  void Sweep(const Network& network, const NetworkWeights& weights, const NetworkRows& rows);

  const std::size_t inputs;
  std::vector<char> hasSources;              // nodes
  std::vector<double> settled, now, before;  // of all nodes but the inputs
};

}  // namespace zolt
