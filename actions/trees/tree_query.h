// Parameters of requests that grow trees or score rows.
#pragma once

#include <string>
#include <vector>

#include "actions/trees/wire.h"
#include "engines/trees/flat_forest.h"
#include "request/parameters.h"
#include "score_code/program_options.h"

namespace zolt {

struct TreeQuery : QJPLIM_DTREE_PARMS {
  bool isForest = false;
  bool hasModelTable = false;  // the second table of the request contains the model

  std::vector<Text> names, nominalNames, carriedNames;
  Text formats;
  RandomForestOptions forest{};
  std::string events;  // levels of the target, each terminated by a NUL
  std::vector<double> eventWeights;
  QJPLIM_CODEGEN_PARMS scoreCode{};

  bool Has(Flag flag) const { return treeFlag & flag; }
  bool Has(RandomForestOptions::Flag flag) const { return isForest && forest.flags & flag; }
  bool IsScoring() const { return isForest ? Has(RandomForestOptions::kScore) : !Has(kGrow) && Has(kScore); }
  // Returns whether the client sends a tree.
  bool HasTreeFromClient() const {
    return !isForest && Has(kScore) && !hasModelTable && treeTableNameLength == 0;
  }

  void Describe(ParameterList& list);
  // Fills in defaults.
  Status Complete(std::size_t columns);

  TreeOptions Rules(const RequestContext& ccx) const;
  ForestOptions RulesOfForest(RequestContext& ccx, const TreeDesign& design) const;
};

// Finds columns, without duplicates.
Status FindColumns(RequestContext& ccx, const std::vector<Text>& names, std::vector<const qjVar*>& columns);

// Finds the columns of the request, including the target, and fills in the defaults of `query`. For
// scoring, checks that the columns of the trees `known` exist. Collective.
Status DesignTrees(RequestContext& ccx, TreeQuery& query, FlatForest& known, TreeDesign& design);

}  // namespace zolt
