// Grows decision trees level by level from histograms: each pass over the rows counts those of all open nodes
// by the levels of each column. The search for splits only needs these counts. Those of a column are sent to
// the process that evaluates it, which distributes the best splits to all. Random forests are trees from
// random samples of rows and columns.
#pragma once

#include <vector>

#include "engines/trees/coded_rows.h"
#include "engines/trees/grown_tree.h"

namespace zolt {

// Grows one tree from all rows. Collective.
Status BuildDecisionTree(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                         const TreeOptions& rules, GrownTree& tree);

// Grows a random forest. The same seed gives the same forest on any number of processes; therefore the rows
// are numbered. The last process gets all trees, the others at least those of ItemsOfProcess; further trees
// are empty. Collective.
Status BuildRandomForest(RequestContext& ccx, const TreeDesign& design, CodedRows& rows,
                         const TreeOptions& rules, const ForestOptions& forest, std::vector<GrownTree>& trees,
                         std::vector<SampledRows>& drawn);
// The same, but all processes grow each tree together and get all trees.
Status GrowForestTogether(RequestContext& ccx, const TreeDesign& design, CodedRows& rows,
                          const TreeOptions& rules, const ForestOptions& forest,
                          std::vector<GrownTree>& trees, std::vector<SampledRows>& drawn);

}  // namespace zolt
