/*
 * Checks how BinByClass joins small bins into larger ones, using tables of class counts small
 * enough to verify by hand and seeded random ones. The counts are flat, bin after bin, with one
 * number per class. The result lists the first small bin of each joined bin, so it starts with 0,
 * and a lone 0 means that nothing was cut. Tests with two classes go through CutsOf, which can
 * also scale the counts; those with more call BinByClass directly.
 */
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

// The proportion of the two classes is reversed from the first small bin to the last.
const std::vector<double> kTurning{9, 1, 8, 2, 5, 5, 2, 8, 1, 9};

TEST(ClassBinsTest, MergesSimilarNeighbours) {
  // The outer pairs merge first, with a chi-square of 0.39 each. Then 17:3 against 5:5 gives 4.18,
  // above the 5% limit of 3.84, so the middle bin stays.
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::ChiMerge}), ElementsAre(0, 2, 3));
  EXPECT_THAT(CutsOf({5, 0, 4, 1, 0, 5, 1, 4}, {ClassBinning::ChiMerge}), ElementsAre(0, 2));
  // Both remaining cuts have the same statistic, 4.18, and the earlier one is dropped.
  EXPECT_THAT(CutsOf(kTurning, {.method = ClassBinning::ChiMerge, .most = 2}), ElementsAre(0, 3));
  EXPECT_THAT(CutsOf(kTurning, {.method = ClassBinning::ChiMerge, .least = 4}), ElementsAre(0, 2, 3, 4));
}

TEST(ClassBinsTest, CutsWhereItShortensTheDescription) {
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::Mdlp}), ElementsAre(0, 2));
  // The proportions are unchanged, but ten times the rows pay for a second cut.
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::Mdlp}, 10), ElementsAre(0, 2, 3));
  EXPECT_THAT(CutsOf(kTurning, {.method = ClassBinning::Mdlp, .most = 2}, 10), ElementsAre(0, 2));
  EXPECT_THAT(CutsOf(kTurning, {ClassBinning::ChiSplit}), ElementsAre(0, 2, 3));
}

// Just below and above the criterion published by Fayyad and Irani.
TEST(ClassBinsTest, CutsByThePublishedCriterion) {
  // In bits over all rows, the cut gains 7.99 here but costs 8.09. In the next case it gains 3.61
  // and costs 3.36.
  EXPECT_THAT(CutsOf({18, 0, 2, 3}, {ClassBinning::Mdlp}), ElementsAre(0));
  EXPECT_THAT(CutsOf({4, 0, 0, 1}, {ClassBinning::Mdlp}), ElementsAre(0, 1));
}

TEST(ClassBinsTest, IgnoresClassesWithoutRows) {
  // These are the counts of kTurning with an empty third class. Counting that class would raise
  // the 5% limit from 3.84 to 5.99, above the 4.18 that keeps the middle bin apart.
  const std::vector<double> counts{9, 1, 0, 8, 2, 0, 5, 5, 0, 2, 8, 0, 1, 9, 0};
  for (const auto method : {ClassBinning::ChiMerge, ClassBinning::ChiSplit}) {
    EXPECT_EQ(BinByClass(counts, 3, {method}), CutsOf(kTurning, {method}));
  }
}

// R: chisq.test(rbind(c(6, 1), c(2, 5)), correct = FALSE) is 4.667, which is significant at the 5% level for
// two classes but not for three.
TEST(ClassBinsTest, TestsPairsByTheClassesTheyContain) {
  const std::vector<double> counts{6, 1, 0, 2, 5, 0, 0, 0, 9};
  EXPECT_THAT(BinByClass(counts, 3, {ClassBinning::ChiMerge}), ElementsAre(0, 2));
  EXPECT_THAT(BinByClass(counts, 3, {ClassBinning::EChi2}), ElementsAre(0, 1, 2));
  // At the 1% level the limit for two classes is 6.63, so 4.667 no longer separates the first two
  // bins.
  EXPECT_THAT(BinByClass(counts, 3, {.method = ClassBinning::EChi2, .significance = 0.01}),
              ElementsAre(0, 2));
  EXPECT_THAT(BinByClass(counts, 3, {.method = ClassBinning::EChi2, .most = 2}), ElementsAre(0, 2));
}

// Boullé's guarantee: a column without information has one bin, except in 5% of cases.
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
    // Swapping the classes from bin 30 on turns noise into a real change there, from about 30% to
    // 70%. It must follow the check for wrong cuts.
    for (std::size_t bin = 30; bin < 50; ++bin) std::swap(counts[2 * bin], counts[2 * bin + 1]);
    const std::vector<std::size_t> cuts = CutsOf(counts, rules);
    found += std::ranges::count(cuts, 30u) == 1;
  }
  EXPECT_GE(found, kTries * 9 / 10);
  // 5% of the tries is 20, with a standard deviation of about 4.4, so 12 more leaves room for
  // chance.
  EXPECT_LE(wrong, kTries / 20 + 12);
}

TEST(ClassBinsTest, KeepsProportionsMonotone) {
  // The first class has shares of 0.1, 0.3, 0.2, 0.6, 0.5 and 0.9. Joining the pairs that fall
  // gives 0.1, 0.25, 0.55 and 0.9.
  const std::vector<double> rising{10, 90, 30, 70, 20, 80, 60, 40, 50, 50, 90, 10};
  std::vector<double> falling(rising);
  for (std::size_t i = 0; i < falling.size(); i += 2) std::swap(falling[i], falling[i + 1]);
  for (const std::vector<double>& counts : {rising, falling}) {
    EXPECT_THAT(CutsOf(counts, {ClassBinning::Monotone}), ElementsAre(0, 1, 3, 5));
    EXPECT_THAT(CutsOf(counts, {.method = ClassBinning::Monotone, .most = 3}), ElementsAre(0, 3, 5));
  }
  // Monotone for the second class only.
  const std::vector<double> three{40, 10, 50, 0, 30, 70, 80, 20, 0, 0, 60, 40};
  EXPECT_THAT(BinByClass(three, 3, {.method = ClassBinning::Monotone, .event = 1}), ElementsAre(0, 1, 3));
}

TEST(ClassBinsTest, GrowsTreesByGain) {
  const ClassBinning rules{.method = ClassBinning::Tree, .mostOfTree = 2, .byRatio = false};
  EXPECT_THAT(CutsOf({4, 0, 0, 4, 0, 4}, rules), ElementsAre(0, 1));
  EXPECT_THAT(CutsOf({2, 2, 1, 1, 4, 4}, rules), ElementsAre(0));  // no cut has a gain
  // A cut between the last two bins has no gain either.
  EXPECT_THAT(CutsOf({0, 12, 1, 12, 15, 13, 14, 13, 18, 0, 17, 0},
                     {.method = ClassBinning::Tree, .mostOfTree = 6, .byRatio = false}),
              ElementsAre(0, 1, 2, 3, 4));
}

// With many classes, most have no rows in a small bin, so a sparse comparison is used.
TEST(ClassBinsTest, GrowsTheSameTreesForManyClasses) {
  constexpr std::size_t kBins = 40, kEmpty = 100;
  std::mt19937 random(1);
  for (int i = 0; i < 50; ++i) {
    std::vector<double> few, many;
    for (std::size_t bin = 0; bin < kBins; ++bin) {
      // The 100 empty classes come before the three real ones in each bin, so `many` has 103
      // counts per bin.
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

TEST(ClassBinsTest, MergesEmptyBinsWithNeighbours) {
  const std::vector<double> gaps{0, 0, 0, 0, 9, 0, 0, 0, 0, 9, 0, 0};
  // The empty bin 3 may fall on either side of the cut: here it joins bin 4, and with the tree bin
  // 2.
  EXPECT_THAT(CutsOf(gaps, {ClassBinning::ChiMerge}), ElementsAre(0, 3));
  EXPECT_THAT(CutsOf(gaps, {.method = ClassBinning::Tree}), ElementsAre(0, 4));
  EXPECT_THAT(CutsOf({0, 0, 0, 0}, {ClassBinning::Mdlp}), ElementsAre(0));
  ClassBinning rules{.method = ClassBinning::Mdlp, .least = 3};
  EXPECT_THAT(CutsOf({5, 0, 0, 0, 0, 0, 0, 5}, rules), ElementsAre(0, 1));
  rules.keepsEmpty = true;
  // Only two bins have rows, so three are reached only by letting bin 1 stand alone without any.
  EXPECT_THAT(CutsOf({5, 0, 0, 0, 0, 0, 0, 5}, rules), ElementsAre(0, 1, 2));
}

}  // namespace
}  // namespace zolt
