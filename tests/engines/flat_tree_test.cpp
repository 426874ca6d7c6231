// Trees for finding leaves: each row must take the branch of its value.
#include <gmock/gmock.h>

#include <random>

#include "engines/trees/flat_tree.h"

namespace zolt {
namespace {

// Rows with a single column.
struct Rows {
  std::vector<double> values;
  bool passesMissing = false;

  double Value(std::size_t row, std::uint32_t) const { return values[row]; }
  bool PassMissing(std::size_t) const { return passesMissing; }

  std::vector<std::int32_t> In(const FlatTree& tree) const {
    std::vector<std::int32_t> leaves(values.size(), -9);
    std::vector<std::uint32_t> active;
    tree.FindLeaves(*this, leaves, active);
    return leaves;
  }
};

void AddLeaves(int count, FlatTree& tree) {
  for (int i = 0; i < count; ++i) tree.AddLeaf();
}

TEST(FlatTreeTest, FollowsBranchesOfNumbers) {
  const Rows rows{{-1e9, 0.9, 1, 1.9, 2, 1e9, kMissing}};
  constexpr double kLowest = FlatTree::kLowest;
  struct Case {
    std::vector<FlatTree::Branch> branches;
    std::vector<std::int32_t> leaves;
  };
  for (const Case& each : {Case{{{kLowest, 1}, {1, 2}}, {1, 1, 2, 2, 2, 2, 0}},
                           Case{{{kLowest, 2}, {1, 1}}, {2, 2, 1, 1, 1, 1, 0}},
                           Case{{{kLowest, 1}, {1, 3}}, {1, 1, 3, 3, 3, 3, 0}},
                           Case{{{kLowest, 1}, {1, 2}, {2, 1}}, {1, 1, 2, 2, 1, 1, 0}},
                           Case{{{kLowest, 1}, {1, FlatTree::kNone}, {2, 3}}, {1, 1, 0, 0, 3, 3, 0}},
                           Case{{{kLowest, 2}}, {2, 2, 2, 2, 2, 2, 0}}}) {
    FlatTree tree;
    tree.AddSplit(0, 2, each.branches);
    AddLeaves(3, tree);
    EXPECT_EQ(rows.In(tree), each.leaves);
    std::vector<std::int32_t> all = each.leaves;
    all.back() = 2;  // the largest child
    EXPECT_EQ((Rows{rows.values, true}.In(tree)), all);
  }
}

// Few and many levels, in two or more branches, are stored in different forms.
TEST(FlatTreeTest, FollowsBranchesOfLevels) {
  std::mt19937 random(1);
  for (const int levels : {1, 10, 63, 64, 65, 1000}) {
    for (const int children : {1, 2, 3}) {
      for (const int known : {1, 3, 100}) {  // one of so many levels is in the node
        constexpr std::int32_t kLargest = 1;
        std::vector<std::int32_t> expected(static_cast<std::size_t>(levels) + 1, kLargest);
        std::vector<FlatTree::LevelRange> ranges;
        for (std::int32_t level = levels - 1; level >= 0; --level) {
          if (random() % static_cast<unsigned>(known) != 0) continue;
          const auto child = static_cast<std::int32_t>(1 + random() % static_cast<unsigned>(children));
          ranges.push_back({level, level + 1, child});
          expected[static_cast<std::size_t>(level)] = child;
        }
        FlatTree tree;
        tree.AddSplit(0, kLargest, ranges, static_cast<std::size_t>(levels));
        AddLeaves(children, tree);
        Rows rows;
        for (int level = 0; level <= levels; ++level) rows.values.push_back(level);
        EXPECT_EQ(rows.In(tree), expected) << levels << ' ' << children << ' ' << known;
      }
    }
  }
}

TEST(FlatTreeTest, UnknownIntervalsFollowTheNearestOneOrTheLargestChild) {
  std::vector<FlatTree::LevelRange> ranges{{5, 7, 1}, {2, 3, 2}};
  FlatTree tree;
  tree.AddSplit(0, 1, ranges, 9, true);
  AddLeaves(2, tree);
  EXPECT_THAT((Rows{{0, 1, 2, 3, 4, 5, 6, 7, 8}}.In(tree)), testing::ElementsAre(2, 2, 2, 1, 1, 1, 1, 1, 1));
}

TEST(FlatTreeTest, WalksToLeavesOfAnyDepth) {
  FlatTree tree;  // 0, 1, 2 and 3 are split off one after the other
  for (std::int32_t i = 0; i < 4; ++i) {
    tree.AddSplit(0, 0, std::vector<FlatTree::Branch>{{FlatTree::kLowest, 2 * i + 1}, {i + 1.0, 2 * i + 2}});
    tree.AddLeaf();
  }
  tree.AddLeaf();
  EXPECT_THAT((Rows{{3, 0, 9, 1, 2, 0}}.In(tree)), testing::ElementsAre(7, 1, 8, 3, 5, 1));
}

}  // namespace
}  // namespace zolt
