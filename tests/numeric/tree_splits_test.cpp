/*
 * Checks the search for the best division of the levels of a column into branches, for a target of
 * classes and for a numeric one. Levels are passed as rows of sums: counts of each class, or the
 * number of rows, the sum of the target and that of its squares. The result gives a branch for
 * each level, -1 for one without rows, and the gain. Expected gains come from fixed examples, a
 * closed formula, an exhaustive search by the same functions, or a separate slow implementation of
 * smoothed means, on random data from fixed seeds.
 */
#include "numeric/trees/splits.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>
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
  // Each case has 21 counts, thus 7 levels of 3 classes. In the first, the levels have 12, 0, 10,
  // 12, 12, 12 and 0 rows, so levels 1 and 6 get -1. Branches need not be runs of neighbours:
  // levels 0 and 3 share branch 0 while level 2 between them is in branch 1.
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
    // The blocks have 10, 12, 14 and 16 rows per level and means 1, 18, 1 and 22. Neighbouring
    // blocks differ, but blocks 0 and 2 agree in class and mean.
    const double rows = 10 + 2 * static_cast<double>(block), mean = block % 2 == 0 ? 1 : 6 + rows;
    for (std::size_t i = 0; i < kLevels; ++i) {
      const bool isFirst = block % 2 == 0;
      classes.insert(classes.end(), {isFirst ? rows : 0, isFirst ? 0 : rows});
      // The sum of squares is that of rows which all equal the mean, so there is no variation
      // within a level.
      sums.insert(sums.end(), {rows, rows * mean, rows * mean * mean});
      blocks.push_back(static_cast<std::int32_t>(block));
      all += rows, sum += rows * mean, between += rows * mean * mean;
    }
  }
  // Now the sum of squares around the overall mean. A division that separates the different means
  // must gain all of it.
  between -= sum * sum / all;
  const SplitRules rules{.mostBranches = kBlocks, .byGainAlone = true, .triesAll = true};
  const Branching ofClasses = FindClassSplit({.rows = {2, classes}, .isOrdered = true}, rules),
                  ofMeans = FindMeanSplit({.rows = {3, sums}, .isOrdered = true}, rules);
  // The classes have 5 * (10 + 14) = 120 and 5 * (12 + 16) = 140 rows, in the proportion 60 to 70.
  // Pure branches gain the whole entropy.
  EXPECT_NEAR(ofClasses.merit.gain, -(60 * std::log2(60.0 / 130) + 70 * std::log2(70.0 / 130)) / 130, 1e-12);
  EXPECT_NEAR(ofMeans.merit.gain, between, 1e-9 * between);
  for (const Branching& found : {ofClasses, ofMeans}) {
    // Four branches are expected even for classes, where two would already be pure.
    ASSERT_EQ(found.branches, 4);
    std::vector<std::int32_t> ofBlock;
    for (std::size_t i = 0; i < kBlocks; ++i) ofBlock.push_back(found.branchOf[i * kLevels]);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      // Compared with the first level of the block, so the test does not depend on how branches
      // are numbered.
      EXPECT_EQ(found.branchOf[i], ofBlock[static_cast<std::size_t>(blocks[i])]) << i;
    }
  }
}

// For numbers and two classes, the best division of all follows the order of the means or shares.
TEST(SortedTexts, HaveTheBestDivisionIntoTwo) {
  std::mt19937 random(5);
  const auto below = [&](unsigned count) { return static_cast<double>(random() % count); };
  // The reference tries all divisions, which 10 levels still permit. The copy below differs only
  // in sorting the levels first.
  const SplitRules all{.leastRows = 3, .isStrict = true, .byGainAlone = true, .triesAll = true};
  SplitRules sorted = all;
  sorted.sortsTexts = true;
  for (int i = 0; i < 200; ++i) {
    std::vector<double> classes, sums;
    for (int level = 0; level < 10; ++level) {
      const double rows = below(6), mean = below(20);
      sums.insert(sums.end(), {rows, rows * mean, rows * mean * mean});
      // The second class occurs only in odd levels, but the number is drawn for even ones too.
      classes.insert(classes.end(), {below(5), below(5) * (level % 2)});
    }
    for (const bool areClasses : {false, true}) {
      const auto find = areClasses ? FindClassSplit : FindMeanSplit;
      const SplitColumn column{.rows = {areClasses ? std::size_t{2} : 3, areClasses ? classes : sums}};
      const Branching best = find(column, all), found = find(column, sorted);
      ASSERT_EQ(found.branches, best.branches);
      // Only gains are compared, because different divisions can be equally good. The tolerance is
      // relative, so a gain of 0 must be met exactly.
      ASSERT_NEAR(found.merit.gain, best.merit.gain, 1e-9 * best.merit.gain);
      if (found.branches < 2) continue;
      for (std::size_t level = 0; level < found.branchOf.size(); ++level) {
        ASSERT_EQ(found.branchOf[level] < 0, best.branchOf[level] < 0) << "levels without rows";
      }
    }
  }
}

// The best division by the definition of smoothed means. The sums of a text are its rows of each class, or
// the number of its rows, the sum of the target and that of its squares.
class SmoothedDivision {
 public:
  // Estimates the variance within and between texts, then draws each text towards the overall mean
  // as if it had some additional average rows. The texts are kept by reference and must outlive
  // the object. There must be at least one, and each needs rows, since its count is a divisor.
  SmoothedDivision(const std::vector<std::vector<double>>& itsTexts, bool areTheyClasses)
      : texts(itsTexts), areClasses(areTheyClasses) {
    std::vector<double> all(texts[0].size());
    for (const std::vector<double>& text : texts) {
      for (std::size_t i = 0; i < all.size(); ++i) all[i] += text[i];
    }
    const double rows = RowsOf(all), levels = static_cast<double>(texts.size());
    double within = 0, between = 0, squares = 0;
    for (std::size_t i = areClasses ? 0 : 1; i < (areClasses ? all.size() : 2); ++i) {
      between -= all[i] * all[i] / rows;
      for (const std::vector<double>& text : texts) {
        const double square = text[i] * text[i] / RowsOf(text);
        // For classes, the value of a row is 0 or 1 and equals its square, so the count also
        // serves as the sum of squares.
        within += (areClasses ? text[i] : text[2]) - square;
        between += square;
      }
    }
    for (const std::vector<double>& text : texts) squares += RowsOf(text) * RowsOf(text);
    const double ofRows = within / (rows - levels),
                 ofTexts = (between - (levels - 1) * ofRows) / (rows - squares / rows);
    // Leaves the sorted list empty, so that BestGain returns 0. This happens if each text has a
    // single row, which leaves nothing to estimate the variance within texts, or if the texts
    // hardly differ. The negated comparison also catches NaN.
    if (rows == levels || !(ofTexts > 0) || ofRows > 1e6 * ofTexts) return;
    const double added = ofRows / ofTexts + 2;
    const auto largest = areClasses ? std::ranges::max_element(all) - all.begin() : 1;
    std::vector<std::pair<double, std::size_t>> order;
    for (std::size_t i = 0; i < texts.size(); ++i) {
      std::vector<double>& its = smoothed.emplace_back();
      const double count = RowsOf(texts[i]);
      for (std::size_t k = 0; k < all.size(); ++k) {
        // The number of rows is preserved, only the mean moves. With 1 row of value 10, an overall
        // mean of 2 and 3 added rows, the sum becomes 1 * (10 + 3 * 2) / 4 = 4.
        its.push_back(count * (texts[i][k] + added * all[k] / rows) / (count + added));
      }
      // Texts are ordered by their smoothed mean, or by their share of the most frequent class;
      // equal ones stay in the order of their index.
      order.emplace_back(its[static_cast<std::size_t>(largest)] / count, i);
    }
    std::ranges::sort(order);
    for (const auto& [mean, text] : order) sorted.push_back(text);
  }

  // Returns 0 if no division qualifies.
  double BestGain(double leastRows) const {
    double best = 0;
    for (std::size_t first = 1; first < sorted.size(); ++first) {
      const std::span<const std::size_t> low = std::span(sorted).first(first),
                                         high = std::span(sorted).subspan(first);
      const double gain = GainOf(smoothed, low, high);
      const auto isLarge = [&](std::span<const std::size_t> branch) {
        return RowsOf(SumOf(texts, branch)) >= leastRows;
      };
      // Both branches need enough rows, and smoothing must leave at least a quarter of the plain
      // gain. A plain gain of 40 thus requires a smoothed one of 10, otherwise the division rests
      // mostly on chance.
      if (isLarge(low) && isLarge(high) && gain >= GainOf(texts, low, high) / 4) best = std::max(best, gain);
    }
    return best;
  }

 private:
  using Sums = std::vector<std::vector<double>>;

  double RowsOf(const std::vector<double>& sums) const {
    return areClasses ? std::accumulate(sums.begin(), sums.end(), 0.0) : sums[0];
  }
  static std::vector<double> SumOf(const Sums& sums, std::span<const std::size_t> branch) {
    std::vector<double> all(sums[0].size());
    for (const std::size_t text : branch) {
      for (std::size_t i = 0; i < all.size(); ++i) all[i] += sums[text][i];
    }
    return all;
  }
  // The sum of squares between groups, or minus the entropy of a group.
  double OrderOf(const std::vector<double>& sums) const {
    const double rows = RowsOf(sums);
    if (!areClasses) return sums[1] * sums[1] / rows;
    double order = 0;
    // A count of 0 contributes nothing; its logarithm would turn the sum into NaN. Counts {2, 2}
    // give 2 * -1 + 2 * -1 = -4, which is still multiplied by the rows, so GainOf divides by them.
    for (const double count : sums) order += count > 0 ? count * std::log2(count / rows) : 0;
    return order;
  }
  double GainOf(const Sums& sums, std::span<const std::size_t> low, std::span<const std::size_t> high) const {
    // The sorted list holds all texts, so the last term belongs to the undivided whole. For
    // numbers, 2 rows with sum 2 and 2 with sum 10 gain 4/2 + 100/2 - 144/4 = 16.
    const double gain = OrderOf(SumOf(sums, low)) + OrderOf(SumOf(sums, high)) - OrderOf(SumOf(sums, sorted));
    return areClasses ? gain / RowsOf(SumOf(sums, sorted)) : gain;
  }

  const Sums& texts;
  const bool areClasses;
  Sums smoothed;
  std::vector<std::size_t> sorted;
};

// Texts that determine the target, others without influence, and those with a row each.
TEST(SmoothedTexts, HaveTheBestReliableDivision) {
  std::mt19937 random(8);
  const auto below = [&](unsigned count) { return static_cast<double>(random() % count); };
  int smoothed = 0, plain = 0;
  for (unsigned i = 0; i < 600; ++i) {
    const bool areClasses = i % 2 == 0;
    const std::size_t width = i % 4 == 0 ? 2 : 3;
    // If i is a multiple of 7, each text has one row, and if it is one of 5, the texts have no
    // influence. Such cases lead to the plain search.
    const unsigned most = 1 + i % 7, influence = i % 5;  // rows of a text; of the texts
    std::vector<std::vector<double>> texts(16 + random() % 30, std::vector<double>(width));
    std::vector<double> all;
    for (std::vector<double>& text : texts) {
      const double mean = below(10) * influence;
      for (unsigned row = random() % most + 1; row-- > 0;) {
        const double y = mean + below(9);
        if (areClasses) {
          ++text[std::min(static_cast<std::size_t>(y / 9), width - 1)];
        } else {
          // The list is built from the old values before it is assigned, so the three sums advance
          // together.
          text = {text[0] + 1, text[1] + y, text[2] + y * y};
        }
      }
      all.insert(all.end(), text.begin(), text.end());
      // Every odd level is therefore empty in the column, while the reference only gets the texts
      // with rows.
      all.insert(all.end(), width, 0);  // a text without rows
    }
    const SplitRules today{
        .leastRows = 1.0 + i % 3 * 10, .isStrict = true, .byGainAlone = true, .triesAll = true};
    SplitRules rules = today;
    rules.smoothsTexts = true;
    const auto find = areClasses ? FindClassSplit : FindMeanSplit;
    const SplitColumn column{.rows = {width, all}, .text = [](std::size_t) { return std::string_view(); }};
    const Branching found = find(column, rules);
    const double best = SmoothedDivision(texts, areClasses).BestGain(rules.leastRows);
    if (best == 0) {
      ++plain;
      // Where no smoothed division qualifies, the result must be the same as with smoothing turned
      // off.
      EXPECT_EQ(found.branchOf, find(column, today).branchOf) << i;
      continue;
    }
    ++smoothed;
    ASSERT_EQ(found.branches, 2);
    ASSERT_NEAR(found.merit.gain, best, 1e-9 * best) << i;
    for (std::size_t level = 0; level < found.branchOf.size(); ++level) {
      ASSERT_EQ(found.branchOf[level] < 0, level % 2 == 1) << "texts without rows";
    }
  }
  // Makes sure that the random cases reach both branches of the loop often enough to mean
  // something.
  EXPECT_GT(smoothed, 200);
  EXPECT_GT(plain, 100);
}

}  // namespace
}  // namespace zolt
