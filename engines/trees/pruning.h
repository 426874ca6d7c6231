// Removes the splits that don't improve a decision tree.
#pragma once

#include "engines/trees/grown_tree.h"

namespace zolt {

void PruneDTree(const TreeDesign& design, const TreeOptions& rules, GrownTree& tree);

// Returns the predicted number of misclassified rows in a node.
double PredictedErrors(const GrownNode& node, double confidence);

}  // namespace zolt
