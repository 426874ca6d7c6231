// Finished trees, as they are sent to clients, saved in tables and used for scoring.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engines/trees/coded_rows.h"
#include "engines/trees/grown_tree.h"

namespace zolt {

// The levels of the target, in the order of the nodes' shares: texts or intervals.
struct TargetLevels {
  std::size_t width = 0;  // of the texts
  std::vector<std::string> texts{};
  std::vector<double> lower{}, upper{};

  std::size_t Size() const { return std::max(texts.size(), lower.size()); }
  bool operator==(const TargetLevels&) const = default;
};

// A node of a finished tree.
struct TreeNode {
  std::int32_t level = 0;
  std::int32_t parent = -1;
  std::vector<std::int32_t> children{};

  // The column that splits the node; in a leaf, the target.
  std::int32_t column = 0;  // index in the columns of the request
  Text name{};
  bool isNominal = false;
  bool isNumeric = false;

  double rows = 0;
  double gain = 0;
  double missingRows = 0;
  double mean = 0;
  double deviation = 0;
  double worth = 0;  // logworth of the split

  std::shared_ptr<const TargetLevels> target{};
  std::vector<double> shares{};
  std::int32_t predicted = 0;  // a level of the target, by its index in all levels
  std::string text{};          // of that level; empty for an interval or a mean
  double low = 0, high = 0;    // of the interval, or the mean and the deviation

  // The branch from the parent to this node: levels with their texts or intervals.
  std::vector<std::int32_t> levels{};
  std::vector<std::string> texts{};
  std::vector<double> lower{}, upper{};

  bool IsLeaf() const { return children.empty(); }
  // As in results and saved tables.
  std::string_view Type() const { return IsLeaf() ? "LEAF" : isNominal ? "CLASS" : "NUM"; }
};

// Returns the intervals that lead to a node. Merges adjacent ones.
BinEdges JoinedRanges(const TreeNode& node);

struct TreeModel {
  std::vector<TreeNode> nodes{};  // parents and children are indices in this list
  Text target{};
  std::size_t textWidth = 1;    // of any column
  std::int32_t targetBins = 0;  // 0: it predicts texts, 1: means, more: intervals

  const TreeNode& At(std::int32_t node) const { return nodes[static_cast<std::size_t>(node)]; }
  std::int32_t Levels() const;
  // Returns the nodes from the root to this one; none for -1.
  std::vector<std::int32_t> PathTo(std::int32_t node) const;
};

// One or more trees for the same target.
struct Forest {
  std::vector<TreeModel> trees;

  const TreeModel& First() const { return trees.front(); }
  bool HasClasses() const { return First().targetBins == 0; }
  bool HasMeans() const { return First().targetBins == 1; }
  // Returns the name of the column with the prediction: the prefix and the name of the target, truncated so
  // that the longest suffix fits.
  Text NameOfPrediction(TextView prefix) const;
};

// With `shared` levels, which forests have, these keep their order. Otherwise the most frequent level comes
// first in each node.
TreeModel FinishTree(const TreeDesign& design, const GrownTree& tree,
                     std::shared_ptr<const TargetLevels> shared);
std::shared_ptr<const TargetLevels> LevelsOfTarget(const TreeDesign& design);
// Returns a single node, since whole trees need much memory. `areShared`: as above, for levels of
// LevelsOfTarget.
TreeNode FinishNode(const TreeDesign& design, const GrownTree& tree, const GrownNode& node,
                    const std::shared_ptr<const TargetLevels>& levels, bool areShared);

// Variable importance: the reduction of impurity by the splits on each column.
struct Importance {
  std::vector<double> means;       // over the trees
  std::vector<double> deviations;  // of single splits
};
Importance ComputeVarImp(const TreeDesign& design, std::span<const GrownTree> trees);

// Computes the out-of-bag errors of the first tree, the first two and so on: the misclassification rate, or
// the root mean squared error. Missing if there are no out-of-bag rows. Each process has at least its trees
// of ItemsOfProcess. Collective.
Status FindOutOfBagErrors(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                          std::span<const GrownTree> trees, std::span<const SampledRows> drawn,
                          std::vector<double>& errors);

}  // namespace zolt
