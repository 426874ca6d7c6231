// Decision trees as they are grown, and the rules for that.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <span>
#include <vector>

#include "engines/trees/tree_design.h"
#include "groups/list_arena.h"
#include "numeric/trees/splits.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

enum class Pruning { None, After, ByGain, WhileGrowing };

struct TreeOptions {
  SplitRules split;
  std::int32_t mostLevels = 6;
  bool reusesColumns = false;  // below a node that splits on them
  Pruning pruning = Pruning::None;
  double confidence = 0.25;          // confidence level for the predicted errors
  double pruneThreshold = kMissing;  // minimum reduction of the errors, or of their squares, by a split
  bool keepsSmallBranches = false;   // after pruning
  bool keepsStatistics = false;      // of all columns in each node
  bool keepsLastGains = false;       // compute the possible gains of splits on the last level, too
};

struct ForestOptions {
  std::int32_t trees = 50;
  std::int32_t columnsPerNode = 1;  // number of columns that are drawn and tried for each node
  // Size of each tree's bootstrap sample relative to all rows; 0: each tree uses all rows.
  double fraction = 0;
  std::uint64_t seed = 1;         // of the first tree; each further tree adds 1
  std::vector<double> weights{};  // of rows, by the level of the target; empty: all are 1
};

// Successive node numbers, such as those of the children of a node. clang 14 can't compile
// std::ranges::iota_view.
class NodeNumbers {
 public:
  class Iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = std::int32_t;
    using difference_type = std::ptrdiff_t;
    using pointer = void;
    using reference = std::int32_t;

    explicit Iterator(std::int32_t its = 0) : number(its) {}
    std::int32_t operator*() const { return number; }
    Iterator& operator++() { return ++number, *this; }
    Iterator operator++(int) { return Iterator(number++); }
    friend bool operator==(const Iterator&, const Iterator&) = default;

   private:
    std::int32_t number;
  };

  NodeNumbers() = default;
  NodeNumbers(std::int32_t itsFirst, std::int32_t itsEnd) : first(itsFirst), last(itsEnd) {}

  Iterator begin() const { return Iterator(first); }
  Iterator end() const { return Iterator(last); }
  std::size_t size() const { return static_cast<std::size_t>(last - first); }
  bool empty() const { return first == last; }
  std::int32_t front() const { return first; }

 private:
  std::int32_t first = 0, last = 0;
};

// A node with its statistics and, if it has children, its split. Forests have millions of nodes, so these are
// small, and their lists are in the memory of the tree.
struct GrownNode {
  std::int32_t parent = -1;
  std::int32_t depth = 0;
  NodeNumbers children{};
  // Levels of the parent's column that lead to this node, see GrownTree::LevelsOf.
  union {
    std::array<std::int32_t, 2> range{};
    const std::int32_t* list;  // begins with its length
  } levels{};

  std::int32_t column = -1;  // by which it is split
  std::int32_t bins = -1;    // index in the own bins of the tree; -1: those of the column

  double rows = 0;       // each counts as often as it was drawn
  double knownRows = 0;  // the same without those that lack a numeric target
  double gain = 0;
  std::span<const double> shares{};  // of the levels of the target
  double mean = 0, squares = 0;      // of the target

  double LargestShare() const;
  double ErrorRate() const { return 1 - LargestShare(); }
  // Standard deviations of the target: that of the sample, and of the population.
  double Deviation() const;
  double Spread() const;
};

struct GrownTree {
  AreaVector<GrownNode> nodes;  // parents and children are indices in this list
  ListArena lists;              // memory of their lists
  std::vector<std::shared_ptr<const BinEdges>> ownBins{};
  std::vector<std::vector<SplitStats>> statistics{};  // by node and column, if they are kept
  double distinctRows = 0;

  // Store lists for a node: the levels that lead to it, and the shares of the classes, whose rows are given.
  // All nodes with a single class share a list.
  const std::int32_t* AddLevels(std::span<const std::int32_t> levels);
  std::span<const double> AddShares(std::span<const double> classes, double rows);

  // Serialization of a forest's tree for other processes. Load removes it from the front of `bytes`.
  void Save(const TreeDesign& design, std::vector<std::byte>& bytes) const;
  bool Load(const TreeDesign& design, std::span<const std::byte>& bytes);

  GrownNode& At(std::int32_t node) { return nodes[static_cast<std::size_t>(node)]; }
  const GrownNode& At(std::int32_t node) const { return nodes[static_cast<std::size_t>(node)]; }
  // Returns whether a range of levels leads to a node, not a list.
  bool HasRange(const TreeDesign& design, const GrownNode& node) const {
    return node.parent >= 0 && design.HasRanges(static_cast<std::size_t>(At(node.parent).column));
  }
  // Levels of the parent's column that lead to a node; for a range, its first and last one.
  std::span<const std::int32_t> LevelsOf(const TreeDesign& design, const GrownNode& node) const {
    if (node.parent < 0) return {};
    if (HasRange(design, node)) return node.levels.range;
    return {node.levels.list + 1, static_cast<std::size_t>(*node.levels.list)};
  }
  // Levels of the column that splits a node, if they are intervals.
  const BinEdges& BinsOf(const TreeDesign& design, const GrownNode& node) const {
    return node.bins < 0 ? *design.columns[static_cast<std::size_t>(node.column)].bins
                         : *ownBins[static_cast<std::size_t>(node.bins)];
  }
  std::int32_t Levels() const;

 private:
  template <typename Item>
  std::span<Item> MakeList(std::size_t size) {
    constexpr std::size_t kUnit = alignof(double);
    static_assert(alignof(Item) <= kUnit);
    return {static_cast<Item*>(lists.Take((size * sizeof(Item) + kUnit - 1) / kUnit * kUnit)), size};
  }
  std::span<double> certainty{};  // the shares of nodes with a single class: a 1 between zeros
};

// Bitmaps of the rows from which a tree was grown, by chunk. Empty if it was grown from all rows.
using SampledRows = std::vector<std::vector<std::uint64_t>>;

}  // namespace zolt
