// A finished tree, as clients get it, as tables keep it and as rows are scored with it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engines/trees/growth.h"

namespace zolt {

// What a tree can predict, in the order of the shares that a node has of it: texts or intervals.
struct TargetLevels {
  std::size_t width = 0;  // of the texts
  std::vector<std::string> texts{};
  std::vector<double> lower{}, upper{};

  std::size_t Size() const { return std::max(texts.size(), lower.size()); }
  bool operator==(const TargetLevels&) const = default;
};

struct TreeNode {
  std::int32_t level = 0;
  std::int32_t parent = -1;
  std::vector<std::int32_t> children{};

  // By which rows are told apart; a leaf has the target.
  std::int32_t column = 0;  // among those of the request
  Text name{};
  bool isNominal = false;
  bool isNumeric = false;

  double rows = 0;
  double gain = 0;
  double missingRows = 0;
  double mean = 0;
  double deviation = 0;
  double worth = 0;  // of the split

  std::shared_ptr<const TargetLevels> target{};
  std::vector<double> shares{};
  std::int32_t predicted = 0;  // a level of the target, by its place among all
  std::string text{};          // of that level; none where it is an interval or a mean
  double low = 0, high = 0;    // of the interval, or the mean and the deviation

  // What leads here from the parent: levels with their texts, or with where they begin and end.
  std::vector<std::int32_t> levels{};
  std::vector<std::string> texts{};
  std::vector<double> lower{}, upper{};

  bool IsLeaf() const { return children.empty(); }
  // As clients and tables have it.
  std::string_view Type() const { return IsLeaf() ? "LEAF" : isNominal ? "CLASS" : "NUM"; }
};

// The intervals that lead to a node; those side by side are one.
BinEdges JoinedRanges(const TreeNode& node);

struct TreeModel {
  std::vector<TreeNode> nodes{};  // that know each other by their places
  Text target{};
  std::size_t textWidth = 1;    // of any column
  std::int32_t targetBins = 0;  // 0: it predicts texts, 1: means, more: intervals

  const TreeNode& At(std::int32_t node) const { return nodes[static_cast<std::size_t>(node)]; }
  std::int32_t Levels() const;
  // The nodes from the root to this one; none to -1.
  std::vector<std::int32_t> PathTo(std::int32_t node) const;
};

struct Forest {
  std::vector<TreeModel> trees;

  const TreeModel& First() const { return trees.front(); }
  bool HasClasses() const { return First().targetBins == 0; }
  bool HasMeans() const { return First().targetBins == 1; }
  // The name of the column with what is predicted: behind the prefix as much of the target's name as leaves
  // room for the longest ending.
  Text NameOfAnswer(TextView prefix) const;
};

// Levels of the target stand in their own order where many trees share them, otherwise the most frequent one
// comes first.
TreeModel FinishTree(const TreeDesign& design, const GrownTree& tree,
                     std::shared_ptr<const TargetLevels> shared);
std::shared_ptr<const TargetLevels> LevelsOfTarget(const TreeDesign& design);

// Fails with ZOLT_E_DTREE_DAMAGED for trees that no forest has: clients can send them, and tables that look
// like theirs.
Status CheckTrees(std::span<const TreeModel> trees);

// How much the columns tell about the target: what their splits take from the impurity of the nodes.
struct Importance {
  std::vector<double> means;       // over the trees
  std::vector<double> deviations;  // of single splits
};
Importance ComputeVarImp(const TreeDesign& design, std::span<const GrownTree> trees);

// How wrong the first one, two, ... trees are about the rows from which they weren't grown: the share of the
// errors, or the root of their mean square. Missing when there are no such rows. Collective.
Status FindOutOfBagErrors(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                          std::span<const GrownTree> trees, std::span<const DrawnRows> drawn,
                          std::vector<double>& errors);

}  // namespace zolt
