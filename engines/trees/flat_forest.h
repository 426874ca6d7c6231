// Finished trees from any source, reduced to what predictions need.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engines/trees/flat_tree.h"
#include "engines/trees/tree_model.h"
#include "engines/values/level_map.h"
#include "groups/text_keys.h"
#include "threads/pool.h"

namespace zolt {

// The share of a level in the rows of a leaf.
struct LevelShare {
  std::int32_t level;
  double share;
};

// Some nodes of trees in any order, such as those that a thread has read.
class ForestNodes {
 public:
  void Add(std::int32_t tree, std::int32_t number, const TreeNode& node);

  // Serialization for other processes. Load removes the nodes from the front of `bytes`.
  void Save(std::vector<std::byte>& bytes) const;
  Status Load(std::span<const std::byte>& bytes);

 private:
  friend class ForestAssembly;

  // Texts are numbers of `keys`, and so are columns.
  struct Node {
    std::int32_t tree, number;
    std::int32_t parent, depth;
    std::uint32_t column;
    std::int32_t predicted;
    std::uint32_t text;  // of the predicted level
    // Ends of its lists, which follow those of the previous node.
    std::uint32_t children, texts, ranges, shares;
    double rows, mean;
  };
  struct Range {
    double lower, upper;
  };

  AreaVector<Node> nodes;
  AreaVector<std::int32_t> children;
  // The branches from the parents: it isn't known yet whether these split by texts or by ranges.
  AreaVector<std::uint32_t> texts;
  AreaVector<Range> ranges;
  AreaVector<LevelShare> shares;  // of leaves with several levels
  TextKeys keys;
  TargetLevels target;  // of the first node, or of the root of the first tree
  bool areValid = true;
};

struct FlatForest {
  // A column of the nodes: one that splits them, or the target.
  struct Column {
    Text name;
    bool isNominal, isNumeric;
    bool isSplit = false;
    bool hasDecimals = false;     // in the texts of its levels
    LevelMap levels;              // that split any node
    std::int32_t levelCount = 0;  // numbered from 0
    std::size_t place = 0;        // index in the columns of the request
  };
  // The prediction of a node.
  struct Result {
    double mean;
    std::int32_t level;
    std::uint32_t text;    // of the level, as a number of `texts`
    std::uint32_t shares;  // end of its list, which follows that of the previous node
  };
  // A predicted text with its level; foreign tables may have several texts for a level.
  struct Class {
    std::string_view text;
    std::int32_t level;
  };

  FlatForest() = default;
  FlatForest(const FlatForest&) = delete;  // `texts` has the texts of the other members

  bool HasClasses() const { return target->lower.empty(); }
  const Result& At(std::size_t tree, std::int32_t node) const {
    return results[tree][static_cast<std::size_t>(node)];
  }
  // The levels in the rows of a leaf; none if all have the predicted one.
  std::span<const LevelShare> SharesAt(std::size_t tree, std::int32_t node) const {
    const std::size_t begin = node > 0 ? At(tree, node - 1).shares : 0;
    return std::span(shares[tree]).subspan(begin, At(tree, node).shares - begin);
  }

  // Serialization without the nodes, for processes that have no rows to predict.
  void SaveOutline(std::vector<std::byte>& bytes) const;
  Status LoadOutline(std::span<const std::byte> bytes);

  std::vector<FlatTree> trees;
  std::vector<std::vector<Result>> results;     // by tree and node
  std::vector<std::vector<LevelShare>> shares;  // by tree
  std::vector<Column> columns;                  // in the order of their first use
  std::uint32_t targetColumn = 0;               // in these columns
  std::vector<Class> classes;
  std::shared_ptr<const TargetLevels> target;  // of the first root
  TextKeys texts;
};

// Puts the nodes together. Returns ZOLT_E_DTREE_DAMAGED for invalid trees, which can come from clients and
// from tables that look like saved trees.
Status AssembleForest(ThreadPool& threads, std::vector<ForestNodes> parts, FlatForest& forest);
// The same for the nodes of a finished tree.
Status AssembleTree(ThreadPool& threads, const TreeModel& tree, FlatForest& forest);

}  // namespace zolt
