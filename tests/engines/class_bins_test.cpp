#include "engines/transform/class_bins.h"

#include <gmock/gmock.h>

#include <random>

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

// R: chisq.test(rbind(c(6, 1), c(2, 5)), correct = FALSE) is 4.667, which two classes reach by chance less
// often than one time in twenty, and three more often.
TEST(ClassBinsTest, JudgesPairsByTheClassesThatTheyHave) {
  const std::vector<double> counts{6, 1, 0, 2, 5, 0, 0, 0, 9};
  EXPECT_THAT(BinByClass(counts, 3, {ClassBinning::ChiMerge}), ElementsAre(0, 2));
  EXPECT_THAT(BinByClass(counts, 3, {ClassBinning::EChi2}), ElementsAre(0, 1, 2));
  EXPECT_THAT(BinByClass(counts, 3, {.method = ClassBinning::EChi2, .significance = 0.01}),
              ElementsAre(0, 2));
  EXPECT_THAT(BinByClass(counts, 3, {.method = ClassBinning::EChi2, .most = 2}), ElementsAre(0, 2));
}

// What Boulle promises: a column that tells nothing has one bin, but for one time in twenty.
TEST(ClassBinsTest, FindsNoBinsInNoise) {
  constexpr int kTries = 400;
  const ClassBinning rules{ClassBinning::Khiops};
  std::mt19937 random(1);
  std::binomial_distribution<int> first(20, 0.3);
  int wrong = 0, found = 0;
  for (int i = 0; i < kTries; ++i) {
    std::vector<double> counts;
    for (int bin = 0; bin < 50; ++bin) {
      const int ofFirst = first(random);
      counts.insert(counts.end(), {static_cast<double>(ofFirst), 20.0 - ofFirst});
    }
    wrong += CutsOf(counts, rules).size() > 1;
    for (std::size_t bin = 30; bin < 50; ++bin) std::swap(counts[2 * bin], counts[2 * bin + 1]);
    const std::vector<std::size_t> cuts = CutsOf(counts, rules);
    found += std::ranges::count(cuts, 30u) == 1;
  }
  EXPECT_GE(found, kTries * 9 / 10);
  EXPECT_LE(wrong, kTries / 20 + 12);
}

TEST(ClassBinsTest, KeepsTheOrderOfShares) {
  const std::vector<double> rising{10, 90, 30, 70, 20, 80, 60, 40, 50, 50, 90, 10};
  std::vector<double> falling(rising);
  for (std::size_t i = 0; i < falling.size(); i += 2) std::swap(falling[i], falling[i + 1]);
  for (const std::vector<double>& counts : {rising, falling}) {
    EXPECT_THAT(CutsOf(counts, {ClassBinning::Monotone}), ElementsAre(0, 1, 3, 5));
    EXPECT_THAT(CutsOf(counts, {.method = ClassBinning::Monotone, .most = 3}), ElementsAre(0, 3, 5));
  }
  // Of the second class, whatever the others do.
  const std::vector<double> three{40, 10, 50, 0, 30, 70, 80, 20, 0, 0, 60, 40};
  EXPECT_THAT(BinByClass(three, 3, {.method = ClassBinning::Monotone, .event = 1}), ElementsAre(0, 1, 3));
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

// Most of many classes have no rows in a small bin, and another way to compare its sides is faster.
TEST(ClassBinsTest, GrowsTheSameTreesForManyClasses) {
  constexpr std::size_t kBins = 40, kEmpty = 100;
  std::mt19937 random(1);
  for (int i = 0; i < 50; ++i) {
    std::vector<double> few, many;
    for (std::size_t bin = 0; bin < kBins; ++bin) {
      many.resize(many.size() + kEmpty);
      for (std::size_t j = 0; j < 3; ++j) {
        few.push_back(static_cast<double>(random() % (bin / 13 == j ? 30 : 10)));
        many.push_back(few.back());
      }
    }
    const ClassBinning rules{
        .method = ClassBinning::Tree, .mostOfTree = 2 + random() % 20, .byRatio = i % 2 == 0};
    EXPECT_EQ(BinByClass(many, 3 + kEmpty, rules), BinByClass(few, 3, rules)) << i;
  }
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
