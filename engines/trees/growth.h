// Trees that grow from coded rows, level by level: a pass over the rows counts those of all open nodes by the
// levels of each column, and these counts are all that the search for splits needs. Those of a column go to
// the process that judges it, and all hear of the best ones. These are decision trees from histograms; many
// that draw their rows and columns make a random forest.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engines/trees/coded_rows.h"
#include "numeric/trees/splits.h"

namespace zolt {

enum class Pruning { None, After, WhileGrowing };

struct TreeRules {
  SplitRules split;
  std::int32_t mostLevels = 6;
  bool reusesColumns = false;  // below a node that splits on them
  Pruning pruning = Pruning::None;
  double confidence = 0.25;          // of the errors that are predicted
  double pruneThreshold = kMissing;  // what a split must take from the errors, or from their squares
  bool keepsSmallBranches = false;   // after pruning
  bool keepsStatistics = false;      // of all columns in each node
  bool keepsLastGains = false;       // what splits could still gain where no more levels may come
};

struct ForestRules {
  std::int32_t trees = 50;
  std::int32_t columnsPerNode = 1;  // that are tried, drawn for each node
  double fraction = 0;              // of the rows that are drawn for each tree; 0: it has all rows
  std::uint64_t seed = 1;           // of the first tree; the next one has the next
  std::vector<double> weights{};    // of rows, by the level of the target; none: all are 1
};

struct GrownNode {
  std::int32_t parent = -1;
  std::int32_t depth = 0;
  std::vector<std::int32_t> children{};
  std::vector<std::int32_t> levels{};  // of the parent's column that lead here; of a range its ends

  std::int32_t column = -1;                // by which it is split
  std::shared_ptr<const BinEdges> bins{};  // its levels, when they are intervals

  double rows = 0;  // each as often as it was drawn
  double distinctRows = 0;
  double missingRows = 0;  // without the number that is the target
  double gain = 0;
  std::vector<double> shares{};                             // of the levels of the target
  double mean = 0, deviation = 0, spread = 0, squares = 0;  // of the target; the spread is that of these rows
  std::vector<SplitStats> statistics{};                     // by the columns

  double LargestShare() const;
  double ErrorRate() const { return 1 - LargestShare(); }
};

struct GrownTree {
  std::vector<GrownNode> nodes;  // that know each other by their places

  GrownNode& At(std::int32_t node) { return nodes[static_cast<std::size_t>(node)]; }
  const GrownNode& At(std::int32_t node) const { return nodes[static_cast<std::size_t>(node)]; }
  std::int32_t Levels() const;
};

// Grows one tree from all rows. Collective.
Status BuildDecisionTree(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                         const TreeRules& rules, GrownTree& tree);

// Which rows of each piece a tree was grown from, bit by bit. Without any: from all.
using DrawnRows = std::vector<std::vector<std::uint64_t>>;

// Grows many trees, each from rows of its own. The same seed gives the same forest on any number of
// processes, for which the rows get numbers. Collective.
Status BuildRandomForest(RequestContext& ccx, const TreeDesign& design, CodedRows& rows,
                         const TreeRules& rules, const ForestRules& forest, std::vector<GrownTree>& trees,
                         std::vector<DrawnRows>& drawn);

// Takes back what doesn't make a tree better.
void PruneDTree(const TreeDesign& design, const TreeRules& rules, GrownTree& tree);

// The errors that a node with classes is going to make.
double PredictedErrors(const GrownNode& node, double confidence);

}  // namespace zolt
