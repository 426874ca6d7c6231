// A decision tree in one array of small nodes, for finding the leaves of many rows.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <numeric>
#include <span>
#include <vector>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// A node splits its rows by a number: the value of a column, or the number of its level.
class FlatTree {
 public:
  static constexpr std::int32_t kNone = -1;
  static constexpr double kLowest = -std::numeric_limits<double>::infinity();

  // Rows from this value on, up to that of the next branch, go to the child; with kNone they stay at the
  // node.
  struct Branch {
    double from;
    std::int32_t child;
  };
  // Appends a branch. `branches` are ascending.
  static void AddBranch(double from, std::int32_t child, std::vector<Branch>& branches) {
    if (!branches.empty() && branches.back().from == from) branches.pop_back();
    if (branches.empty() || branches.back().child != child) branches.push_back({from, child});
  }
  // Levels from `begin` to `end` - 1, which lead to a child.
  struct LevelRange {
    std::int32_t begin, end, child;
  };

  void Reserve(std::size_t count) {
    ReserveMemory(nodes, count);
    ReserveMemory(largestChildren, count);
  }
  // Nodes are added in the order of their numbers. `largest` is the child with most rows.
  void AddLeaf() { Add(0, kNone); }
  // The first branch begins at kLowest.
  void AddSplit(std::uint32_t column, std::int32_t largest, std::span<const Branch> its) {
    AddSplit(column, largest, its, 0);
  }
  // `levels`: number of levels of the column. Those without a range go to the largest child; with `hasOrder`,
  // those beyond all ranges to the child of the nearest one. Changes the order of the ranges.
  void AddSplit(std::uint32_t column, std::int32_t largest, std::vector<LevelRange>& ranges,
                std::size_t levels, bool hasOrder = false);

  // Serialization for other processes. Load removes the tree from the front of `bytes`.
  void Save(std::vector<std::byte>& bytes) const;
  bool Load(std::span<const std::byte>& bytes);

  bool IsLeaf(std::int32_t node) const { return At(node).kind == Node::Kind::Leaf; }

  // Finds the nodes where the paths of rows end. `rows` has these functions for the row with an index:
  //
  //   double Value(std::size_t row, std::uint32_t column) const;
  //   bool PassMissing(std::size_t row);  // whether it goes on to the largest child if the value is missing
  //
  // All rows advance level by level, so that their memory accesses overlap. `active` is a buffer.
  template <typename Rows>
  void FindLeaves(Rows&& rows, std::span<std::int32_t> leaves, std::vector<std::uint32_t>& active) const {
    std::ranges::fill(leaves, 0);
    active.resize(leaves.size());
    std::iota(active.begin(), active.end(), 0);
    while (!active.empty()) {
      std::size_t left = 0;
      for (const std::uint32_t row : active) {
        const Node& node = At(leaves[row]);
        if (node.kind == Node::Kind::Leaf) continue;
        const double value = rows.Value(row, node.column);
        std::int32_t next;
        if (!IsMissing(value)) {
          next = Next(node, value);
        } else {
          next = rows.PassMissing(row) ? largestChildren[static_cast<std::size_t>(leaves[row])] : kNone;
        }
        if (next == kNone) continue;
        __builtin_prefetch(&At(next));
        leaves[row] = next;
        active[left++] = row;
      }
      active.resize(left);
    }
  }

 private:
  struct Node {
    enum class Kind : std::uint32_t {
      Leaf,
      Cut,    // two children; the second one has the upper values
      Swap,   // two children; the first one has the upper values
      Bits,   // two children; each level has a bit for its child
      Lists,  // any other branches
    };

    union {
      double cut = 0;       // lowest one of the upper values
      std::uint64_t first;  // index of the first word of bits
      struct {
        std::uint32_t begin, end;
      } list;  // indices of branches
    };
    std::int32_t next = 0;  // the first one of two children, which have successive numbers
    std::uint32_t column : 29 = 0;
    Kind kind : 3 = Kind::Leaf;
  };
  static_assert(sizeof(Node) == 16);

  const Node& At(std::int32_t node) const { return nodes[static_cast<std::size_t>(node)]; }
  std::int32_t Next(const Node& node, double value) const {
    switch (node.kind) {
      case Node::Kind::Cut: return node.next + (value >= node.cut);
      case Node::Kind::Swap: return node.next + (value < node.cut);
      case Node::Kind::Bits: {
        const auto level = static_cast<std::uint32_t>(value);
        return node.next + static_cast<std::int32_t>(words[node.first + level / 64] >> level % 64 & 1);
      }
      default: return FindBranch(node, value);
    }
  }
  std::int32_t FindBranch(const Node& node, double value) const;

  Node& Add(std::uint32_t column, std::int32_t largest);
  void AddSplit(std::uint32_t column, std::int32_t largest, std::span<const Branch> its, std::size_t levels);

  AreaVector<Node> nodes;
  AreaVector<std::int32_t> largestChildren;  // by node
  std::vector<std::uint64_t> words;
  std::vector<Branch> branches;
};

}  // namespace zolt
