// Result tables of decision trees and forests.
#pragma once

#include <span>
#include <vector>

#include "engines/trees/tree_model.h"
#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// How well each column would split each node.
QJTable DTreeVarStatInfo(const RequestContext& ccx, const TreeDesign& design, const GrownTree& tree);
// Sorted by importance, in descending order.
QJTable VarImpInfo(const RequestContext& ccx, TextView name, const TreeDesign& design,
                   const Importance& found);

// What the tables of a forest report.
struct ForestReport {
  const TreeDesign& design;
  const TreeOptions& rules;
  const ForestOptions& forest;
  double seed;  // chosen by the client; 0 if none
  std::span<const GrownTree> trees;
  double fraction;             // of the rows, in percent
  std::vector<double> errors;  // errors of the first 1, 2, … trees; empty if not requested
};
QJTable ForestInfo(const RequestContext& ccx, const ForestReport& report);
QJTable TreeInfo(const RequestContext& ccx, const ForestReport& report);

}  // namespace zolt
