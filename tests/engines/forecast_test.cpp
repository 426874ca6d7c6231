#include "engines/forecast/forecast.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>

#include "engines/forecast/calendar.h"
#include "host/api/calendar.h"
#include "host/api/missing.h"
#include "tests/engines/known_series.h"

namespace zolt {
namespace {

// The expected values are from R's ets function for the same kinds of models.
TEST(ForecastTest, MatchesReferenceForecasts) {
  const Forecast flow = MakeForecast({kNile}, {.ahead = 3});
  EXPECT_EQ(flow.model, "Level");
  EXPECT_NEAR(flow.criterion, 1459.03, 0.01);
  const double limits[][2] = {{522.69, 1088.07}, {514.30, 1096.47}, {506.13, 1104.63}};
  Smoothing level({kNile}, {});
  level.Fit();
  const std::vector<double> levels = level.Continue(3).values;
  for (std::size_t i = 0; i < 3; ++i) {
    EXPECT_NEAR(levels[i], 805.38, 0.1);
    EXPECT_NEAR(flow.predicted[100 + i], 805.38, 0.5);  // models with a trend hardly disagree
    // R's limits ignore the uncertainty of the model choice and parameters, which is small for a hundred
    // values.
    const double width = (flow.upper[100 + i] - flow.lower[100 + i]) / (limits[i][1] - limits[i][0]);
    EXPECT_GT(width, 1);
    EXPECT_LT(width, 1.05);
  }

  Smoothing air({kCarbonDioxide}, {.hasTrend = true, .season = 12});
  air.Fit();
  const double n = std::size(kCarbonDioxide), parameters = static_cast<double>(air.Parameters() + 1);
  const double criterion = n * std::log(air.SumOfSquares()) + 2 * parameters * n / (n - parameters - 1);
  EXPECT_LT(criterion, 1750.8);
  EXPECT_GT(criterion, 1740);
  EXPECT_LE(MakeForecast({kCarbonDioxide}, {.season = 12}).criterion, criterion + 0.01);
  const double values[] = {365.15, 365.96, 366.77};
  const std::vector<double> ahead = air.Continue(3).values;
  for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(ahead[i], values[i], 0.1);

  const Forecast passengers = MakeForecast({kPassengers}, {.season = 12, .ahead = 12});
  EXPECT_TRUE(passengers.model.starts_with("Logarithms")) << passengers.model;
  EXPECT_LT(passengers.criterion, 1400);
}

TEST(ForecastTest, CombinesModels) {
  const std::span<const double> early = std::span(kNile).first(30);
  const Forecast flow = MakeForecast({early}, {.ahead = 10});
  EXPECT_TRUE(flow.isCombined);
  std::vector<double> last;
  for (const SmoothingShape& shape : {SmoothingShape(), {.hasTrend = true}, {true, true}}) {
    Smoothing model({early}, shape);
    model.Fit();
    last.push_back(model.Continue(10).values.back());
  }
  std::ranges::sort(last);
  EXPECT_GT(last[2] - last[0], 50);  // the models disagree
  // Their likelihoods are similar.
  EXPECT_NEAR(flow.predicted.back(), last[1], (last[2] - last[0]) / 10);
}

TEST(ForecastTest, ContinuesExactPatterns) {
  constexpr double kSeason[] = {3, 1, 4, 1.5};
  for (const double unit : {1e-9, 1.0, 1e12}) {
    std::vector<double> constant(20, 7 * unit), line, season;
    for (int i = 0; i < 20; ++i) {
      line.push_back((5 - 2 * i) * unit);
      season.push_back(kSeason[i % 4] * unit);
    }
    line[7] = season[9] = constant[3] = kMissing;
    const Forecast same = MakeForecast({constant}, {.season = 4, .ahead = 4});
    const Forecast falling = MakeForecast({line}, {.season = 4, .ahead = 4});
    const Forecast again = MakeForecast({season}, {.season = 4, .ahead = 4});
    for (int i = 20; i < 24; ++i) {
      const auto at = static_cast<std::size_t>(i);
      EXPECT_NEAR(same.predicted[at] / unit, 7, 1e-6);
      EXPECT_NEAR(same.upper[at] / unit, 7, 1e-6);
      EXPECT_NEAR(falling.predicted[at] / unit, 5 - 2 * i, 1e-4);
      EXPECT_NEAR(again.predicted[at] / unit, kSeason[i % 4], 1e-4);
    }
  }
}

TEST(ForecastTest, LimitsGrowWithMultiplicativeErrors) {
  constexpr double kMoods[] = {-0.05, 0.02, 0.06, -0.03, 0.01, -0.06, 0.05};  // relative errors of about 0.04
  std::vector<double> growing, steady;
  for (int i = 0; i < 60; ++i) {
    const double mood = kMoods[i * i % 7];
    growing.push_back((10 + 5 * i) * (1 + mood));
    steady.push_back(10 + 5 * i + 100 * mood);
  }
  const Forecast shares = MakeForecast({growing}, {.ahead = 1}), alike = MakeForecast({steady}, {.ahead = 1});
  EXPECT_GT(shares.stdErr[59], 3 * shares.stdErr[10]);
  EXPECT_EQ(alike.stdErr[59], alike.stdErr[10]);
}

// With few values the model is uncertain, which the limits must include.
TEST(ForecastTest, LimitsHaveTheirNominalCoverage) {
  constexpr std::size_t kAhead = 6, kSeries = 400;
  constexpr struct {
    std::size_t known;
    double ofLevel, ofTrend;
  } kMade[] = {{16, 1, 0}, {40, 1, 0}, {100, 0.3, 0}, {100, 0, 0}, {100, 0.5, 0.1}};
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  for (const auto& [known, ofLevel, ofTrend] : kMade) {
    double held = 0;
    for (std::size_t i = 0; i < kSeries; ++i) {
      double level = 100, trend = 0;
      std::vector<double> values;
      while (values.size() < known + kAhead) {
        const double error = normal(engine);
        values.push_back(level + trend + error);
        level += trend + ofLevel * error;
        trend += ofTrend * error;
      }
      const Forecast forecast = MakeForecast({std::span(values).first(known)}, {.ahead = kAhead});
      for (std::size_t k = known; k < values.size(); ++k) {
        held += forecast.lower[k] <= values[k] && values[k] <= forecast.upper[k];
      }
    }
    EXPECT_NEAR(held / (kSeries * kAhead), 0.95, 0.02) << known << " values, " << ofLevel << ", " << ofTrend;
  }
}

// A trend model continues such a jump, and relative to the expected value the error is huge.
TEST(ForecastTest, LimitsHandleAnOutlier) {
  for (const double last : {120.0, 200.0, 1e4}) {
    std::vector<double> values;
    for (int i = 0; i < 39; ++i) values.push_back(100 + std::cos(i * i * i));
    values.push_back(last);
    const Forecast forecast = MakeForecast({values}, {.ahead = 12});
    EXPECT_LT(forecast.upper.back() - forecast.lower.back(), 16 * (last - 100)) << last;
  }
}

// A month that has hardly begun, a peak, or a typing error.
TEST(ForecastTest, UnusualLastValuesHardlyMatter) {
  constexpr double kSeason[] = {1, 1.4, 2, 1.7, 1.2, 0.8};
  std::vector<double> level, line, negative, growth;  // the last one is fitted to logarithms
  for (int i = 0; i < 24; ++i) {
    const double error = std::cos(i * i * i);
    level.push_back(100 + error);
    line.push_back(100 + 5 * i + error);
    negative.push_back(-100 - 20 * kSeason[i % 6] + error);
    growth.push_back(50 * std::exp(0.03 * i) * kSeason[i % 6] * (1 + 0.01 * error));
  }
  for (const auto& [values, season] : {std::pair(level, 1u), {line, 1u}, {negative, 6u}, {growth, 6u}}) {
    const ForecastOptions options{.season = season, .ahead = 6};
    const Forecast usual = MakeForecast({values}, options);
    EXPECT_FALSE(usual.isLastUnusual);
    for (const double factor : {0.06, 3.0, 0.0, -1.0, 1e3, 1e12}) {
      std::vector<double> changed = values;
      changed.back() *= factor;
      const Forecast forecast = MakeForecast({changed}, options);
      EXPECT_TRUE(forecast.isLastUnusual) << factor;
      for (std::size_t i = 24; i < 30; ++i) {
        EXPECT_NEAR(forecast.predicted[i] / usual.predicted[i], 1, 0.05) << values[0] << ", " << factor;
        EXPECT_LT(forecast.upper[i] - forecast.lower[i], 2 * (usual.upper[i] - usual.lower[i]));
      }
    }
  }
}

// An outage isn't a season, but sales in December are, although the second one ends the series.
TEST(ForecastTest, SingleOutliersHardlyMatter) {
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  for (const std::size_t season : {1, 7, 12}) {
    for (const std::size_t size : {14, 24, 60}) {
      std::vector<double> values;
      for (std::size_t i = 0; i < size; ++i) values.push_back(100 + normal(engine));
      for (const double outlier : {0.0, 900.0, 1e9}) {
        values[size / 2] = outlier;
        const Forecast forecast = MakeForecast({values}, {.season = season, .ahead = 12});
        for (std::size_t i = size; i < size + 12; ++i) {
          EXPECT_NEAR(forecast.predicted[i], 100, 4) << season << ' ' << size << ' ' << outlier;
          EXPECT_LT(forecast.upper[i], 130);
        }
      }
    }
  }
  std::vector<double> sales;
  for (int i = 0; i < 24; ++i) sales.push_back((i % 12 == 11 ? 300 : 100) + normal(engine));
  EXPECT_NEAR(MakeForecast({sales}, {.season = 12, .ahead = 12}).predicted.back(), 300, 10);
  // A backup each Sunday isn't an outage, either.
  std::vector<double> load;
  for (int i = 0; i < 28 * 24; ++i) load.push_back(i % 168 == 147 ? 300 + i % 5 : 20 + i * 37 % 11);
  const Forecast week =
      MakeForecast({load}, {.season = 24, .longSeason = 168, .year = 365.25 * 24, .ahead = 168});
  EXPECT_NEAR(week.predicted[load.size() + 147], 300, 20);
  // Seasons and noise don't hide that a single 0 is one.
  const std::vector<double> orders{2050, 2262, 1813, 1445, 1762, 1461, 1556, 1431, 1427, 1554,
                                   1645, 1653, 2016, 2207, 1665, 1361, 1506, 1360, 1453, 0,
                                   1460, 1552, 1548, 1827, 1737, 1941, 1474, 1458, 1542, 1404};
  EXPECT_NEAR(MakeForecast({orders}, {.season = 12, .ahead = 12}).predicted[19 + 12], 1400, 100);
}

// Nor do some months or two weeks with few visitors, unless they come again each year, even before the first
// visitors.
TEST(ForecastTest, ClosuresHardlyMatter) {
  const struct {
    std::size_t season, size, length;
    std::vector<std::size_t> begins;
  } kCases[] = {{12, 60, 2, {15}}, {12, 36, 6, {20}},   {12, 60, 3, {15, 22}},
                {12, 60, 2, {57}}, {7, 100, 14, {40}},  {12, 30, 3, {6, 18, 30}},
                {12, 36, 3, {0}},  {7, 300, 13, {286}}, {12, 28, 7, {12}}};
  for (const auto& [season, size, length, begins] : kCases) {
    for (const double share : {0.0, 0.2}) {
      std::vector<double> visits;
      for (std::size_t i = 0; i < size + season; ++i) {
        const double angle = 2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(season);
        visits.push_back(4000 + 1200 * std::sin(angle) + 80 * std::cos(i * i));
      }
      for (const std::size_t begin : begins) {
        for (std::size_t i = begin; i < begin + length; ++i) visits[i] *= share;
      }
      const Forecast forecast =
          MakeForecast({std::span(visits).first(size)}, {.season = season, .ahead = season});
      for (std::size_t i = size; i < visits.size(); ++i)
        EXPECT_NEAR(forecast.predicted[i], visits[i], 300) << season << ' ' << begins[0] << ' ' << share;
    }
  }
}

// Nor do long dips such as that of travel since March 2020, even if values recovered slowly, or to another
// level.
TEST(ForecastTest, LongDipsHardlyMatter) {
  const struct {
    std::size_t season, size, begin, low, length;  // `low` steps before the recovery begins
    double left, after, growth;                    // of a year
  } kCases[] = {{12, 132, 62, 6, 30, 0.1, 1, 0.04}, {12, 96, 50, 12, 12, 0.4, 1, 0},
                {12, 84, 40, 3, 24, 0.3, 0.8, 0},   {12, 72, 8, 3, 12, 0.1, 1, 0},
                {4, 40, 20, 2, 8, 0.1, 1, 0.04},    {52, 52 * 8, 200, 20, 100, 0.2, 1, 0.04}};
  for (const auto& [season, size, begin, low, length, left, after, growth] : kCases) {
    std::vector<double> guests;
    for (std::size_t i = 0; i < size + season; ++i) {
      const double year = static_cast<double>(i) / static_cast<double>(season);
      const double usual = (1 + growth * year) * (1000 + 200 * std::sin(2 * std::numbers::pi * year));
      const double recovering = std::max(static_cast<double>(i) - static_cast<double>(begin + low), 0.0);
      const double recovered = std::min(recovering / static_cast<double>(length - low), 1.0);
      const double share = i < begin ? 1 : std::lerp(left, after, recovered);
      guests.push_back(usual * share + 10 * std::cos(i * i));
    }
    const Forecast year = MakeForecast({std::span(guests).first(size)}, {.season = season, .ahead = season});
    for (std::size_t i = size; i < guests.size(); ++i)
      EXPECT_NEAR(year.predicted[i] / guests[i], 1, 0.06) << season << ' ' << size << ' ' << i - size;
  }
}

// Months before a higher level aren't a dip.
TEST(ForecastTest, RaisesLast) {
  constexpr std::size_t kSize = 34;
  constexpr double kOfMonth[] = {85, 84, 102, 98, 103, 108, 113, 108, 95, 100, 94, 100};
  for (std::size_t begin = 12; begin <= 25; ++begin) {
    std::vector<double> sales;
    for (std::size_t i = 0; i < kSize + 12; ++i)
      sales.push_back(kOfMonth[i % 12] * (i < begin ? 1 : 3) + 2 * std::cos(i * i));
    const Forecast year = MakeForecast({std::span(sales).first(kSize)}, {.season = 12, .ahead = 12});
    for (std::size_t i = kSize; i < sales.size(); ++i)
      EXPECT_NEAR(year.predicted[i] / sales[i], 1, 0.1) << begin << ' ' << i;
  }
}

// Nor do two or three months of a single project.
TEST(ForecastTest, ProjectsHardlyMatter) {
  for (const std::size_t length : {2, 3}) {
    for (const std::size_t after : {1, 6, 12}) {
      std::vector<double> hours;
      for (int i = 0; i < 48; ++i) hours.push_back(100 + 8 * std::cos(i * i));
      for (double& each : std::span(hours).subspan(48 - after - length, length)) each *= 3.8;
      const Forecast year = MakeForecast({hours}, {.season = 12, .ahead = 12});
      for (const double value : std::span(year.predicted).last(12)) EXPECT_NEAR(value, 100, 10) << after;
    }
  }
}

// Values near 0 that end the series are a closure, which lasts if it has lasted for more than a month, and
// ends otherwise.
TEST(ForecastTest, OnlyLongClosuresContinue) {
  const struct {
    std::size_t season, size, length;
    double year;
    bool lasts;
  } kCases[] = {{12, 60, 2, 0, true},       {12, 30, 5, 0, true},       {12, 60, 9, 0, true},
                {52, 160, 8, 52.18, true},  {52, 160, 3, 52.18, false}, {7, 400, 40, 365.25, true},
                {7, 120, 2, 365.25, false}, {7, 120, 8, 365.25, false}};
  for (const auto& [season, size, length, year, lasts] : kCases) {
    for (const double share : {0.0, 0.005}) {
      std::vector<double> visits;
      const auto usual = [season](std::size_t i) {
        return 4000 +
               800 * std::sin(2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(season));
      };
      for (std::size_t i = 0; i < size; ++i)
        visits.push_back((usual(i) + 80 * std::cos(i * i)) * (i + length < size ? 1 : share));
      const Forecast forecast = MakeForecast({visits}, {.season = season, .year = year, .ahead = season});
      EXPECT_EQ(forecast.isLow, lasts) << season << ' ' << length;
      EXPECT_EQ(forecast.isLastUnusual, !lasts) << season << ' ' << length;
      for (std::size_t i = size; i < size + season; ++i)
        EXPECT_NEAR(forecast.predicted[i], usual(i) * (lasts ? share : 1), 300) << season << ' ' << length;
      EXPECT_NEAR(forecast.predicted[size / 2], usual(size / 2), 300);
    }
  }
  // Nor is a usual week after one of promotions a closure.
  std::vector<double> sales;
  for (int i = 0; i < 60; ++i) sales.push_back((100 + 5 * std::cos(i * i)) * (i >= 50 && i < 57 ? 2.5 : 1));
  const Forecast week = MakeForecast({sales}, {.season = 7, .year = 365.25, .ahead = 7});
  for (const double value : std::span(week.predicted).last(7)) EXPECT_NEAR(value, 100, 40);
}

// A school that is closed each summer and at Christmas, or has few guests then, will be so again until the
// day on which it opened last year.
TEST(ForecastTest, YearlyClosuresComeAgain) {
  for (const double left : {0.0, 0.1}) {
    const auto usualAt = [left](std::size_t day) {
      const std::size_t ofYear = day % 365;
      const bool isClosed = (ofYear >= 185 && ofYear < 235) || ofYear >= 355 || ofYear < 6;
      return day % 7 > 4 ? 0 : isClosed ? 300 * left : 300;
    };
    for (const std::size_t size : {820, 900, 930, 960, 1090}) {
      std::vector<double> meals;
      for (std::size_t i = 0; i < size; ++i) meals.push_back(usualAt(i) * (1 + 0.05 * std::cos(i * i)));
      const Forecast forecast = MakeForecast({meals}, {.season = 7, .year = 365, .ahead = 60});
      EXPECT_FALSE(forecast.isLow || forecast.isLastUnusual) << size;
      for (std::size_t i = size; i < size + 60; ++i)
        EXPECT_NEAR(forecast.predicted[i], usualAt(i), 20) << size << ' ' << i;
    }
  }
}

// Any other level is a new one after some days, however far it has fallen.
TEST(ForecastTest, LossesLast) {
  constexpr double kOfDay[] = {1.1, 1.1, 1.1, 1, 1, 0.8, 0.8};
  const struct {
    std::size_t season, size, length;
    double year;
  } kCases[] = {{7, 400, 25, 365.25}, {7, 400, 8, 365.25}, {7, 74, 14, 365.25}, {7, 64, 3, 365.25},
                {7, 305, 5, 365.25},  {52, 120, 6, 52.18}, {12, 51, 3, 0},      {24, 600, 40, 8766}};
  for (const auto& [season, size, length, year] : kCases) {
    for (const double share : {0.02, 0.2, 0.35, 0.6}) {
      std::vector<double> users;
      for (std::size_t i = 0; i < size; ++i)
        users.push_back((1000 * (season == 7 ? kOfDay[i % 7] : 1) + 30 * std::cos(i * i)) *
                        (i + length < size ? 1 : share));
      const Forecast forecast = MakeForecast({users}, {.season = season, .year = year, .ahead = 7});
      EXPECT_FALSE(forecast.isLow || forecast.isLastUnusual) << season << ' ' << length;
      const std::span<const double> week = std::span(forecast.predicted).last(7);
      EXPECT_NEAR(std::reduce(week.begin(), week.end()) / 7 / (1000 * share), 1, 0.1)
          << season << ' ' << size << ' ' << length << ' ' << share;
    }
  }
  // Nor does a share price rise again after a split.
  std::mt19937 engine(1);
  std::normal_distribution<> normal(1, 0.01);
  std::vector<double> prices{300};
  while (prices.size() < 250) prices.push_back(prices.back() * normal(engine));
  for (double& price : std::span(prices).last(10)) price /= 10;
  const Forecast next = MakeForecast({prices}, {.season = 7, .year = 365.25, .ahead = 7});
  EXPECT_NEAR(next.predicted.back() / prices.back(), 1, 0.1);
}

// A closure is told whenever it begins in a season: nothing is forecast if it has lasted for more than a
// month, and its end otherwise. The first value after it shows that it is over.
TEST(ForecastTest, ClosuresAreSeenInEachSeason) {
  const std::vector<double> pool{80, 120, 300, 700, 1100, 1500, 1750, 1700, 1200, 600, 200, 90},
      cafe{100, 110, 105, 120, 180, 260, 90};
  const struct {
    const std::vector<double>& season;
    std::size_t size;
    double year;
    std::vector<std::size_t> lengths;
    bool lasts;
  } kCases[] = {{pool, 72, 0, {2, 6, 14}, true},
                {cafe, 300, 365.25, {2, 7, 8, 14, 28}, false},
                {cafe, 300, 365.25, {35, 60, 100}, true}};
  for (const auto& [season, size, year, lengths, lasts] : kCases) {
    for (const std::size_t length : lengths) {
      for (std::size_t begin = 0; begin < season.size(); ++begin) {
        const auto usual = [&](std::size_t i) { return season[(begin + i) % season.size()]; };
        std::vector<double> visits(size);
        for (std::size_t i = 0; i < size - length; ++i)
          visits[i] = std::round(usual(i) * (1 + 0.05 * std::cos(i * i)));
        const ForecastOptions options{.season = season.size(), .year = year, .ahead = season.size()};
        const Forecast forecast = MakeForecast({visits}, options);
        EXPECT_EQ(forecast.isLow, lasts) << begin << ' ' << length;
        EXPECT_EQ(forecast.isLastUnusual, !lasts) << begin << ' ' << length;
        for (std::size_t i = size; i < size + season.size(); ++i)
          EXPECT_NEAR(forecast.predicted[i], lasts ? 0 : usual(i), lasts ? 0 : 20) << begin << ' ' << length;
        visits.push_back(usual(size));
        const Forecast reopened = MakeForecast({visits}, options);
        for (std::size_t i = size + 1; i < size + season.size(); ++i)
          EXPECT_NEAR(reopened.predicted[i] / usual(i), 1, 0.2) << begin << ' ' << length;
      }
    }
  }
}

// What always was the same may be a covariate that tells when a version was in use.
TEST(ForecastTest, SwitchesStayOff) {
  std::vector<double> isOld(60, 1);
  std::ranges::fill(std::span(isOld).last(9), 0);
  const ForecastOptions options{.season = 7, .year = 365.25, .ahead = 7};
  EXPECT_TRUE(MakeForecast({isOld}, options).isLow);
  EXPECT_EQ(ForecastCovariate(isOld, options).values.back(), 0);
}

// Orders that are rare, sales that fall slowly, and winters almost without guests also end with zeros.
TEST(ForecastTest, UsualZerosAreNoClosures) {
  std::vector<double> rare, falling, winters;
  for (int i = 0; i < 60; ++i) {
    rare.push_back(i % 4 == 0 && i < 50 ? 1 + i % 3 : 0);
    falling.push_back(std::max(0.0, 110.0 - 2 * i + i * 5 % 3));
    const int month = i % 12;
    winters.push_back(month < 8 ? 200 + i * 7 % 20 : month == 8 ? 40 : i < 48 ? 1 + i % 2 : 0);
  }
  for (const std::vector<double>& values : {rare, falling, winters}) {
    ASSERT_EQ(values[58] + values[59], 0);
    const Forecast forecast = MakeForecast({values}, {.season = 12, .ahead = 12});
    EXPECT_FALSE(forecast.isLow || forecast.isLastUnusual) << values[0];
  }
  EXPECT_NEAR(MakeForecast({winters}, {.season = 12, .ahead = 12}).predicted[62], 210, 15);
}

// Models with a trend would continue the fall.
TEST(ForecastTest, JumpsAreNoTrends) {
  for (const int late : {7, 10}) {
    std::vector<double> latency{117, 120, 126, 120, 113, 124, 118};
    for (int i = 0; i < late; ++i) latency.push_back(60 + 5 * std::cos(i * i));
    const Forecast week = MakeForecast({latency}, {.season = 7, .year = 365.25, .ahead = 7});
    for (const double value : std::span(week.predicted).last(7)) EXPECT_NEAR(value, 60, 10) << late;
  }
}

// Neither a jump nor noise hides the season, and the level after a jump is as certain as before.
TEST(ForecastTest, SeasonsAreSeenDespiteJumpsAndNoise) {
  constexpr std::size_t kSeries = 50;
  for (const auto& [season, size, jump] :
       {std::tuple(7u, 66u, 20), {7, 66, -20}, {12, 38, 0}, {12, 38, 20}}) {
    std::mt19937 engine(1);
    std::normal_distribution<> normal;
    double squares = 0;
    for (std::size_t series = 0; series < kSeries; ++series) {
      std::vector<double> values;
      for (std::size_t i = 0; i < size + season; ++i) {
        const double angle = 2 * std::numbers::pi * static_cast<double>(i) / season;
        values.push_back(100 + 2 * std::cos(angle) + (i < size / 3 ? 0 : jump) + normal(engine));
      }
      const ForecastOptions options{.season = season, .year = season == 7 ? 365.25 : 0, .ahead = season};
      const Forecast forecast = MakeForecast({std::span(values).first(size)}, options);
      EXPECT_NEAR(forecast.predicted[size / 3 - 1], 100, 15);
      for (std::size_t i = size; i < values.size(); ++i)
        squares += std::pow(forecast.predicted[i] - values[i], 2);
    }
    EXPECT_LT(std::sqrt(squares / (kSeries * season)), 1.35) << season << ' ' << jump;
  }
}

// A shop that has lost most of its sales also has smaller seasons. After a campaign or an outage, the level
// is the old one.
TEST(ForecastTest, SeasonsGrowWithTheLevelAndCampaignsEnd) {
  std::vector<double> shop, campaign;
  for (int i = 0; i < 72; ++i) {
    const double angle = i * std::numbers::pi / 6, noise = 1 + 0.05 * std::cos(i * i);
    shop.push_back((1000 + 300 * std::sin(angle)) * noise * (i < 36 ? 1 : 0.2));
  }
  const Forecast year = MakeForecast({std::span(shop).first(60)}, {.season = 12, .ahead = 12});
  for (std::size_t i = 60; i < shop.size(); ++i) EXPECT_NEAR(year.predicted[i], shop[i], 40) << i;
  EXPECT_NEAR(year.predicted[30], shop[30], 200);

  for (int i = 0; i < 90; ++i)
    campaign.push_back(100 + 5 * std::sin(i * i) + (i < 15 ? 0 : 400 * std::exp((15 - i) / 15.0)));
  const Forecast later = MakeForecast({campaign}, {.season = 1, .ahead = 60});
  EXPECT_NEAR(later.predicted.back(), 100, 10);

  std::vector<double> visits;
  for (int i = 0; i < 12; ++i) visits.push_back(100 + 2 * std::sin(i * i));
  for (const double value : {45, 52, 66, 76, 79, 84, 87, 99}) visits.push_back(value);
  const Forecast next = MakeForecast({visits}, {.season = 12, .ahead = 12});
  for (const double value : std::span(next.predicted).last(12)) EXPECT_NEAR(value, 97, 8);
}

// Even if the new price begins after exactly one season.
TEST(ForecastTest, NewPricesLast) {
  for (const std::size_t size : {12, 18, 24}) {
    for (std::size_t begin = 1; begin + 1 < size; ++begin) {
      std::vector<double> prices(size, 15);
      std::fill_n(prices.begin(), begin, 10);
      const Forecast forecast = MakeForecast({prices}, {.season = 12, .ahead = 12});
      for (const double price : std::span(forecast.predicted).last(12))
        EXPECT_NEAR(price, 15, 0.5) << size << ' ' << begin;
    }
  }
}

// Without so many sales in December, the best model has no season, and large errors in every December.
TEST(ForecastTest, AnUnusualDecemberKeepsItsSeason) {
  std::vector<double> sales;
  for (int i = 0; i < 48; ++i) sales.push_back((i % 12 == 11 ? 300 : 100 + i % 12) + 3 * std::cos(i * i * i));
  for (const double last : {0.0, 12.0, 110.0, 900.0}) {
    sales.back() = last;
    const Forecast forecast = MakeForecast({sales}, {.season = 12, .ahead = 12});
    EXPECT_TRUE(forecast.isLastUnusual) << last;
    EXPECT_NEAR(forecast.predicted[48], 100, 10) << last;
    EXPECT_NEAR(forecast.predicted[59], 300, 10) << last;
  }
}

// A trend would continue the last part of the season without end.
TEST(ForecastTest, OneCycleShowsItsSeason) {
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  for (const auto& [season, longSeason, size] :
       {std::tuple(4u, 1u, 6u), {12, 1, 10}, {12, 1, 12}, {12, 1, 17}, {24, 168, 24}, {52, 1, 60}}) {
    for (std::size_t first = 0; first < season; ++first) {
      std::vector<double> use, line;
      for (std::size_t i = 0; i < size + season; ++i) {
        const double angle = 2 * std::numbers::pi * static_cast<double>(first + i) / season;
        use.push_back(450 + 400 * std::cos(angle) + 10 * normal(engine));
        line.push_back(450 + 40 * static_cast<double>(i) + 10 * normal(engine));
      }
      const ForecastOptions options{.season = season, .longSeason = longSeason, .ahead = season};
      const Forecast year = MakeForecast({std::span(use).first(size)}, options);
      for (std::size_t i = size; i < use.size(); ++i) EXPECT_NEAR(year.predicted[i], use[i], 100) << size;
      if (size < 12 || longSeason > 1) continue;
      const Forecast growth = MakeForecast({std::span(line).first(size)}, options);
      EXPECT_NEAR(growth.predicted.back() / line.back(), 1, 0.1) << size;
    }
  }
}

// Such as sunspots, which have no season: neither their rise nor their fall continues.
TEST(ForecastTest, PartsOfCyclesAreNoTrends) {
  std::vector<double> spots;
  for (double angle = 0; spots.size() < 100; angle += 0.57 + 0.1 * std::sin(spots.size()))
    spots.push_back(60 - 50 * std::cos(angle));
  for (std::size_t size = 60; size <= spots.size(); ++size) {
    const Forecast forecast = MakeForecast({std::span(spots).first(size)}, {.ahead = 12});
    for (const double value : std::span(forecast.predicted).last(12)) EXPECT_NEAR(value, 60, 80) << size;
  }
}

// A year of days shows its season, too.
TEST(ForecastTest, DaysOfOneYearShowItsSeason) {
  std::vector<double> sales;
  for (int day = 0; day < 680; ++day)
    sales.push_back(100 + 40 * std::cos(day * 2 * std::numbers::pi / 365) + (day % 7 < 2 ? 20 : 0) +
                    5 * std::cos(day * day));
  const Forecast forecast =
      MakeForecast({std::span(sales).first(500)}, {.season = 7, .year = 365.2425, .ahead = 180});
  for (std::size_t day = 500; day < sales.size(); ++day)
    EXPECT_NEAR(forecast.predicted[day], sales[day], 30) << day;
}

// A model of such a season has nearly as many parameters as there are values.
TEST(ForecastTest, FewCyclesShowTheirSeason) {
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  for (const auto& [season, size] : {std::pair(4u, 8u), {7, 11}, {7, 14}, {12, 18}, {12, 24}}) {
    const auto usual = [season](std::size_t i) { return i % season < 2 ? 60 : 100; };
    std::vector<double> sales, line, jump;
    for (std::size_t i = 0; i < size; ++i) {
      sales.push_back(usual(i) + normal(engine));
      line.push_back(100 + 5 * static_cast<double>(i) + normal(engine));
      jump.push_back((i < season - 1 ? 60 : 100) + normal(engine));
    }
    if (size > 11) sales[season + 2] = kMissing;
    const Forecast forecast = MakeForecast({sales}, {.season = season, .ahead = season});
    for (std::size_t i = size; i < size + season; ++i)
      EXPECT_NEAR(forecast.predicted[i], usual(i), 5) << size;
    for (const std::vector<double>& values : {line, jump})
      EXPECT_EQ(MakeForecast({values}, {.season = season}).season, 1u) << size;
  }
}

TEST(ForecastTest, GrowingSeriesKeepTheirSeason) {
  for (const double growth : {1.02, 1 / 1.02}) {
    for (const std::size_t size : {42, 60}) {
      std::vector<double> load;
      for (std::size_t hour = 0; hour < size + 24; ++hour) {
        const auto time = static_cast<double>(hour);
        load.push_back(std::pow(growth, time) * (100 + 10 * std::sin(time / 24 * 2 * std::numbers::pi)));
      }
      const Forecast forecast = MakeForecast({std::span(load).first(size)}, {.season = 24, .ahead = 24});
      EXPECT_EQ(forecast.season, 24u);
      for (std::size_t i = size; i < load.size(); ++i)
        EXPECT_NEAR(forecast.predicted[i] / load[i], 1, 0.1) << size;
    }
  }
}

// The months that occurred twice are sometimes nearly on a line.
TEST(ForecastTest, EachMonthOfTheSeasonCanBeTheFirst) {
  for (int first = 0; first < 12; ++first) {
    std::vector<double> sales;
    for (int month = 0; month < 18; ++month)
      sales.push_back(200 + month + 20 * std::sin((first + month) / 6.0 * std::numbers::pi));
    EXPECT_EQ(MakeForecast({sales}, {.season = 12, .ahead = 12}).season, 12u) << first;
  }
}

// The jump looks like a part of the season if later steps have occurred only once, or like a yearly one.
TEST(ForecastTest, JumpsAreNotRepeated) {
  for (const auto& [size, jump, season] : {std::tuple(42, 20, 24u), {24, 12, 12u}, {25, 12, 12u}}) {
    std::vector<double> load;
    for (int i = 0; i < size; ++i)
      load.push_back((i < jump ? 100 : 170) + 8 * std::sin(2 * std::numbers::pi * i / season) + i * i % 5);
    for (const double predicted : MakeForecast({load}, {.season = season, .ahead = season}).predicted)
      EXPECT_LT(predicted, 200) << size;
  }
}

TEST(ForecastTest, LastValuesThatMayLastAreUsual) {
  const std::vector<double> kCases[] = {
      {10, 10, 10, 10, 10, 10, 10, 15},                      // a new price
      {0.3, 0.1 + 0.2, 0.3, 0.3, 0.1 + 0.2, 0.3, 0.3, 0.5},  // the same with rounding errors
      {100, 200, 400, 800, 1600, 3200, 6400, 12800},         // growth
      {100, 102, 99, 101, 103, 98, 100, 101, 150, 210},      // a new level
      {100, 102, kMissing, 99, kMissing, 101, 6},            // too few values
      {1, 2, 3, 4, 5, 6, 7, 8, 9, 10.000000001},             // a rounding error
      {0, 0, 0, 0, 0, 0, 0, 0},
  };
  for (const std::vector<double>& values : kCases) {
    EXPECT_FALSE(MakeForecast({values}, {.season = 12}).isLastUnusual) << values.back();
  }
}

// The best models have no trend, but others continue the fall at the end, or the rising part of a year.
TEST(ForecastTest, OutliersAndPartsOfSeasonsAreNoTrends) {
  std::vector<double> orders;
  for (int i = 0; i < 24; ++i) orders.push_back(183 + 4 * i % 29);
  orders.insert(orders.end(), {0, 0});
  const Forecast afterFall = MakeForecast({orders}, {.season = 12, .ahead = 12});
  for (std::size_t i = orders.size(); i < orders.size() + 12; ++i) {
    EXPECT_NEAR(afterFall.predicted[i], 0, 20);
  }
  for (const auto& [late, unfinished] : {std::pair(100, 12), {140, 50}}) {
    orders[24] = late;
    orders[25] = unfinished;
    EXPECT_NEAR(MakeForecast({orders}, {.season = 12, .ahead = 12}).predicted.back(), unfinished, 20);
  }
  std::vector<double> mileage;
  for (int i = 0; i < 20; ++i) mileage.push_back(100 + 10 * i);
  mileage.insert(mileage.end(), {301, 311});  // still a trend, although the errors before were 0
  EXPECT_NEAR(MakeForecast({mileage}, {.season = 12, .ahead = 6}).predicted.back(), 371, 1);
  mileage.insert(mileage.end() - 2, 5, kMissing);  // which makes the next step a large one
  mileage.end()[-2] = 350;
  mileage.end()[-1] = 360;
  EXPECT_NEAR(MakeForecast({mileage}, {.season = 12, .ahead = 6}).predicted.back(), 420, 1);
  const double spring[] = {100, 102, 103, 101, 106, 107, 105, 109, 108, 112};
  const Forecast year = MakeForecast({spring}, {.season = 12}), line = MakeForecast({spring}, {});
  EXPECT_EQ(year.model, "Level");
  EXPECT_NEAR(year.predicted.back(), 111, 1);
  EXPECT_GT(line.predicted.back(), 115);
}

// Most tables of years have so few values.
TEST(ForecastTest, FewValuesShowTheirTrend) {
  const struct {
    std::vector<double> values;
    double next, third, tolerance = 5;
  } kCases[] = {
      {{100, 111, 119, 131, 139, 151}, 161, 181},
      {{100, 111, 119, 131}, 141, 161},
      {{590, 559, 555, 499, 478, 462}, 433, 380, 20},
      {{100, 111, kMissing, 131, 139, 151}, 161, 181},
      {{100, 111, 119, 131, 139, 151, 900}, 172, 192},  // the last one is unusual
      {{100, 50, 25, 13, 6, 3, 2}, 1, 0},
      {{9, 14, 7, 10, 12, 8}, 10, 10},
      {{100, 101, 99, 160, 161, 159}, 160, 160},
  };
  for (const auto& [values, next, third, tolerance] : kCases) {
    const Forecast forecast = MakeForecast({values}, {.ahead = 3});
    EXPECT_NEAR(forecast.predicted[values.size()], next, tolerance) << values[0] << ' ' << values.size();
    EXPECT_NEAR(forecast.predicted.back(), third, tolerance) << values[0] << ' ' << values.size();
  }
}

// The evening of the only day doesn't fall below its night. From the next morning on, its hours repeat.
TEST(ForecastTest, PartsOfADayAreNoTrends) {
  for (const std::size_t day : {24, 288}) {
    for (const std::size_t size : {day, day * 5 / 4, day * 4 / 3, day * 3 / 2}) {
      std::vector<double> requests;
      for (std::size_t i = 0; i < size; ++i) {
        const double part = static_cast<double>(i) / static_cast<double>(day) - 0.375;
        requests.push_back(std::round(900 + 450 * std::sin(part * 2 * M_PI)));
      }
      const Forecast forecast = MakeForecast(
          {requests}, {.season = day, .longSeason = 7 * day, .year = 365.25 * day, .ahead = day});
      const auto [least, most] = std::ranges::minmax(std::span(forecast.predicted).last(day));
      EXPECT_GT(least, 400) << size;
      EXPECT_LT(most, 1500) << size;
      if (day == 24 && size > 30) {
        for (std::size_t i = size; i < size + day; ++i)
          EXPECT_NEAR(forecast.predicted[i], requests[i % day], 50) << size;
      }
    }
  }
}

TEST(ForecastTest, CountsAreNeverNegative) {
  std::vector<double> falling{100.5, 88, 79, 70, 59, 51, 40, 29, 21, 10}, whole = falling;
  whole.front() = 100;
  EXPECT_LT(MakeForecast({falling}, {}).predicted.back(), 0);
  for (const Forecast& forecast : {MakeForecast({falling}, {.areCounts = true}), MakeForecast({whole}, {})}) {
    for (const std::vector<double>& numbers : {forecast.predicted, forecast.lower, forecast.upper}) {
      EXPECT_GE(std::ranges::min(numbers), 0);
    }
  }
  // Temperatures may fall below 0, too, so the client tells this.
  EXPECT_TRUE(MakeForecast({whole}, {}).isRaised);
  EXPECT_FALSE(MakeForecast({falling}, {.areCounts = true}).isRaised);
  whole.back() = 0;
  EXPECT_TRUE(MakeForecast({whole}, {}).isRaised);
  whole.back() = -1;
  EXPECT_LT(MakeForecast({whole}, {}).predicted.back(), 0);
  EXPECT_EQ(ForecastCovariate(falling, {.areCounts = true}).values.back(), 0);
}

TEST(ForecastTest, RareEventsHaveTheirRate) {
  constexpr std::size_t kApart = 10'007;
  std::vector<double> minutes(20 * kApart + 1);
  for (std::size_t i = 0; i < minutes.size(); i += kApart) minutes[i] = 1;
  const double rate = MakeForecast({minutes}, {.ahead = 1, .areCounts = true}).predicted.back();
  EXPECT_GT(rate, 0.5 / kApart);
  EXPECT_LT(rate, 2.0 / kApart);
}

TEST(ForecastTest, ShortSeriesAreContinued) {
  const double one[] = {kMissing, 4}, two[] = {4, 6};
  const Forecast ofOne = MakeForecast({one}, {.season = 12, .ahead = 2});
  EXPECT_EQ(ofOne.predicted[3], 4);
  EXPECT_TRUE(IsMissing(ofOne.upper[3]));  // the variance is unknown
  const Forecast ofTwo = MakeForecast({two}, {.season = 12, .ahead = 2});
  EXPECT_GE(ofTwo.predicted[3], 4);
  EXPECT_LE(ofTwo.predicted[3], 6);
  EXPECT_GT(ofTwo.upper[3], ofTwo.predicted[3]);
  // Few values suffice if a model fits exactly.
  const double line[] = {3, 5, 7, 9, 11}, season[] = {1, 2, 3, 5, 1, 2, 3, 5};
  EXPECT_NEAR(MakeForecast({line}, {.ahead = 2}).predicted[6], 15, 1e-4);
  EXPECT_NEAR(MakeForecast({season}, {.season = 4, .ahead = 4}).predicted[11], 5, 1e-4);
  const double none[] = {kMissing};
  EXPECT_TRUE(IsMissing(MakeForecast({none}, {}).predicted.back()));
  EXPECT_EQ(MakeForecast({}, {}).predicted.size(), 6u);
}

TEST(ForecastTest, CovariatesExplainTheirPart) {
  std::vector<double> covariate, values;
  for (int i = 0; i < 40; ++i) {
    covariate.push_back(i * 7 % 11);
    values.push_back(100 + 3 * covariate.back() + 0.1 * std::sin(i * i));
  }
  values.back() = kMissing;  // to be forecast, although its covariate is known
  const Covariate covariates[] = {ForecastCovariate(covariate, {.ahead = 1})};
  const Forecast forecast = MakeForecast({values, covariates}, {.ahead = 1});
  EXPECT_NEAR(forecast.predicted[39], 100 + 3 * covariate.back(), 0.3);
  EXPECT_LT(forecast.stdErr[39], 0.2);
  EXPECT_NEAR(forecast.stdErr[40], 3 * std::sqrt(10), 1.5);  // the standard deviation of 0 to 10
}

TEST(ForecastTest, LimitsIncludeTheUncertaintyOfCovariates) {
  constexpr std::size_t kKnown = 60, kAhead = 6, kSeries = 200;
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  double held = 0;
  for (std::size_t i = 0; i < kSeries; ++i) {
    std::vector<double> price{50}, units;
    while (units.size() < kKnown + kAhead) {
      units.push_back(100 - 3 * price.back() + normal(engine));
      price.push_back(price.back() + normal(engine));
    }
    const Covariate covariates[] = {ForecastCovariate(std::span(price).first(kKnown), {.ahead = kAhead})};
    const Forecast forecast = MakeForecast({std::span(units).first(kKnown), covariates}, {.ahead = kAhead});
    for (std::size_t k = kKnown; k < units.size(); ++k) {
      held += forecast.lower[k] <= units[k] && units[k] <= forecast.upper[k];
    }
  }
  EXPECT_NEAR(held / (kSeries * kAhead), 0.95, 0.02);
}

// Steps that never have values must not influence the other steps or be forecast. If they are always 0, so is
// their forecast.
TEST(ForecastTest, StepsWithoutValuesAreNotForecast) {
  constexpr double kOfDay[] = {100, 110, 120, 130, 140};
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  std::vector<double> office, closed, sparse;
  for (std::size_t i = 0; i < 12 * 7; ++i) {
    office.push_back(i % 7 < 5 ? kOfDay[i % 7] + normal(engine) : kMissing);
    closed.push_back(i % 7 < 5 ? office.back() : 0);
    sparse.push_back(i % 9 == 0 && i % 7 != 6 ? 100 + normal(engine) : kMissing);
  }
  const Forecast week = MakeForecast({office}, {.season = 7, .ahead = 14});
  EXPECT_EQ(week.season, 7u);
  for (std::size_t i = office.size(); i < office.size() + 14; ++i) {
    if (i % 7 < 5) {
      EXPECT_NEAR(week.predicted[i], kOfDay[i % 7], 2);
    } else {
      EXPECT_TRUE(IsMissing(week.predicted[i]) && IsMissing(week.upper[i]));
    }
  }
  const Forecast zeros = MakeForecast({closed}, {.season = 7, .ahead = 14});
  for (std::size_t i = closed.size(); i < closed.size() + 14; ++i) {
    EXPECT_NEAR(zeros.predicted[i], i % 7 < 5 ? kOfDay[i % 7] : 0, 2);
    EXPECT_EQ(zeros.upper[i] > 0, i % 7 < 5);
  }
  // Weekdays that are missing only by chance are forecast.
  const Forecast any = MakeForecast({sparse}, {.season = 7, .ahead = 7});
  for (std::size_t i = sparse.size(); i < sparse.size() + 7; ++i) EXPECT_NEAR(any.predicted[i], 100, 2);
}

TEST(ForecastTest, HourlySeriesHaveDailyAndWeeklySeasons) {
  const auto valueAt = [](std::size_t hour) {
    const bool isWeekend = hour / 24 % 7 > 4;
    return 100 + (isWeekend ? 5 : 40) * std::sin(static_cast<double>(hour % 24) * M_PI / 12);
  };
  std::mt19937 engine(1);
  std::normal_distribution<> normal;
  std::vector<double> hours;
  while (hours.size() < std::size_t{6 * 7 * 24}) hours.push_back(valueAt(hours.size()) + normal(engine));
  const ForecastOptions options{.season = 24, .longSeason = 7 * 24, .ahead = 7 * 24};
  const Forecast weeks = MakeForecast({hours}, options);
  EXPECT_EQ(weeks.season, std::size_t{7 * 24});
  for (std::size_t i = hours.size(); i < hours.size() + 7 * 24; ++i) {
    EXPECT_NEAR(weeks.predicted[i], valueAt(i), 3);
  }
  EXPECT_EQ(MakeForecast({std::span(hours).first(5 * 24)}, options).season, 24u);
}

// The second winter begins like the first one, which has ended.
TEST(ForecastTest, SeasonIsSeenInHalfOfTheSecondCycle) {
  const double gas[] = {46,  44, 90, 156, 212, 287, 343, 327, 311, 225,
                        147, 73, 42, 55,  88,  129, 251, 298, 323};  // since July
  const Forecast year = MakeForecast({gas}, {.season = 12, .ahead = 12});
  EXPECT_NEAR(year.predicted[24], 42, 30);
  EXPECT_NEAR(year.predicted[30], 323, 30);
}

// After a dark evening, the next day isn't dark. A cold week in spring doesn't make a cold summer.
TEST(ForecastTest, NextCyclesResembleTheAverageOne) {
  std::mt19937 engine(1);
  std::vector<double> power, temperatures;
  const auto sunAt = [](std::size_t hour) {
    return std::max(0.0, std::sin((static_cast<double>(hour % 24) - 6) * M_PI / 12));
  };
  for (std::size_t day = 0; day < 60; ++day) {
    const double light = day == 59 || engine() % 3 == 0 ? 20 : 100;
    for (std::size_t hour = 0; hour < 24; ++hour) power.push_back(light * sunAt(hour));
  }
  power.resize(power.size() - 8);
  const Forecast sun = MakeForecast({power}, {.season = 24, .longSeason = 168, .year = 8766, .ahead = 24});
  for (std::size_t i = power.size(); i < power.size() + 24; ++i) {
    EXPECT_NEAR(sun.predicted[i], 70 * sunAt(i), 25);
    EXPECT_GE(sun.lower[i], 0);
  }

  constexpr double kYear = 365.25;
  const auto usualAt = [](std::size_t day) {
    return 10 - 9 * std::cos(static_cast<double>(day) * 2 * M_PI / kYear);
  };
  std::normal_distribution<> normal(0, 2);
  double apart = 0;
  for (std::size_t day = 0; day < 3 * 365 + 80; ++day) {
    apart = 0.75 * apart + normal(engine);
    temperatures.push_back(usualAt(day) + apart);
  }
  const Forecast year = MakeForecast({temperatures}, {.season = 7, .year = kYear, .ahead = 365});
  for (std::size_t i = temperatures.size() + 7; i < year.predicted.size(); ++i) {
    EXPECT_NEAR(year.predicted[i], usualAt(i), 2);
  }
}

TEST(ForecastTest, GiantsLongAgoDontWidenLimits) {
  std::mt19937 engine(1);
  std::normal_distribution<> normal(100, 5);
  std::vector<double> visits;
  for (int day = 0; day < 549; ++day) visits.push_back(day == 200 ? 1e9 : normal(engine));
  const Forecast next = MakeForecast({visits}, {.season = 7, .year = 365.25, .ahead = 3});
  EXPECT_NEAR(next.predicted.back(), 100, 5);
  EXPECT_LT(next.upper.back(), 1000);
}

// Wages come on the same day of each month, whatever its length.
TEST(ForecastTest, DaysOfMonthsHaveASeason) {
  std::mt19937 engine(1);
  std::normal_distribution<> normal(0, 60);
  constexpr std::int32_t kFirstDay = 21915;  // 1 January 2020
  const auto usualAt = [](std::size_t place) {
    const std::int32_t day = CalendarDateOf(kFirstDay + static_cast<std::int32_t>(place)).day;
    return (day > 27 ? 3300 : 2300) - 75 * day;
  };
  std::vector<double> balances;
  while (balances.size() < 500) balances.push_back(usualAt(balances.size()) + normal(engine));
  const Forecast month =
      MakeForecast({balances}, {.season = 7, .year = 365.25, .firstDay = kFirstDay, .ahead = 60});
  for (std::size_t i = balances.size(); i < month.predicted.size(); ++i)
    EXPECT_NEAR(month.predicted[i], usualAt(i), 100);
}

// For the next minute, the last one says more than the same minute of other days. For the next day it
// doesn't.
TEST(ForecastTest, ShortStepsHaveDailyAndWeeklySeasons) {
  const auto forecast = [](std::size_t day, std::size_t days, auto valueAt) {
    std::mt19937 engine(1);
    std::normal_distribution<> normal;
    std::vector<double> values;
    while (values.size() < days * day) values.push_back(valueAt(values.size()) + normal(engine));
    const Forecast found = MakeForecast({values}, {.season = day, .longSeason = 7 * day, .ahead = 7 * day});
    double error = 0, known = 0;
    for (std::size_t i = values.size(); i < values.size() + 7 * day; ++i) {
      EXPECT_EQ(IsMissing(found.predicted[i]), IsMissing(valueAt(i))) << i;
      if (!IsMissing(valueAt(i))) error += std::abs(found.predicted[i] - valueAt(i)), ++known;
    }
    EXPECT_LT(error / known, 0.8) << day;
    return found.season;
  };
  for (const std::size_t day : {48, 96, 24 * 60}) {
    const auto curve = [day](std::size_t i) {
      return 100 + 40 * std::sin(2 * M_PI * static_cast<double>(i % day) / static_cast<double>(day));
    };
    EXPECT_EQ(forecast(day, 9, curve), day);
    EXPECT_EQ(forecast(day, 30, [&](std::size_t i) { return i / day % 7 > 4 ? 70 : curve(i); }), 7 * day);
    const auto atWork = [&](std::size_t i) {
      const bool isOpen = i / day % 7 < 5 && i % day >= day / 3 && i % day < day * 3 / 4;
      return isOpen ? curve(i) : kMissing;
    };
    EXPECT_EQ(forecast(day, 28, atWork), day);
    EXPECT_EQ(forecast(day, 9, [](std::size_t) { return 100.0; }), 1u);
  }
}

// Half of the values are missing, so that some half hours of the week never have one.
TEST(ForecastTest, StepsThatAreMissingByChanceAreForecast) {
  std::mt19937 engine(1);
  std::vector<double> values;
  while (values.size() < 36 * 48) {
    values.push_back(engine() % 2 == 0 ? kMissing : static_cast<double>(values.size() % 48));
  }
  const Forecast found = MakeForecast({values}, {.season = 48, .longSeason = 7 * 48, .ahead = 7 * 48});
  EXPECT_EQ(std::ranges::count_if(found.predicted, IsMissing), 0);
}

TEST(ForecastTest, FewValuesAreNotFittedByManyCovariates) {
  const std::vector<double> values{10, 12, 9, 11};
  std::vector<Covariate> covariates;
  for (const std::vector<double>& each : {std::vector<double>{1, 0, 0, 5}, {0, 1, 0, 7}, {0, 0, 1, -9}}) {
    covariates.push_back(ForecastCovariate(each, {.ahead = 1}));
  }
  const Forecast alone = MakeForecast({values}, {.ahead = 1});
  const Forecast helped = MakeForecast({values, covariates}, {.ahead = 1});
  EXPECT_EQ(helped.predicted, alone.predicted);
  EXPECT_GT(helped.upper.back() - helped.lower.back(), 1);
}

TEST(CalendarTest, PlainNumbersWithGapsAreNoDates) {
  const Calendar numbers({100, 200, 300, 500}, DateKind::None);
  EXPECT_EQ(numbers.Interval(), "OBS");
  EXPECT_EQ(numbers.PlaceOf(3), 4);
  EXPECT_EQ(numbers.TimeAt(3), 400);
  EXPECT_EQ(numbers.TimeAt(5), 600);
}

TEST(CalendarTest, DetectsPeriods) {
  const struct {
    std::vector<double> times;
    DateKind kind;
    std::string_view interval;
    std::int64_t last;  // position
    double next;
  } kCases[] = {
      {{14, 31, 60, 121}, DateKind::Dates, "MONTH", 4, 152},  // rows begin in the middle of January
      {{0, 91, 182, 366}, DateKind::Dates, "QTR", 4, 456},
      {{0, 366, 731}, DateKind::None, "YEAR", 2, 1096},
      {{30, 59, 90, 120}, DateKind::Dates, "MONTH", 3, 151},  // last days of months
      {{90, 181, 273}, DateKind::Dates, "QTR", 2, 365},       // last days of quarters
      {{3, 4, 5, 8}, DateKind::Dates, "DAY", 5, 9},
      {{3, 10, 24}, DateKind::Dates, "WEEK", 3, 31},
      {{7200, 10800, 18000}, DateKind::DateTimes, "HOUR", 3, 21600},
      {{1800, 3600, 7200}, DateKind::DateTimes, "MINUTE30", 3, 9000},
      {{0, 900, 2700}, DateKind::DateTimes, "MINUTE15", 3, 3600},
      {{600, 1200, 2400}, DateKind::DateTimes, "MINUTE10", 3, 3000},
      {{300, 600, 1200}, DateKind::DateTimes, "MINUTE5", 3, 1500},
      {{60, 120, 300}, DateKind::DateTimes, "MINUTE", 4, 360},
      {{3600, 14400, 36000}, DateKind::DateTimes, "HOUR3", 3, 46800},
      {{0, 31 * 86400.0, 60 * 86400.0}, DateKind::DateTimes, "MONTH", 2, 91 * 86400.0},
      {{1871, 1872, 1874}, DateKind::None, "OBS", 3, 1875},
      {{2024022820, 2024022821, 2024022822, 2024022823}, DateKind::None, "HOUR", 3, 2024022900},
      {{202412312300, 202412312315, 202412312330, 202412312345}, DateKind::None, "MINUTE15", 3, 202501010000},
      {{1680307200, 1680310800, 1680314400, 1680321600}, DateKind::None, "HOUR", 4, 1680325200},
      {{1680307200e3, 1680393600e3, 1680480000e3, 1680566400e3}, DateKind::None, "DAY", 3, 1680652800e3},
      {{1938.833, 1938.917, 1939, 1939.083}, DateKind::None, "MONTH", 3, 1939 + 2.0 / 12},
      {{1959.25, 1959.5, 1959.75, 1960}, DateKind::None, "QTR", 3, 1960.25},
      {{0.1, 0.2, 0.3}, DateKind::None, "OBS", 2, 0.4},
      {{1, 2, 1e9}, DateKind::None, "OBS", 2, 2e9 - 2},
      {{5}, DateKind::None, "OBS", 0, 6},
  };
  for (const auto& [times, kind, interval, last, next] : kCases) {
    const Calendar calendar(times, kind, {}, ManyGaps::Close,
                            kind == DateKind::None ? WrittenTimes(times) : WrittenTimes());
    EXPECT_EQ(calendar.Interval(), interval);
    EXPECT_EQ(calendar.PlaceOf(times.size() - 1), last);
    EXPECT_EQ(calendar.TimeAt(last), times.back());
    EXPECT_NEAR(calendar.TimeAt(last + 1), next, 1e-9) << interval;
  }
  EXPECT_TRUE(IsMissing(Calendar({0, 31, 60}, DateKind::Dates).TimeAt(1'000'000)));
}

// If the format determines the periods, the days on which rows occur don't matter.
TEST(CalendarTest, CountsKnownIntervals) {
  constexpr double kDay = 86400;
  const struct {
    std::string_view interval;
    std::vector<double> times;
    std::int64_t last;  // position
    std::vector<double> next;
    std::size_t season;
  } kCases[] = {
      {"WEEKV", {5, 10, 26}, 3, {33, 40}, 52},  // Wednesday, Monday and, after a gap, Wednesday
      {"QTR", {80, 91, 274}, 3, {366, 456}, 4},
      {"DTDAY", {0.4 * kDay, 1.9 * kDay, 2 * kDay}, 2, {3 * kDay}, 7},
      {"HOUR", {1800, 3601}, 1, {7201}, 24},
      {"MONTH", {14}, 0, {45}, 12},
  };
  for (const auto& [interval, times, last, next, season] : kCases) {
    const Calendar calendar(times, DateKind::None, interval);
    EXPECT_EQ(calendar.PlaceOf(times.size() - 1), last) << interval;
    EXPECT_EQ(calendar.Season(), season) << interval;
    for (std::size_t i = 0; i < next.size(); ++i) {
      EXPECT_EQ(calendar.TimeAt(last + static_cast<std::int64_t>(i) + 1), next[i]) << interval;
    }
  }
  EXPECT_EQ(Calendar({0, 1000}, DateKind::Dates, "DAY").Interval(), "YEAR");
  EXPECT_EQ(Calendar({0, 1000}, DateKind::Dates, "DAY", ManyGaps::Keep).LastPlace(), 1000);
  EXPECT_EQ(Calendar({0, 2, 5}, DateKind::Dates).LastPlace(), 2);
  EXPECT_EQ(Calendar({0, 2, 5}, DateKind::Dates, {}, ManyGaps::Keep).LastPlace(), 5);
}

TEST(CalendarTest, RowsMayComeSecondsLate) {
  constexpr double kTide = 44'712;  // seconds; not a whole number of minutes
  std::vector<double> times, tides;
  for (int i = 0; i < 40; ++i) times.push_back(900 * i + i * i % 7), tides.push_back(kTide * i);
  const Calendar calendar(times, DateKind::DateTimes, "MINUTE");
  EXPECT_EQ(calendar.Interval(), "MINUTE15");
  EXPECT_EQ(calendar.BeginOf(calendar.TimeAt(40)), 40 * 900);
  EXPECT_EQ(Calendar(tides, DateKind::DateTimes, "MINUTE").TimeAt(40), 40 * kTide);
}

TEST(CalendarTest, StepsMayBeUneven) {
  constexpr double kLate[] = {3, 41, -2, 12, 0};
  for (const auto& [step, interval] : {std::pair(3600.0, "HOUR"), {901.0, "MINUTE15"}, {500.0, "OBS"}}) {
    for (const double share : {1.0, 0.05, 0.0}) {
      std::vector<double> times;
      for (int i = 0; i < 40; ++i) times.push_back(step * (i < 20 ? i : i + 5) + share * kLate[i % 5]);
      const Calendar calendar(times, DateKind::DateTimes);
      EXPECT_EQ(calendar.Interval(), interval) << share;
      EXPECT_EQ(calendar.LastPlace(), calendar.HasInterval() ? 44 : 39);
    }
  }
  std::vector<double> slow;  // a minute more for each hour
  for (int i = 0; i < 100; ++i) slow.push_back(3660 * i + kLate[i % 5]);
  EXPECT_EQ(Calendar(slow, DateKind::DateTimes).LastPlace(), 101);
}

TEST(CalendarTest, StraysAreFewAndFarFromAllOthers) {
  const struct {
    std::vector<double> before, after;
    std::size_t strays;
  } kCases[] = {
      {{-9000, -1000}, {}, 2},
      {{-1000}, {9000}, 2},
      {{}, {1000, 1001}, 0},               // new rows after a pause
      {{-1000, -999, -998, -997}, {}, 0},  // a part of its own
      {{-100}, {130}, 0},
  };
  for (const auto& [before, after, strays] : kCases) {
    std::vector<double> times = before;
    for (int i = 0; i < 30; ++i) times.push_back(i);
    times.insert(times.end(), after.begin(), after.end());
    const std::span<const double> usual = WithoutStrays(times);
    EXPECT_EQ(times.size() - usual.size(), strays);
    EXPECT_EQ(usual.front(), strays > 0 ? 0 : times.front());
  }
}

}  // namespace
}  // namespace zolt
