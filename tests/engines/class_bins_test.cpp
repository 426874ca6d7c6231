#include "engines/transform/class_bins.h"

#include <gmock/gmock.h>

namespace zolt {
namespace {

using testing::ElementsAre;

std::vector<std::size_t> CutsOf(std::vector<double> counts, ClassBinning rules, double factor = 1) {
  for (double& count : counts) count *= factor;
  return BinByClass(counts, 2, rules);
}

// The two classes trade places from the first small bin to the last.
const std::vector<double> kTurning{9, 1, 8, 2, 5, 5, 2, 8, 1, 9};

TEST(ClassBinsTest, JoinsNeighboursThatAreAlike) {
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::ChiMerge}), ElementsAre(0, 2, 3));
  EXPECT_THAT(CutsOf({5, 0, 4, 1, 0, 5, 1, 4}, {ClassBinning::ChiMerge}), ElementsAre(0, 2));
  EXPECT_THAT(CutsOf(kTurning, {.method = ClassBinning::ChiMerge, .most = 2}), ElementsAre(0, 3));
  EXPECT_THAT(CutsOf(kTurning, {.method = ClassBinning::ChiMerge, .least = 4}), ElementsAre(0, 2, 3, 4));
}

TEST(ClassBinsTest, CutsWhereThatSavesMoreThanItTakesToTell) {
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::Mdlp}), ElementsAre(0, 2));
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::Mdlp}, 10), ElementsAre(0, 2, 3));
  EXPECT_THAT(CutsOf(kTurning, {.method = ClassBinning::Mdlp, .most = 2}, 10), ElementsAre(0, 2));
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::ChiSplit}), ElementsAre(0, 2, 3));
}

// Close to the criterion that Fayyad and Irani published, on either side.
TEST(ClassBinsTest, CutsWhereTheCriterionSaysSo) {
  EXPECT_THAT(CutsOf({18, 0, 2, 3}, {ClassBinning::Mdlp}), ElementsAre(0));
  EXPECT_THAT(CutsOf({4, 0, 0, 1}, {ClassBinning::Mdlp}), ElementsAre(0, 1));
}

TEST(ClassBinsTest, ClassesWithoutRowsChangeNothing) {
  const std::vector<double> counts{9, 1, 0, 8, 2, 0, 5, 5, 0, 2, 8, 0, 1, 9, 0};
  for (const auto method : {ClassBinning::ChiMerge, ClassBinning::ChiSplit}) {
    EXPECT_EQ(BinByClass(counts, 3, {method}), CutsOf(kTurning, {method}));
  }
}

TEST(ClassBinsTest, GrowsTreesByGain) {
  const ClassBinning rules{.method = ClassBinning::Tree, .mostOfTree = 2, .byRatio = false};
  EXPECT_THAT(CutsOf({4, 0, 0, 4, 0, 4}, rules), ElementsAre(0, 1));
  EXPECT_THAT(CutsOf({2, 2, 1, 1, 4, 4}, rules), ElementsAre(0));  // no cut tells anything
  // Nor does one between the last two.
  EXPECT_THAT(CutsOf({0, 12, 1, 12, 15, 13, 14, 13, 18, 0, 17, 0},
                     {.method = ClassBinning::Tree, .mostOfTree = 6, .byRatio = false}),
              ElementsAre(0, 1, 2, 3, 4));
}

TEST(ClassBinsTest, LeavesSmallBinsWithoutRowsToNeighbours) {
  const std::vector<double> gaps{0, 0, 0, 0, 9, 0, 0, 0, 0, 9, 0, 0};
  EXPECT_THAT(CutsOf(gaps, {ClassBinning::ChiMerge}), ElementsAre(0, 3));
  EXPECT_THAT(CutsOf(gaps, {.method = ClassBinning::Tree}), ElementsAre(0, 4));
  EXPECT_THAT(CutsOf({0, 0, 0, 0}, {ClassBinning::Mdlp}), ElementsAre(0));
  ClassBinning rules{.method = ClassBinning::Mdlp, .least = 3};
  EXPECT_THAT(CutsOf({5, 0, 0, 0, 0, 0, 0, 5}, rules), ElementsAre(0, 1));
  rules.keepsEmpty = true;
  EXPECT_THAT(CutsOf({5, 0, 0, 0, 0, 0, 0, 5}, rules), ElementsAre(0, 1, 2));
}

}  // namespace
}  // namespace zolt
