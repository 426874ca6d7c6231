// What a client wants to grow or to have scored.
#pragma once

#include <string>
#include <vector>

#include "actions/trees/wire.h"
#include "engines/trees/tree_model.h"
#include "request/parameters.h"
#include "results/program_options.h"

namespace zolt {

struct TreeQuestion : QJPLIM_DTREE_PARMS {
  bool isForest = false;
  bool hasModelTable = false;  // the second one of the request

  std::vector<Text> names, nominalNames, carriedNames;
  Text formats;
  RandomForestOptions forest{};
  std::string events;  // levels of the target, each ended by a NUL
  std::vector<double> eventWeights;
  QJPLIM_CODEGEN_PARMS scoreCode{};

  bool Has(Flag flag) const { return treeFlag & flag; }
  bool Has(RandomForestOptions::Flag flag) const { return isForest && forest.flags & flag; }
  bool IsScoring() const { return isForest ? Has(RandomForestOptions::kScore) : !Has(kGrow) && Has(kScore); }
  // Whether the client sends a tree of its own.
  bool BringsTree() const { return !isForest && Has(kScore) && !hasModelTable && treeTableNameLength == 0; }

  void Describe(ParameterList& list);
  // Gives what the client has left out its usual value.
  Status Complete(std::size_t columns);

  TreeRules Rules() const;
  ForestRules RulesOfForest(RequestContext& ccx, const TreeDesign& design) const;
};

// Each one once.
Status FindColumns(RequestContext& ccx, const std::vector<Text>& names, std::vector<const qjVar*>& columns);

// Finds the columns of the request, with the target, and completes the question. `known` are the trees that
// are to score: their columns must be there, too. Collective.
Status DesignTrees(RequestContext& ccx, TreeQuestion& question, Forest& known, TreeDesign& design);

}  // namespace zolt
