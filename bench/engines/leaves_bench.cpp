// Finds the leaves of rows in the trees of a forest: 100 trees with 32,768 leaves. Half of the columns have
// 100 texts. The argument is the number of rows that walk through a tree together.
#include <benchmark/benchmark.h>

#include <random>

#include "engines/trees/flat_tree.h"

namespace zolt {
namespace {

// Measures how fast FindLeaves takes a block of rows through a forest that is built once, before
// the timed loop. MakeTree draws the trees from one generator with a fixed seed, so they differ
// from each other but are the same in each run. RandomRows supplies the values. Both rely on the
// same convention: even columns contain numbers from 0 to 999, odd columns contain levels from 0
// to 99.
constexpr std::uint32_t kColumns = 8;
constexpr std::int32_t kTexts = 100, kSplits = (1 << 15) - 1;

FlatTree MakeTree(std::minstd_rand& random) {
  FlatTree tree;
  for (std::int32_t node = 0; node < kSplits; ++node) {
    const auto column = static_cast<std::uint32_t>(random() % kColumns);
    // Nodes are numbered level by level, so node n has the children 2n + 1 and 2n + 2. The last
    // split, 32,766, leads to 65,533 and 65,534.
    const std::int32_t first = 2 * node + 1;
    if (column % 2 == 0) {
      const double cut = static_cast<double>(random() % 1000);
      tree.AddSplit(column, first,
                    std::vector<FlatTree::Branch>{{FlatTree::kLowest, first}, {cut, first + 1}});
      continue;
    }
    std::vector<FlatTree::LevelRange> levels;
    for (std::int32_t level = 0; level < kTexts; ++level) {
      levels.push_back({level, level + 1, first + static_cast<std::int32_t>(random() % 2)});
    }
    tree.AddSplit(column, first, levels, kTexts);
  }
  // Follows all splits, so that the leaves get the numbers 32,767 to 65,534 that the last splits
  // refer to.
  for (std::int32_t leaf = 0; leaf <= kSplits; ++leaf) tree.AddLeaf();
  return tree;
}

struct RandomRows {
  explicit RandomRows(std::size_t count) : values(count * kColumns) {
    std::minstd_rand random(2);
    for (std::size_t i = 0; i < values.size(); ++i) {
      values[i] = static_cast<double>(random() % (i % kColumns % 2 == 0 ? 1000 : kTexts));
    }
  }
  double Value(std::size_t row, std::uint32_t column) const { return values[row * kColumns + column]; }
  bool PassMissing(std::size_t) const { return false; }

  std::vector<double> values;
};

void LeavesOfRows(benchmark::State& state) {
  std::minstd_rand random(1);
  std::vector<FlatTree> trees;
  for (int i = 0; i < 100; ++i) trees.push_back(MakeTree(random));
  const auto count = static_cast<std::size_t>(state.range(0));
  const RandomRows rows(count);
  std::vector<std::int32_t> leaves(count);
  std::vector<std::uint32_t> active;
  for (auto _ : state) {
    for (const FlatTree& tree : trees) tree.FindLeaves(rows, leaves, active);
    benchmark::DoNotOptimize(leaves.data());
  }
  // An item is one row in one tree: 256 rows make 25,600 items per iteration.
  state.SetItemsProcessed(state.iterations() * state.range(0) * static_cast<std::int64_t>(trees.size()));
}
BENCHMARK(LeavesOfRows)->Arg(1)->Arg(256)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zolt
