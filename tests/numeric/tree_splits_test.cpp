#include "numeric/trees/splits.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace zolt {
namespace {

using testing::ElementsAreArray;

// Levels with equal numbers of rows, where the initial clusters depend on the order in a heap. The expected
// branches are from an independent exhaustive search.
TEST(ClassSplits, StartWithTheLastOfEqualLevelsInAHeap) {
  struct Case {
    std::vector<double> rows;  // by three classes
    std::vector<std::int32_t> branchOf;
  };
  for (const auto& [rows, branchOf] :
       {Case{{11, 0, 1, 0, 0, 0, 0, 4, 6, 9, 3, 0, 6, 5, 1, 2, 5, 5, 0, 0, 0}, {0, -1, 1, 0, 1, 1, -1}},
        Case{{3, 4, 5, 12, 0, 0, 8, 3, 1, 8, 2, 0, 9, 1, 2, 10, 0, 0, 9, 0, 1}, {0, 1, 1, 1, 1, 1, 1}},
        Case{{4, 4, 4, 0, 0, 0, 8, 2, 2, 0, 0, 0, 2, 5, 3, 1, 1, 10, 5, 5, 0}, {0, -1, 1, -1, 0, 0, 1}}}) {
    const Branching found = FindClassSplit({.rows = {3, rows}, .isOrdered = true}, {});
    EXPECT_EQ(found.branches, 2);
    EXPECT_THAT(found.branchOf, ElementsAreArray(branchOf));
  }
}

// Too many levels for an exhaustive search: 4 blocks of 5 equal ones.
TEST(ManyLevels, AreSplitWhereTheTargetChanges) {
  constexpr std::size_t kBlocks = 4, kLevels = 5;
  std::vector<double> classes, sums;
  std::vector<std::int32_t> blocks;
  double between = 0, all = 0, sum = 0;
  for (std::size_t block = 0; block < kBlocks; ++block) {
    const double rows = 10 + 2 * static_cast<double>(block), mean = block % 2 == 0 ? 1 : 6 + rows;
    for (std::size_t i = 0; i < kLevels; ++i) {
      const bool isFirst = block % 2 == 0;
      classes.insert(classes.end(), {isFirst ? rows : 0, isFirst ? 0 : rows});
      sums.insert(sums.end(), {rows, rows * mean, rows * mean * mean});
      blocks.push_back(static_cast<std::int32_t>(block));
      all += rows, sum += rows * mean, between += rows * mean * mean;
    }
  }
  between -= sum * sum / all;
  const SplitRules rules{.mostBranches = kBlocks, .byGainAlone = true, .triesAll = true};
  const Branching ofClasses = FindClassSplit({.rows = {2, classes}, .isOrdered = true}, rules),
                  ofMeans = FindMeanSplit({.rows = {3, sums}, .isOrdered = true}, rules);
  EXPECT_NEAR(ofClasses.merit.gain, -(60 * std::log2(60.0 / 130) + 70 * std::log2(70.0 / 130)) / 130, 1e-12);
  EXPECT_NEAR(ofMeans.merit.gain, between, 1e-9 * between);
  for (const Branching& found : {ofClasses, ofMeans}) {
    ASSERT_EQ(found.branches, 4);
    std::vector<std::int32_t> ofBlock;
    for (std::size_t i = 0; i < kBlocks; ++i) ofBlock.push_back(found.branchOf[i * kLevels]);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      EXPECT_EQ(found.branchOf[i], ofBlock[static_cast<std::size_t>(blocks[i])]) << i;
    }
  }
}

// For numbers and two classes, the best division of all follows the order of the means or shares.
TEST(SortedTexts, HaveTheBestDivisionIntoTwo) {
  std::mt19937 random(5);
  const auto below = [&](unsigned count) { return static_cast<double>(random() % count); };
  const SplitRules all{.leastRows = 3, .isStrict = true, .byGainAlone = true, .triesAll = true};
  SplitRules sorted = all;
  sorted.sortsTexts = true;
  for (int i = 0; i < 200; ++i) {
    std::vector<double> classes, sums;
    for (int level = 0; level < 10; ++level) {
      const double rows = below(6), mean = below(20);
      sums.insert(sums.end(), {rows, rows * mean, rows * mean * mean});
      classes.insert(classes.end(), {below(5), below(5) * (level % 2)});
    }
    for (const bool areClasses : {false, true}) {
      const auto find = areClasses ? FindClassSplit : FindMeanSplit;
      const SplitColumn column{.rows = {areClasses ? std::size_t{2} : 3, areClasses ? classes : sums}};
      const Branching best = find(column, all), found = find(column, sorted);
      ASSERT_EQ(found.branches, best.branches);
      ASSERT_NEAR(found.merit.gain, best.merit.gain, 1e-9 * best.merit.gain);
      if (found.branches < 2) continue;
      for (std::size_t level = 0; level < found.branchOf.size(); ++level) {
        ASSERT_EQ(found.branchOf[level] < 0, best.branchOf[level] < 0) << "levels without rows";
      }
    }
  }
}

}  // namespace
}  // namespace zolt
