// The tables that tell of trees and forests.
#pragma once

#include <span>
#include <vector>

#include "engines/trees/tree_model.h"
#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// How each column would split each node.
QJTable DTreeVarStatInfo(const RequestContext& ccx, const TreeDesign& design, const GrownTree& tree);
// From the most important column on.
QJTable VarImpInfo(const RequestContext& ccx, TextView name, const TreeDesign& design,
                   const Importance& found);

struct ForestReport {
  const TreeDesign& design;
  const TreeRules& rules;
  const ForestRules& forest;
  double seed;  // that the client has chosen; 0: none
  std::span<const GrownTree> trees;
  double fraction;             // of the rows, in percent
  std::vector<double> errors;  // of the first trees; none when nobody asks for them
};
QJTable ForestInfo(const RequestContext& ccx, const ForestReport& report);
QJTable TreeInfo(const RequestContext& ccx, const ForestReport& report);

}  // namespace zolt
