#include "numeric/statistics/summary_stats.h"
#include "numeric/statistics/twelve_bins.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "host/api/missing.h"
#include "tests/numeric/nist_univariate.h"

namespace zolt {
namespace {

using Values = std::vector<double>;

// Returns the number of decimal digits that agree.
double Digits(double found, double certified) {
  return found == certified ? 15 : -std::log10(std::abs(found - certified) / std::abs(certified));
}

TEST(SummaryStatsTest, MatchesCertifiedValuesForAnySplit) {
  for (const nist::DataSet& set : nist::kUnivariate) {
    for (const std::size_t part : {1, 3, 100, 256, 5000}) {
      SummaryStats total, oneByOne;
      for (std::size_t begin = 0; begin < set.values.size(); begin += part) {
        SummaryStats chunk;
        chunk.Add(std::span(set.values).subspan(begin, std::min(part, set.values.size() - begin)));
        total.Merge(chunk);
      }
      for (const double value : set.values) oneByOne.Add(value);
      for (const SummaryStats& stats : {total, oneByOne}) {
        const SimpleStats found = FinishSimpleStats(stats);
        EXPECT_EQ(found.n, static_cast<double>(set.values.size()));
        EXPECT_GE(Digits(found.mean, set.mean), 14.5) << set.name << " by " << part;
        EXPECT_GE(Digits(found.std, set.std), set.stdDigits) << set.name << " by " << part;
      }
    }
  }
}

SimpleStats Summarize(const Values& values) {
  SummaryStats many, single;
  many.Add(values);
  for (const double value : values) single.Add(value);
  const SimpleStats result = FinishSimpleStats(many), same = FinishSimpleStats(single);
  for (std::size_t i = 0; i < sizeof result / sizeof(double); ++i) {
    const double a = (&result.n)[i], b = (&same.n)[i];
    EXPECT_TRUE(IsMissing(a) ? IsMissing(b) : std::abs(a - b) <= std::abs(a) * 1e-12) << a << ' ' << b;
  }
  return result;
}

TEST(SummaryStatsTest, SkipsMissingValuesAndDerivesAllStatistics) {
  const SimpleStats found = Summarize({1, 2, MissingOfRank(5), 3, 4});
  EXPECT_EQ(found.n, 4);
  EXPECT_EQ(found.nMiss, 1);
  EXPECT_EQ(found.min, 1);
  EXPECT_EQ(found.max, 4);
  EXPECT_EQ(found.sum, 10);
  EXPECT_EQ(found.mean, 2.5);
  EXPECT_EQ(found.uss, 30);
  EXPECT_EQ(found.css, 5);
  EXPECT_NEAR(found.var, 1.666667, 1e-6);
  EXPECT_NEAR(found.std, 1.290994, 1e-6);
  EXPECT_NEAR(found.stdErr, 0.645497, 1e-6);
  EXPECT_NEAR(found.cv, 51.639778, 1e-6);
  EXPECT_NEAR(found.t, 3.872983, 1e-6);
}

TEST(SummaryStatsTest, FindsExtremesOfInfiniteValues) {
  for (const double value : {INFINITY, -INFINITY}) {
    SummaryStats one, many;
    one.Add(value);
    many.Add(Values(20, value));
    for (const SummaryStats& stats : {one, many}) {
      EXPECT_EQ(stats.min, value);
      EXPECT_EQ(stats.max, value);
    }
  }
}

TEST(SummaryStatsTest, ReturnsMissingValuesForUndefinedStatistics) {
  const auto isMissing = [](double value) { return std::bit_cast<std::uint64_t>(value) == kMissingBits; };
  for (const Values& values : {Values(), Values(300, kMissing)}) {
    const SimpleStats found = Summarize(values);
    EXPECT_EQ(found.n + found.nMiss, static_cast<double>(values.size()));
    for (const double* value = &found.min; value != &found.t + 1; ++value) EXPECT_TRUE(isMissing(*value));
  }
  for (const Values& values : {Values{1, 2e154}, Values{1, 1, 1, 1, 2e154}, Values{1, 3, INFINITY}}) {
    const SimpleStats found = Summarize(values);
    const bool isFinite = std::isfinite(values.back());
    EXPECT_EQ(found.min, 1);
    for (const double value : {found.max, found.sum, found.mean}) EXPECT_NE(isMissing(value), isFinite);
    for (const double value : {found.uss, found.css, found.std, found.t}) EXPECT_TRUE(isMissing(value));
  }
  const SimpleStats one = Summarize({-7});
  EXPECT_EQ(one.mean, -7);
  EXPECT_EQ(one.uss, 49);
  EXPECT_EQ(one.css, 0);
  for (const double value : {one.std, one.stdErr, one.var, one.cv, one.t}) EXPECT_TRUE(isMissing(value));
  // A rounding error of the mean must not look like variance.
  const SimpleStats same = Summarize(Values(1000, 0.1));
  EXPECT_EQ(same.std, 0);
  EXPECT_EQ(same.cv, 0);
  EXPECT_TRUE(isMissing(same.t));
  EXPECT_EQ(Summarize({1e15 + 1, 1e15 + 3}).var, 2);
}

TEST(SummaryStatsTest, HasNoCoefficientOfVariationForAMeanOfZero) {
  for (double x = 1; x < 200; ++x) {
    SummaryStats all;
    for (const Values& part : {Values{100, 3, x}, Values{7}, Values{-x, -100, 2}, Values{-12}}) {
      SummaryStats its;
      for (const double value : part) its.Add(value);
      all.Merge(its);
    }
    const SimpleStats stats = FinishSimpleStats(all);
    EXPECT_EQ(stats.mean, 0) << x;
    EXPECT_TRUE(IsMissing(stats.cv)) << x;
  }
}

TEST(SummaryStatsTest, HasAMeanIndependentOfOrder) {
  Values values{1.5e308, 0, 0, 0, 0};
  do {
    EXPECT_EQ(Summarize(values).mean, 3e307);
  } while (std::ranges::prev_permutation(values).found);
}

TEST(SummaryStatsTest, AddsBatchesLikeSingleValues) {
  const Values values{3, kMissing, 0.1, -2.5, INFINITY, 7e100, 0.1, 1e-300, 3, MissingOfRank(2), -0.0};
  const std::vector<std::uint32_t> places{0, 1, 2, 0, 3, 1, 2, SummaryStats::kNoPlace, 1, 2, 1};
  constexpr std::size_t kStep = 2;
  std::vector<SummaryStats> together(4 * kStep), alone = together;
  SummaryStats::AddEach(values, places.data(), &together[1], kStep);
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (places[i] != SummaryStats::kNoPlace) alone[places[i] * kStep + 1].Add(values[i]);
  }
  EXPECT_EQ(std::memcmp(together.data(), alone.data(), together.size() * sizeof(SummaryStats)), 0);
  const SimpleStats second = FinishSimpleStats(together[3]), other = FinishSimpleStats(together[2]);
  EXPECT_EQ(second.n, 3);
  EXPECT_EQ(second.nMiss, 1);
  EXPECT_EQ(second.max, 7e100);
  EXPECT_EQ(other.n + other.nMiss, 0);
}

TEST(TwelveBinsTest, CountsValuesWithInfiniteDistances) {
  TwelveBins bins = TwelveBins::Between(-INFINITY, INFINITY);
  bins.Add(Values{-INFINITY, 0, INFINITY});
  EXPECT_EQ(bins.counts.back(), 3);
}

}  // namespace
}  // namespace zolt
