// Maximum likelihood models. Expected values were computed with 50 digits; where R's glm, MASS::glm.nb or
// survival::survreg support the model, they agree.
#include <gmock/gmock.h>

#include <numeric>

#include "numeric/likelihood/family.h"
#include "tests/actions/models_fixture.h"
#include "tests/relay.h"

namespace zolt {
namespace {

class LikelihoodModelsTest : public ModelsTest {
 protected:
  // Adds the test data `copies` times, numbered in column `copy`, then rows of another size without events.
  void AddOutcomes(int copies = 1, int quiet = 0) {
    std::vector<Column> columns{{U"copy", {}},  {U"size", {}},  {U"x", {}},     {U"f", {}},
                                {U"w", {}},     {U"o", {}},     {U"y", {}},     {U"amount", {}},
                                {U"count", {}}, {U"event", {}}, {U"share", {}}, {U"tries", {}},
                                {U"hits", {}}};
    for (int k = 0; k < (120 + quiet) * copies; ++k) {
      const int i = k / copies;
      if (i % 4 == 1 && i % 3 == 2) continue;
      const bool isQuiet = i >= 120;
      const double size = i % 3, x = i * 37 % 23 / 4.0 - 2.5, noise = (i * 29 % 13 + 0.5) / 6.5;
      const double tries = 3 + i % 5, away = noise - 1;
      const double row[] = {
          double(k % copies),
          isQuiet ? -1 : size,
          x,
          1.0 + i % 3,
          1.0 + i % 4,
          i % 5 / 8.0,
          1 + 0.4 * x - 0.3 * size + 2 * away * std::abs(away),
          std::floor(1000 * std::exp(0.5 + 0.2 * x + 0.1 * size) * (0.2 + noise * noise)) / 1000,
          isQuiet ? 0 : std::floor(std::exp(0.6 + 0.3 * x - 0.2 * size) * noise * 1.5),
          !isQuiet && i * 53 % 17 / 16.0 < 0.5 + 0.12 * x - 0.1 * size ? 1.0 : 0.0,
          std::floor(1000 * (0.1 + 0.8 * (0.5 + noise * 0.25 + 0.04 * x) / 1.3)) / 1000 - 0.2,
          tries,
          isQuiet ? 0 : std::floor(tries * std::clamp(0.1 + 0.35 * noise + 0.08 * x, 0.0, 0.99))};
      for (std::size_t column = 0; column < columns.size(); ++column) {
        columns[column].values.push_back(row[column]);
      }
    }
    AddTable("M", columns);
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, LikelihoodModelsTest, kProcesses);

// A model and its expected estimates.
struct ExpectedModel {
  Family::Kind family;
  Link::Kind link;
  Text response, weight, frequency, offset;
  // Estimates of the intercept, x, the first level of size and the scale, with standard errors.
  double intercept, x, xError, size, sizeError, scale, scaleError, deviance;
};

ModelRequest QueryOf(const ExpectedModel& expected) {
  ModelRequest query{.response = expected.response,
                     .effects = {{U"x"}, {U"size"}},
                     .classes = {U"size"},
                     .weight = expected.weight,
                     .frequency = expected.frequency,
                     .offset = expected.offset};
  const bool hasTrials = expected.family == Family::kBinomial || expected.family == Family::kBetaBinomial;
  if (hasTrials) query.trials = U"tries";
  query.parameters.distribution = expected.family;
  query.parameters.linkFunction = expected.link;
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kKeepLevelOrder;
  return query;
}

constexpr double kNoScale = 0;
const ExpectedModel kExpectedModels[] = {
    {Family::kPoisson, Link::kIdentity, U"count", U"", U"", U"", 1.6386769032953, 0.65104114192645,
     0.071964925501158, 0.79910606744962, 0.29272100571111, kNoScale, kNoScale, 387.32512816192},
    {Family::kBinomial, Link::kIdentity, U"hits", U"", U"", U"", 0.33953275567432, 0.071597944669576,
     0.011574246292138, 0.011636971699766, 0.049381735705381, kNoScale, kNoScale, 308.99544989372},

    {Family::kNormal, Link::kIdentity, U"y", U"", U"", U"", 0.44786229058949, 0.37791501385951,
     0.050830825359444, 0.51574556146666, 0.21339552479721, 0.78006388750452, 0.10518379313362,
     284.84473718951},
    {Family::kNormal, Link::kLog, U"amount", U"", U"", U"", 1.1995175957628, 0.18901489971741,
     0.050799793001505, -0.35451076729083, 0.19228453592668, 6.3171865287107, 0.85180925776228,
     514.92661065372},
    {Family::kNormal, Link::kLog, U"y", U"", U"", U"", -0.64288351966171, 0.38693165438262, 0.068866489644333,
     0.36085631042047, 0.24499952351708, 0.84252400236215, 0.11360591330404, 293.31763325684},
    {Family::kPoisson, Link::kLog, U"count", U"", U"", U"", 0.35963742598292, 0.33911821562586,
     0.04237154587212, 0.37595784191616, 0.168039284616, kNoScale, kNoScale, 387.72314631143},
    {Family::kPoisson, Link::kLog, U"count", U"", U"f", U"o", 0.081184587971968, 0.35727690018859,
     0.032072521879515, 0.36859716321243, 0.12510654676998, kNoScale, kNoScale, 716.93124375861},
    {Family::kPoisson, Link::kLog, U"count", U"w", U"", U"", 0.39559816351036, 0.32360666257465,
     0.02661916100868, 0.29639515093905, 0.103826748213, kNoScale, kNoScale, 986.48070288153},
    {Family::kBinary, Link::kLogit, U"event", U"", U"", U"", -0.85075594503755, 0.43659463254397,
     0.13179844226658, 1.0681519738929, 0.53397686152722, kNoScale, kNoScale, 135.02149887324},
    {Family::kBinary, Link::kProbit, U"event", U"", U"", U"", -0.52988429427542, 0.27146959030294,
     0.079061828204063, 0.66951369001341, 0.32274059431074, kNoScale, kNoScale, 134.81365924795},
    {Family::kBinary, Link::kCLogLog, U"event", U"", U"", U"", -1.0458410204181, 0.32580126644099,
     0.09583469467247, 0.77848358398628, 0.39022767260121, kNoScale, kNoScale, 134.84739787576},
    {Family::kBinary, Link::kLogLog, U"event", U"", U"", U"", -0.17821423974484, 0.2983788519757,
     0.086960412208869, 0.75918805282258, 0.3514808338741, kNoScale, kNoScale, 134.71189106689},
    {Family::kBinary, Link::kLogit, U"event", U"w", U"", U"", -0.79402334140492, 0.45432128367807,
     0.083598263401324, 1.1535663523565, 0.33311294026362, kNoScale, kNoScale, 340.113349509},
    {Family::kBinomial, Link::kLogit, U"hits", U"", U"", U"", -0.68759827057575, 0.32342711103734,
     0.05712199143223, 0.0044766647033262, 0.23257296508916, kNoScale, kNoScale, 309.08780701125},
    {Family::kBinomial, Link::kProbit, U"hits", U"", U"", U"", -0.42406646324012, 0.19782777347806,
     0.034340844071901, 0.0070903524540933, 0.14154015234226, kNoScale, kNoScale, 309.05888686126},
    {Family::kBinomial, Link::kLog, U"hits", U"", U"", U"", -1.109859357405, 0.1973411243993,
     0.034083056114698, -0.022290381922366, 0.13770153355437, kNoScale, kNoScale, 309.54341038696},
    {Family::kBetaBinomial, Link::kLogit, U"hits", U"", U"", U"", -0.68766639925009, 0.32563580080731,
     0.059903259718607, -0.002530453654154, 0.24312160159591, 47.05094475788, 67.907715737322,
     308.53029577285},
    {Family::kGamma, Link::kLog, U"amount", U"", U"", U"", 1.1577193886514, 0.18148758824652,
     0.048128653571149, -0.25116755387607, 0.2013480848472, 1.4408016949884, 0.17632464179777,
     443.49994746263},
    {Family::kGamma, Link::kReciprocal, U"amount", U"", U"", U"", 0.32854307667531, -0.060426216593678,
     0.016255400030772, 0.090457812352176, 0.062740089289946, 1.4421518937674, 0.17650254369513,
     443.37487223056},
    {Family::kGamma, Link::kLog, U"amount", U"", U"f", U"", 1.1530415131846, 0.19763117153693,
     0.03446354818433, -0.24870015451943, 0.15690208915264, 1.4684906170047, 0.1302558171118, 860.7405662248},
    {Family::kInverseGaussian, Link::kLog, U"amount", U"", U"", U"", 1.1313091118583, 0.18000718261986,
     0.067972773443491, -0.20382845005046, 0.28141109715788, 0.47384441019714, 0.063893167236777,
     450.13976860738},
    {Family::kInverseGaussian, Link::kPowerMinus2, U"amount", U"", U"", U"", 0.12471736395273,
     -0.038228284184769, 0.014775467684102, 0.048473255904766, 0.055016401989053, 0.47537384843089,
     0.064099396646145, 450.49424630474},
    {Family::kNegativeBinomial, Link::kLog, U"count", U"", U"", U"", 0.34010931199928, 0.34744875347421,
     0.049525487236877, 0.39964447263382, 0.19658841268009, 0.14410836980111, 0.079752607138599,
     382.21808449882},
    {Family::kGeometric, Link::kLog, U"count", U"", U"", U"", 0.30571836975993, 0.35824272332839,
     0.075364058130721, 0.43987660372, 0.3049571086654, kNoScale, kNoScale, 412.14189319517},
    {Family::kExponential, Link::kLog, U"amount", U"", U"", U"", 1.1577193886514, 0.18148758824652,
     0.057770458923523, -0.25116755387607, 0.24168495068743, kNoScale, kNoScale, 451.57438956134},
    {Family::kGeneralizedPoisson, Link::kLog, U"count", U"", U"", U"", 0.38335602050026, 0.32897838500548,
     0.046387365095538, 0.35890009780536, 0.18051533379999, 0.074969807706978, 0.082496545151521,
     386.83398118251},
    {Family::kBeta, Link::kLogit, U"share", U"", U"", U"", -0.55264962802497, 0.096035164620082,
     0.021893363480769, -0.037040981833786, 0.091609395285142, 28.885769244911, 3.8337055119959,
     -224.1734714293},
    {Family::kT, Link::kIdentity, U"y", U"", U"", U"", 0.45015475923131, 0.37411998163773, 0.048087523089626,
     0.53240471420139, 0.19641078281288, 0.44807451208436, 0.086272118118808, 291.48953472557},
    {Family::kWeibull, Link::kLog, U"amount", U"", U"", U"", 1.2246280629324, 0.18473994755184,
     0.045846378491639, -0.2419678795187, 0.19211781074116, 0.79441057853936, 0.060750169602239,
     443.35941189207},
    {Family::kWeibull, Link::kIdentity, U"amount", U"", U"", U"", 3.437366319517, 0.53819147444471,
     0.13905222558519, -0.53172798589649, 0.5906951562537, 0.79886432874395, 0.060936785546236,
     444.25857715728},
    {Family::kFoldedNormal, Link::kIdentity, U"amount", U"", U"", U"", 2.5070005676243, 0.9028319253622,
     0.24022011611396, -1.5296026944158, 1.0341789761753, 10.480530518634, 1.7613057012227, 454.0379886412},
};

void ExpectModel(const ModelResult& answer, const ExpectedModel& its, std::size_t group = 0,
                 std::string_view firstSize = "size      0") {
  SCOPED_TRACE(testing::Message() << "distribution " << its.family << ", link " << its.link);
  constexpr double kDigits = 2e-7;
  const auto expect = [](double found, double expected) {
    EXPECT_NEAR(found, expected, std::abs(expected) * kDigits + 1e-9);
  };
  const auto estimate = [&](std::string_view name) {
    return Cell(answer, U"ParameterEstimates", name, U"Estimate", group);
  };
  const auto error = [&](std::string_view name) {
    return Cell(answer, U"ParameterEstimates", name, U"StdErr", group);
  };
  expect(estimate("Intercept"), its.intercept);
  expect(estimate("x"), its.x);
  expect(error("x"), its.xError);
  expect(estimate(firstSize), its.size);
  expect(error(firstSize), its.sizeError);
  expect(Cell(answer, U"FitStatistics", "-2 log-likelihood", U"Value", group), its.deviance);
  if (its.scale == kNoScale) return;
  expect(estimate("Scale parameter"), its.scale);
  expect(error("Scale parameter"), its.scaleError);
}

TEST_P(LikelihoodModelsTest, FindsMaximumLikelihoodEstimates) {
  AddOutcomes();
  for (const ExpectedModel& its : kExpectedModels) ExpectModel(Fit(QueryOf(its)), its);
}

// Each group is fitted by one thread.
TEST_P(LikelihoodModelsTest, FitsManyGroups) {
  constexpr int kGroups = 80;
  AddOutcomes(kGroups);
  Selection rows{.table = "M"};
  rows.by.columns = {U"copy"};
  for (const ExpectedModel& its : kExpectedModels) {
    const ModelResult answer = Fit(QueryOf(its), rows);
    ASSERT_EQ(answer.groups.size(), std::size_t{kGroups});
    for (const std::size_t group : {0, kGroups - 1}) ExpectModel(answer, its, group);
  }
}

TEST_P(LikelihoodModelsTest, FitsGroupsWithDistantLocations) {
  constexpr std::size_t kGroups = 80;
  std::vector<Column> columns{{U"g", {}}, {U"near", {}}, {U"far", {}}, {U"event", {}}};
  for (std::size_t i = 0; i < 50 * kGroups; ++i) {
    const double g = double(i % kGroups), x = double(i * 37 % 64) / 64;
    const double row[] = {g, x, x + 1e9 * g, x + double(i * 29 % 83) / 64 > 1 ? 1.0 : 0.0};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("F", columns);
  Selection rows{.table = "F"};
  rows.by.columns = {U"g"};
  const auto fit = [&](TextView column) {
    ModelRequest query{.response = U"event", .effects = {{Text(column)}}};
    query.parameters.distribution = Family::kBinary;
    return Fit(query, rows);
  };
  const ModelResult near = fit(U"near"), far = fit(U"far");
  ASSERT_EQ(far.groups.size(), kGroups);
  for (std::size_t group = 0; group < kGroups; ++group) {
    for (const TextView column : {U"Estimate", U"StdErr"}) {
      const double expected = Cell(near, U"ParameterEstimates", "near", column, group);
      EXPECT_GT(std::abs(expected), 0.1);
      EXPECT_NEAR(Cell(far, U"ParameterEstimates", "far", column, group), expected,
                  std::abs(expected) * 1e-8);
    }
  }
}

std::int32_t StatusOf(const ModelResult& answer, std::size_t group = 0) {
  const QJTable* const table = answer.Find(U"ConvergenceStatus", group);
  return table ? static_cast<std::int32_t>(table->Columns()[2].Numbers()[0]) : -1;
}

// A row with very small variance must not hide the effects of others.
TEST_P(LikelihoodModelsTest, FindsAllEffectsDespiteResponsesNearZero) {
  std::vector<Column> columns{{U"x", {}}, {U"z", {}}, {U"y", {}}};
  for (int i = 0; i < 60; ++i) {
    const double x = i * 37 % 23 / 4.0, z = i * 53 % 17 / 3.0;
    const double row[] = {x, z, i == 20 ? 1e-9 : (2 + x + z) * (0.2 + i * 29 % 13 / 8.0)};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("M", columns);
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}};
  query.parameters.distribution = Family::kExponential;
  query.parameters.linkFunction = Link::kIdentity;
  const ModelResult answer = Fit(query);
  EXPECT_EQ(StatusOf(answer), 0);
  EXPECT_EQ(Cell(answer, U"Dimensions", "Rank of the design", U"Value"), 3);
}

// The expected values are from R's glm.
TEST_P(LikelihoodModelsTest, FindsAllEffectsDespiteOneLargeCount) {
  std::vector<Column> columns{{U"x", {}}, {U"z", {}}, {U"y", {}}};
  for (int i = 0; i < 60; ++i) {
    const double x = i * 37 % 23 / 4.0;
    const double row[] = {x, i * 53 % 17 - 8.0,
                          i == 20 ? 1e12 : std::floor(std::exp(0.6 + 0.2 * x) * (i * 29 % 13) / 6)};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("M", columns);
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}};
  query.parameters.distribution = Family::kPoisson;
  const ModelResult answer = Fit(query);
  EXPECT_EQ(StatusOf(answer), 0);
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), -0.783480803332852, 1e-9);
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"StdErr"), 9.0942942217677e-07, 1e-12);
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "z", U"Estimate"), -0.060475042822626, 1e-9);
}

// The expected values are from R's glm.
TEST_P(LikelihoodModelsTest, FitsClassesOfManyLevels) {
  std::vector<Column> columns{{U"a", {}}, {U"b", {}}, {U"x", {}}, {U"event", {}}, {U"count", {}}, {U"y", {}}};
  for (int i = 0; i < 4000; ++i) {
    const int x = i * 13 % 17, y = 1 + i * 31 % 101 + x;
    const double event = (i / 400 * 3 + i % 7 + (x > 8)) % 5 < 2, more = i % 400 / 100.0;
    const double row[] = {double(i % 400), double((i * 7 + i / 400) % 6), double(x),
                          event,           std::floor((y + more) / 10),   y + more};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("M", columns);
  ModelRequest query{.response = U"y", .effects = {{U"b"}, {U"a"}, {U"x"}}, .classes = {U"a", U"b"}};
  query.parameters.selectTables = model_table::parameterEstimates;
  // For the first level of b, two levels of a, and x.
  const auto expect = [&](Family::Kind family, std::array<double, 4> estimates,
                          std::array<double, 4> errors) {
    SCOPED_TRACE(family);
    query.parameters.distribution = family;
    const ModelResult answer = Fit(query);
    const std::size_t places[] = {1, 7, 11, 407};
    for (std::size_t i = 0; i < 4; ++i) {
      EXPECT_NEAR(Numbers(answer, U"ParameterEstimates", U"Estimate")[places[i]], estimates[i], 1e-8);
      if (errors[i] == 0) continue;
      EXPECT_NEAR(Numbers(answer, U"ParameterEstimates", U"StdErr")[places[i]], errors[i], 1e-8);
    }
  };
  expect(Family::kNone, {-0.31061773432760, -0.50515928677432, -7.81304506735383, 1.01149561979343},
         {1.674386681062492, 13.613552884284225, 13.611960017927554, 0.099379022041281});
  query.response = U"event";
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kKeepLevelOrder;
  expect(Family::kBinary,
         {-0.02313793048132943, 0.81995092479724840, -0.44760275770801294, -0.00061518723653869},
         {0.1172731419882068, 0.9131966671943297, 0.9451032230398678, 0.0069425365722432});
  query.response = U"count";
  expect(Family::kPoisson, {-0.0050778294996821, 0.0124894211228564, -0.1847559642165478, 0.0180407244894943},
         {0.0232842918812949, 0.1961902315097278, 0.2070493172918463, 0.0013831239123757});
  query.response = U"y";
  expect(Family::kGamma, {-0.0043703844549149, -0.0463375588262017, -0.1563606544048744, 0.0171815224736595},
         {});
}

// Results must not depend on units of measurement.
TEST_P(LikelihoodModelsTest, FindsTheSameInAnyUnits) {
  std::vector<double> x, amounts;
  for (int i = 0; i < 60; ++i) {
    x.push_back(i * 37 % 23 / 4.0);
    amounts.push_back(2 + 0.5 * x.back() + i * 29 % 13 / 6.0);
  }
  std::vector<double> small = amounts, large = amounts;
  for (double& amount : small) amount *= 1e-7;
  for (double& amount : large) amount *= 1e7;
  AddTable("M", {{U"x", x}, {U"usual", amounts}, {U"small", small}, {U"large", large}});
  for (const Family::Kind family : {Family::kNone, Family::kNormal, Family::kT, Family::kInverseGaussian}) {
    SCOPED_TRACE(family);
    const auto statistic = [&](TextView response) {
      ModelRequest query{.response = Text(response), .effects = {{U"x"}}};
      query.parameters.distribution = family;
      if (family == Family::kInverseGaussian) query.parameters.linkFunction = Link::kLog;
      const ModelResult answer = Fit(query);
      return Cell(answer, U"ParameterEstimates", "x", U"Estimate") /
             Cell(answer, U"ParameterEstimates", "x", U"StdErr");
    };
    const double usual = statistic(U"usual");
    EXPECT_GT(usual, 5);
    EXPECT_NEAR(statistic(U"small"), usual, 1e-6 * usual);
    EXPECT_NEAR(statistic(U"large"), usual, 1e-6 * usual);
  }
}

// The first of two levels is the event, unless the client specifies another.
TEST_P(LikelihoodModelsTest, ModelsTheFirstOfTwoLevels) {
  AddOutcomes();
  ModelRequest query{.response = U"event", .effects = {{U"x"}}, .frequency = U"f"};
  query.parameters.distribution = Family::kBinary;
  const ModelResult first = Fit(query);
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kKeepLevelOrder;
  const ModelResult last = Fit(query);
  const double slope = Cell(last, U"ParameterEstimates", "x", U"Estimate");
  EXPECT_GT(slope, 0.1);
  ExpectNear(Cell(first, U"ParameterEstimates", "x", U"Estimate"), -slope);
  const QJTable& profile = *first.Find(U"ResponseProfile");
  ASSERT_EQ(profile.Rows(), 2);
  auto values = ReadNumbers(address, "M");
  double counts[2] = {};
  for (std::size_t i = 0; i < values[U"f"].size(); ++i) counts[values[U"event"][i] == 1] += values[U"f"][i];
  for (const std::size_t level : {0, 1}) {
    EXPECT_EQ(profile.Columns()[2].Numbers()[level], double(level));
    EXPECT_EQ(profile.Columns()[3].Numbers()[level], counts[level]);
  }

  query.response = U"size";
  EXPECT_EQ(StatusOfRequest([&] { Fit(query); }), ZOLT_E_MODEL_RESPONSE_LEVELS);
}

TEST_P(LikelihoodModelsTest, ReportsConvergence) {
  const std::vector<double> x{1, 2, 3, 4, 5, 6, 7, 8};
  AddTable("M", {{U"x", x},
                 {U"parted", {0, 0, 0, 0, 1, 1, 1, 1}},
                 {U"same", {1, 1, 1, 1, 1, 1, 1, 1}},
                 {U"mixed", {0, 1, 0, 0, 1, 0, 1, 1}},
                 {U"none", std::vector<double>(8)},
                 {U"odd", {3, 3, 3, 3, 3, 3, 9, 3}}});
  ModelRequest query{.response = U"mixed", .effects = {{U"x"}}};
  query.parameters.distribution = Family::kBinary;
  EXPECT_EQ(StatusOf(Fit(query)), 0);
  QJPLIM_OPTIMIZE_PARMS& limits = query.optimization.emplace();
  limits.technique = 4;
  limits.maximumIterations = 1;
  limits.maximumFunctionCalls = limits.functionTolerance = limits.gradientTolerance = kMissing;
  EXPECT_EQ(StatusOf(Fit(query)), 2);
  limits.maximumIterations = kMissing;
  limits.maximumFunctionCalls = 1;
  EXPECT_EQ(StatusOf(Fit(query)), 2);
  query.optimization.reset();
  for (const Text& response : {Text(U"parted"), Text(U"same")}) {
    query.response = response;
    EXPECT_NE(StatusOf(Fit(query)), 0);
  }
  EXPECT_EQ(StatusOf(Fit(query, {.table = "M", .where = U"x > 8"})), 0);  // no iterative search was needed
  query.response = U"odd";
  query.parameters.distribution = Family::kT;
  const ModelResult constant = Fit(query);
  EXPECT_NE(StatusOf(constant), 0);  // the likelihood has no maximum
  EXPECT_NEAR(Cell(constant, U"ParameterEstimates", "Intercept", U"Estimate"), 3, 1e-6);
  query.response = U"none";
  query.parameters.distribution = Family::kGeneralizedPoisson;
  query.parameters.linkFunction = Link::kReciprocal;
  EXPECT_NE(StatusOf(Fit(query)), 0);  // no reciprocal is 0, so there is no start from the mean either
}

// An outlier that the model predicts with certainty must not stop the search for the other rows.
TEST_P(LikelihoodModelsTest, ConvergesDespiteAnOutlier) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8, 1, 2, 3, 4, 5, 6, 7, 8, 4000}},
                 {U"hits", {0, 1, 1, 2, 6, 7, 10, 9, 1, 0, 4, 6, 3, 9, 7, 10, 10}},
                 {U"tries", std::vector<double>(17, 10)},
                 {U"count", {9, 7, 4, 4, 1, 0, 1, 0, 11, 5, 6, 2, 3, 1, 0, 0, 0}},
                 {U"w", {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2}}});
  for (const Family::Kind family :
       {Family::kBinomial, Family::kBetaBinomial, Family::kPoisson, Family::kNegativeBinomial,
        Family::kGeneralizedPoisson, Family::kGeometric}) {
    ModelRequest query{.response = U"count", .effects = {{U"x"}}, .weight = U"w"};
    if (family == Family::kBinomial || family == Family::kBetaBinomial)
      query.response = U"hits", query.trials = U"tries";
    query.parameters.distribution = family;
    query.parameters.linkFunction = query.trials.empty() ? Link::kLog : Link::kLogit;
    const ModelResult all = Fit(query), near = Fit(query, {.table = "M", .where = U"x < 9"});
    EXPECT_EQ(StatusOf(all), 0) << family;
    for (const std::string_view name : {"Intercept", "x"}) {
      const double expected = Cell(near, U"ParameterEstimates", name, U"Estimate");
      EXPECT_NEAR(Cell(all, U"ParameterEstimates", name, U"Estimate") / expected, 1, 1e-5) << family;
    }
  }
}

// Target values with one or many typing errors, and counts that vary thousands of times as much as under a
// Poisson distribution, because of their means or many zeros. The expected values are from SciPy,
// and those of the views from Newton's method with 50 digits.
TEST_P(LikelihoodModelsTest, FindsTheMaximumForSkewedResponses) {
  constexpr int kGroups = 80;
  std::vector<Column> columns{{U"copy", {}},  {U"x", {}},     {U"y", {}},    {U"wrong", {}},
                              {U"count", {}}, {U"zeros", {}}, {U"views", {}}};
  for (int i = 0; i < 60 * kGroups; ++i) {
    const int k = i / kGroups;
    const double x = k * 37 % 23 / 4.0, u = (k * 29 % 13 + 0.5) / 6.5;
    const double y = 1 + 2 * x + 2 * (u - 1) * std::abs(u - 1);
    const double above = std::max(k * 29 % 13 - 5, 0) / 6.0;
    const double row[] = {double(i % kGroups),
                          x,
                          k == 20 ? 1000 * y : y,
                          k % 5 == 0 ? 1e6 * y : y,
                          std::floor(2000 * std::exp(0.2 * x) * u * u),
                          std::floor(1000 * above * above),
                          std::floor(1e5 * std::exp(0.2 * x) * u)};
    for (std::size_t column = 0; column < columns.size(); ++column) {
      columns[column].values.push_back(row[column]);
    }
  }
  AddTable("M", columns);
  const struct {
    Family::Kind family;
    Text response;
    double intercept, x, scale, deviance;
  } kExpected[] = {
      {Family::kT, U"y", 1.15763792418698, 1.93525887522372, 0.511584127703071, 221.654036688375},
      {Family::kT, U"wrong", 1.44392738483056, 1.85782948200915, 3.38205830152754, 1528.16015189946},
      {Family::kGeneralizedPoisson, U"count", 8.52231214885512, -0.035623265046513, 5.45128176418118,
       1188.22294679399},
      {Family::kGeneralizedPoisson, U"zeros", 6.03141489260529, -0.137808144231099, 5.53735415105438,
       663.130771813943},
      {Family::kNegativeBinomial, U"views", 11.6521296430322, 0.144485275566893, 0.518796590859204,
       1552.78159641033}};
  Selection one{.table = "M", .where = U"copy = 0"}, many{.table = "M"};
  many.by.columns = {U"copy"};
  for (const auto& its : kExpected) {
    ModelRequest query{.response = its.response, .effects = {{U"x"}}};
    query.parameters.distribution = its.family;
    for (const Selection& rows : {one, many}) {
      const ModelResult answer = Fit(query, rows);
      const auto estimate = [&](std::string_view name) {
        return Cell(answer, U"ParameterEstimates", name, U"Estimate");
      };
      EXPECT_NEAR(estimate("Intercept"), its.intercept, 1e-6);
      EXPECT_NEAR(estimate("x"), its.x, 1e-6);
      EXPECT_NEAR(estimate("Scale parameter"), its.scale, 1e-6);
      EXPECT_NEAR(Cell(answer, U"FitStatistics", "-2 log-likelihood", U"Value"), its.deviance, 1e-6);
    }
  }
}

// A search on a subset of rows may reach parameters for which other rows have no valid mean. R's glm finds
// the same result.
TEST_P(LikelihoodModelsTest, FindsPossibleParametersForManyRows) {
  constexpr int kRows = 110'000;
  constexpr double kErrors[] = {0.2, 0.6, 1, 2.2};
  std::vector<double> x, y;
  for (int i = 0; i < kRows; ++i) {
    x.push_back(-std::log(1 - std::fmod((i + 0.5) * 0.6180339887498949, 1)));
    y.push_back(kErrors[i % 4] / std::max(1 - 0.2 * x.back(), 0.05));
  }
  AddTable("M", {{U"x", x}, {U"y", y}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  query.parameters.distribution = Family::kGamma;
  query.parameters.linkFunction = Link::kReciprocal;
  const ModelResult answer = Fit(query);
  EXPECT_EQ(StatusOf(answer), 0);
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "Intercept", U"Estimate"), 0.7680036229665, 1e-8);
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), -0.0644296857355, 1e-8);
}

// The expected values are from Newton's method with 40 digits.
TEST_P(LikelihoodModelsTest, FitsHardlyOverdispersedEvents) {
  std::vector<double> x;
  for (int i = 0; i < 20; ++i) x.push_back(i % 4);
  AddTable("M", {{U"x", x},
                 {U"hits", {5, 13, 21, 18, 12, 20, 21, 24, 10, 9, 17, 21, 8, 16, 22, 22, 9, 15, 21, 27}},
                 {U"tries", std::vector<double>(20, 40)}});
  ModelRequest query{.response = U"hits", .effects = {{U"x"}}, .trials = U"tries"};
  query.parameters.distribution = Family::kBetaBinomial;
  query.parameters.linkFunction = Link::kLogit;
  const ModelResult found = Fit(query);
  EXPECT_EQ(StatusOf(found), 0);
  EXPECT_NEAR(Cell(found, U"ParameterEstimates", "x", U"Estimate"), 0.5010124, 1e-5);
  EXPECT_NEAR(Cell(found, U"FitStatistics", "-2 log-likelihood", U"Value"), 100.7767825, 1e-5);
}

// Underdispersed events are fitted as binomial.
TEST_P(LikelihoodModelsTest, FitsUnderdispersedEvents) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8}},
                 {U"hits", {2, 3, 4, 5, 6, 7, 8, 9}},
                 {U"tries", std::vector<double>(8, 10)}});
  ModelRequest query{.response = U"hits", .effects = {{U"x"}}, .trials = U"tries"};
  query.parameters.linkFunction = Link::kLogit;
  const ModelResult binomial = Fit(query);
  query.parameters.distribution = Family::kBetaBinomial;
  const ModelResult found = Fit(query);
  EXPECT_EQ(StatusOf(found), 0);
  for (const TextView column : {U"Estimate", U"StdErr"}) {
    const double expected = Cell(binomial, U"ParameterEstimates", "x", column);
    EXPECT_NEAR(Cell(found, U"ParameterEstimates", "x", column) / expected, 1, 1e-5);
  }
  EXPECT_NEAR(Cell(found, U"FitStatistics", "-2 log-likelihood", U"Value"),
              Cell(binomial, U"FitStatistics", "-2 log-likelihood", U"Value"), 1e-4);
}

// A failed search, or one without rows, must not return estimates.
TEST_P(LikelihoodModelsTest, ReturnsNoEstimatesWithoutAModel) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8}},
                 {U"mixed", {0, 1, 0, 0, 1, 0, 1, 1}},
                 {U"unknown", std::vector<double>(8, kMissing)}});
  ModelRequest query{.response = U"mixed", .effects = {{U"x"}}};
  query.optimization.emplace(OptimizeRequest::UsualOptions()).maximumIterations = 1;
  query.parameters.scoreVarFlags = 0xFFFFFF;
  query.parameters.selectTables = model_table::parameterEstimates | model_table::tests3;
  query.scoreCode.emplace();
  const auto expectNothing = [&] {
    const ModelResult answer = Fit(query);
    for (const TextView table : {U"ParameterEstimates", U"Tests3"}) {
      for (const QJTabColumn& column : answer.Find(table)->Columns()) {
        if (!column.IsNumeric() || column.Name() == U"Estimate" || column.Name() == U"DenDF") continue;
        EXPECT_TRUE(std::ranges::all_of(column.Numbers(), IsMissing)) << ToUtf8(column.Name());
      }
    }
    const auto code = FromUtf8(std::string(answer.Find(U"CodeGen")->Columns()[0].Texts()));
    const Text predicted = U"P_" + query.response;
    EXPECT_TRUE(std::ranges::all_of(Numbers(Collect(*OpenScores(address, {{"M"}, code, {U"x"}})), predicted),
                                    IsMissing));
    for (const auto& [name, values] : ReadNumbers(address, answer.temporaryTables.at(0))) {
      if (name.starts_with(U'_')) {
        EXPECT_TRUE(std::ranges::all_of(values, IsMissing)) << ToUtf8(name);
      }
    }
  };
  query.parameters.distribution = Family::kBinary;
  expectNothing();
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kAsGeneralized;
  expectNothing();
  query.response = U"unknown";
  for (const Family::Kind family : {Family::kPoisson, Family::kGamma, Family::kNone}) {
    query.parameters.distribution = family;
    expectNothing();
  }
}

// With separated events the estimates diverge, but the likelihood and the probabilities converge. R's glm
// agrees.
TEST_P(LikelihoodModelsTest, PredictsSeparatedEvents) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 4, 5, 6, 7}},
                 {U"whole", {0, 0, 0, 1, 1, 1, 1, 1}},
                 {U"partly", {0, 0, 0, 0, 1, 1, 1, 1}}});
  const std::pair<Text, std::vector<double>> kChances[] = {{U"whole", {0, 0, 0, 1, 1, 1, 1, 1}},
                                                           {U"partly", {0, 0, 0, 0.5, 0.5, 1, 1, 1}}};
  const double deviances[] = {0, 4 * std::log(2)};
  for (const Link::Kind link : {Link::kLogit, Link::kProbit}) {
    for (std::size_t i = 0; i < std::size(kChances); ++i) {
      const auto& [response, chances] = kChances[i];
      SCOPED_TRACE(testing::Message() << ToUtf8(response) << ", link " << link);
      ModelRequest query{.response = response, .effects = {{U"x"}}};
      query.parameters.distribution = Family::kBinary;
      query.parameters.linkFunction = link;
      query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kKeepLevelOrder;
      query.parameters.scoreVarFlags = 0xFFFFFF;
      query.scoreCode.emplace();
      const ModelResult answer = Fit(query);
      EXPECT_EQ(StatusOf(answer), 1);
      EXPECT_THAT(std::string(answer.Find(U"ConvergenceStatus")->Columns()[1].TextAt(0)),
                  testing::StartsWith("The data are separated"));
      EXPECT_NEAR(Cell(answer, U"FitStatistics", "-2 log-likelihood", U"Value"), deviances[i], 1e-4);
      EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "x", U"StdErr")));
      const auto code = FromUtf8(std::string(answer.Find(U"CodeGen")->Columns()[0].Texts()));
      for (std::vector<double> found :
           {ReadNumbers(address, answer.temporaryTables.at(0))[U"_ILINK_"],
            Numbers(Collect(*OpenScores(address, {{"M"}, code, {U"x"}})), U"P_" + response)}) {
        std::ranges::sort(found);  // in the order of a single process
        EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(1e-4), chances));
      }
    }
  }
}

// The estimate of a level without events is infinite, but the others are the same as without its rows. The
// level matters as much as the likelihood shows.
TEST_P(LikelihoodModelsTest, FindsErrorsDespiteALevelWithoutEvents) {
  AddOutcomes(1, 30);
  for (const ExpectedModel& its : kExpectedModels) {
    const bool hasEvents = its.response == U"event" || its.response == U"count" || its.response == U"hits";
    if (!hasEvents || its.link == Link::kIdentity || its.family == Family::kBetaBinomial) continue;
    ModelRequest query = QueryOf(its);
    const ModelResult answer = Fit(query);
    ExpectModel(answer, its, 0, "size       0");
    EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "size      -1", U"StdErr")));
    EXPECT_THAT(std::string(answer.Find(U"ConvergenceStatus")->Columns()[1].TextAt(0)),
                testing::HasSubstr("(size -1)"));
    if (its.family == Family::kGeneralizedPoisson) continue;  // has no tests
    query.effects.pop_back();
    query.classes.clear();
    const double without = Cell(Fit(query), U"FitStatistics", "-2 log-likelihood", U"Value");
    EXPECT_NEAR(Cell(answer, U"Tests3", "size", U"ChiSq"), without - its.deviance, 1e-4);
  }
}

// Rows of a group that has only zeros have a mean of 0. The other means agree with R's glm, also for the
// distributions with a scale, since these counts vary little.
TEST_P(LikelihoodModelsTest, PredictsGroupsWithoutEvents) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8}},
                 {U"ward", {}, {"p", "p", "q", "q", "r", "r", "p", "r"}},
                 {U"o", {0, 0.5, 0, 0.2, 0, 0, 1, 0}},
                 {U"w", {1, 2, 1, 1, 3, 1, 1, 2}},
                 {U"count", {3, 1, 4, 2, 0, 0, 5, 0}},
                 {U"same", {0, 0, 4, 4, 0, 0, 0, 0}},
                 {U"similar", {1, 1, 1000, 1001, 0, 0, 2, 0}},
                 {U"none", std::vector<double>(8)}});
  ModelRequest plain{.response = U"count", .effects = {{U"ward"}}};
  plain.parameters.scoreVarFlags = 0xFFFFFF;
  ModelRequest weighted = plain;
  weighted.effects.push_back({U"x"});
  weighted.weight = U"w";
  weighted.offset = U"o";
  ModelRequest never = plain, constant = plain, similar = plain;
  never.response = U"none";
  constant.response = U"same";
  similar.response = U"similar";
  const std::vector<double> means{0, 0, 0, 3, 3, 3, 3, 3}, zeros(8),
      weightedMeans{0, 0, 0, 1.267572, 2.175294, 2.641628, 3.358372, 4.381840};
  const Relay others = ForOtherClients(address);
  using Case = std::tuple<Family::Kind, ModelRequest, std::vector<double>>;
  for (auto [family, query, expected] :
       {Case{Family::kPoisson, plain, means},
        {Family::kPoisson, weighted, weightedMeans},
        {Family::kPoisson, never, zeros},
        {Family::kNegativeBinomial, plain, means},
        {Family::kNegativeBinomial, never, zeros},
        {Family::kNegativeBinomial, constant, {0, 0, 0, 0, 0, 0, 4, 4}},
        {Family::kNegativeBinomial, similar, {0, 0, 0, 4. / 3, 4. / 3, 4. / 3, 1000.5, 1000.5}},
        {Family::kGeometric, plain, means},
        {Family::kGeneralizedPoisson, plain, means}}) {
    SCOPED_TRACE(testing::Message() << "distribution " << family << ", " << ToUtf8(query.response));
    query.parameters.distribution = family;
    const ModelResult answer = Fit(query);
    EXPECT_THAT(std::string(answer.Find(U"ConvergenceStatus")->Columns()[1].TextAt(0)),
                testing::HasSubstr("counts of 0"));
    std::vector<double> found = ReadNumbers(address, answer.temporaryTables.at(0))[U"_ILINK_"];
    std::ranges::sort(found);  // in the order of a single process
    EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(1e-5), expected));
    const std::string scored = AskFitModel(others.address, {"M"}, query).temporaryTables.at(0);
    const std::vector<double> ofOthers = ReadNumbers(address, scored)[U"_ILINK_"];
    EXPECT_TRUE(std::ranges::all_of(ofOthers, [](double mean) { return std::isnan(mean); }));
  }
}

// The levels explain the numbers of a rare one except for rounding errors, which must not count as a column.
TEST_P(LikelihoodModelsTest, PredictsOthersBesideARareLevelWithSimilarNumbers) {
  constexpr int kRows = 5000;
  std::vector<std::string> type;
  std::vector<double> income, event;
  double events = 0;
  for (int i = 0; i < kRows; ++i) {
    const bool isRare = i % 200 == 7;
    type.push_back(isRare ? "rare" : i % 9 == 0 ? "often" : "mostly");
    income.push_back(isRare ? 4 + 0.2 * (i * 31 % 17) / 17 : std::exp(i * 7919 % 10'007 / 10'007.0 * 3));
    event.push_back(i * 104'729LL % 1009 < 250);
    events += event.back();
  }
  AddTable("M", {{U"type", {}, type}, {U"income", income}, {U"event", event}});
  for (const Family::Kind family : {Family::kBinary, Family::kPoisson}) {
    ModelRequest query{.response = U"event", .effects = {{U"type"}, {U"income"}, {U"type", U"income"}}};
    query.parameters.distribution = family;
    query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kKeepLevelOrder;
    query.parameters.scoreVarFlags = 0x80;
    const std::string scored = Fit(query).temporaryTables.at(0);
    const QJTable rows = AskRows(address, {.rows = {scored}, .columns = {U"_ILINK_"}});
    const std::span<const double> means = rows.Columns()[0].Numbers();
    EXPECT_NEAR(std::accumulate(means.begin(), means.end(), 0.0), events, 1e-3) << family;
  }
}

// Beyond a mean of 0, or a probability of 0 or 1, there is no likelihood. R's glm agrees.
TEST_P(LikelihoodModelsTest, PredictsGroupsAtTheLimitOfTheMean) {
  AddTable("M", {{U"ward", {}, {"p", "p", "p", "q", "q", "q", "r", "r", "r"}},
                 {U"cases", {0, 0, 0, 1, 2, 3, 4, 4, 4}},
                 {U"tries", {4, 4, 4, 4, 4, 4, 4, 4, 4}}});
  ModelRequest counts{.response = U"cases", .effects = {{U"ward"}}};
  counts.parameters.linkFunction = Link::kIdentity;
  counts.parameters.scoreVarFlags = 0xFFFFFF;
  ModelRequest events = counts;
  events.trials = U"tries";
  Selection all{.table = "M"}, byWard = all;
  byWard.by.columns = {U"ward"};
  for (const auto& [family, query, unit] : {std::tuple{Family::kPoisson, counts, 1.0},
                                            {Family::kGeometric, counts, 1.0},
                                            {Family::kNone, events, 0.25}}) {
    SCOPED_TRACE(testing::Message() << "distribution " << family);
    ModelRequest its = query;
    its.parameters.distribution = family;
    const std::vector<double> expected{0, 0, 0, 2 * unit, 2 * unit, 2 * unit, 4 * unit, 4 * unit, 4 * unit};
    for (const Selection& rows : {all, byWard}) {
      std::vector<double> found = ReadNumbers(address, Fit(its, rows).temporaryTables.at(0))[U"_ILINK_"];
      std::ranges::sort(found);  // in the order of a single process
      EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(1e-5), expected));
    }
  }
}

// The more rows there are, the more of them are near the limit. Compared with a slow search in Python.
TEST_P(LikelihoodModelsTest, FitsManyRowsAtTheLimitOfTheMean) {
  constexpr int kRows = 4000;
  std::vector<Column> columns{{U"x", {}}, {U"z", {}}, {U"count", {}}, {U"event", {}}};
  for (int i = 0; i < kRows; ++i) {
    const double rank = (i + 0.5) / kRows, chance = (i * 7919 % kRows + 0.5) / kRows;
    const double x = std::log(rank / (1 - rank)), z = i * 37 % 101;
    const double row[] = {x, z, std::floor(-std::log(chance) * std::exp(0.5 + 0.3 * x + z / 500)),
                          chance < 1 / (1 + std::exp(1 - x)) ? 1.0 : 0.0};
    for (std::size_t column = 0; column < columns.size(); ++column)
      columns[column].values.push_back(row[column]);
  }
  AddTable("M", columns);
  for (const auto& [family, link, response, deviance] :
       {std::tuple{Family::kPoisson, Link::kIdentity, U"count", 18057.86293},
        {Family::kGeometric, Link::kIdentity, U"count", 13647.08437},
        {Family::kBinary, Link::kIdentity, U"event", 4517.35677},
        {Family::kBinary, Link::kLog, U"event", 4450.04488}}) {
    ModelRequest query{.response = response, .effects = {{U"x"}, {U"z"}}};
    query.parameters.distribution = family;
    query.parameters.linkFunction = link;
    query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kKeepLevelOrder;
    EXPECT_NEAR(Cell(Fit(query), U"FitStatistics", "-2 log-likelihood", U"Value"), deviance, 1e-3) << family;
  }
}

// The search shortens many steps before it converges. Near the limit of the mean there is another, lower
// maximum. Compared with R's optim from many starts.
TEST_P(LikelihoodModelsTest, FitsCountsWithAnOutlierByAnIdentityLink) {
  AddTable("M", {{U"x", {7, 9, 0, 1, 4, 3, 2, 2, 8, 7}},
                 {U"z", {2, 9, 4, 9, 4, 8, 0, 7, 6, 4}},
                 {U"count", {1000, 2, 3, 1, 4, 3, 7, 1, 6, 0}}});
  ModelRequest query{.response = U"count", .effects = {{U"x"}, {U"z"}}};
  query.parameters.distribution = Family::kGeometric;
  query.parameters.linkFunction = Link::kIdentity;
  EXPECT_NEAR(Cell(Fit(query), U"FitStatistics", "-2 log-likelihood", U"Value"), 91.41838, 1e-4);
}

// The likelihood grows without limit as the variance tends to 0, but R's glm finds the same means.
TEST_P(LikelihoodModelsTest, PredictsExactResponses) {
  AddTable("M",
           {{U"ward", {}, {"p", "p", "p", "q", "r", "r"}}, {U"share", {0.25, 0.25, 0.25, 0.5, 0.75, 0.75}}});
  Selection all{.table = "M"}, byWard = all;
  byWard.by.columns = {U"ward"};
  for (const Family::Kind family : {Family::kNormal, Family::kGamma, Family::kInverseGaussian, Family::kBeta,
                                    Family::kT, Family::kWeibull, Family::kFoldedNormal}) {
    SCOPED_TRACE(testing::Message() << "distribution " << family);
    ModelRequest query{.response = U"share", .effects = {{U"ward"}}};
    query.parameters.distribution = family;
    query.parameters.scoreVarFlags = 0xFFFFFF;
    for (const Selection& rows : {all, byWard}) {
      const ModelResult answer = Fit(query, rows);
      EXPECT_THAT(std::string(answer.Find(U"ConvergenceStatus")->Columns().end()[-2].TextAt(0)),
                  testing::HasSubstr("predicts most responses exactly"));
      std::map<Text, std::vector<double>> found = ReadNumbers(address, answer.temporaryTables.at(0));
      EXPECT_THAT(found[U"_ILINK_"], testing::Pointwise(testing::DoubleNear(1e-6), found[U"share"]));
    }
  }
}

// Means computed in R by integrating y * dweibull(y) and y times the density of the folded normal
// distribution.
TEST_P(LikelihoodModelsTest, ProgramsPredictTheMean) {
  AddOutcomes();
  AddTable("N", {{U"x", {0}}, {U"size", {2}}});
  const std::pair<Family::Kind, double> kMeans[] = {{Family::kWeibull, 3.164397836},
                                                    {Family::kFoldedNormal, 3.321049731}};
  for (const auto& [family, mean] : kMeans) {
    ModelRequest query{.response = U"amount", .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}};
    query.parameters.distribution = family;
    query.scoreCode.emplace();
    const ModelResult answer = Fit(query);
    const auto code = FromUtf8(std::string(answer.Find(U"CodeGen")->Columns()[0].Texts()));
    EXPECT_THAT(Numbers(Collect(*OpenScores(address, {{"N"}, code, {U"x"}})), U"P_amount"),
                testing::ElementsAre(testing::DoubleNear(mean, 1e-5)));
  }
}

TEST_P(LikelihoodModelsTest, OmitsStandardErrorsOnRequest) {
  AddOutcomes();
  ModelRequest query{.response = U"amount", .effects = {{U"x"}}};
  query.parameters.distribution = Family::kGamma;
  query.optimization.emplace(OptimizeRequest::UsualOptions()).optimizeFlags =
      QJPLIM_OPTIMIZE_PARMS::kEstimatesOnly;
  const ModelResult answer = Fit(query);
  for (const std::string_view row : {"x", "Scale parameter"}) {
    EXPECT_GT(Cell(answer, U"ParameterEstimates", row, U"Estimate"), 0);
    EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", row, U"StdErr")));
  }
}

// Rows with a negative number of events or more events than trials are skipped.
TEST_P(LikelihoodModelsTest, SkipsImpossibleEvents) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 5, 6}}, {U"hits", {1, -1, 2, 4, 2, 3}}, {U"tries", {3, 3, 3, 3, 3, 3}}});
  ModelRequest query{.response = U"hits", .effects = {{U"x"}}, .trials = U"tries"};
  query.parameters.linkFunction = Link::kLogit;
  EXPECT_EQ(Cell(Fit(query), U"Dimensions", "Number of observations used", U"Value"), 4);
}

TEST_P(LikelihoodModelsTest, RefusesResponsesOutsideTheDistribution) {
  AddTable("M", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 0, -1, 2}}});
  const std::pair<Family::Kind, Status> kRefused[] = {{Family::kPoisson, ZOLT_E_RESPONSE_NEGATIVE},
                                                      {Family::kGamma, ZOLT_E_RESPONSE_NOT_POSITIVE},
                                                      {Family::kBeta, ZOLT_E_RESPONSE_NOT_A_SHARE},
                                                      {Family::kBinomial, ZOLT_E_MODEL_TRIALS_MISSING}};
  for (const auto& [family, status] : kRefused) {
    ModelRequest query{.response = U"y", .effects = {{U"x"}}};
    query.parameters.distribution = family;
    EXPECT_EQ(StatusOfRequest([&] { Fit(query); }), status) << family;
  }
}

TEST_P(LikelihoodModelsTest, RefusesSuchResponsesInOneOfManyGroups) {
  std::vector<Column> columns{{U"group", {}}, {U"x", {}}, {U"y", {}}};
  for (int i = 0; i < 400; ++i) {
    columns[0].values.push_back(i % 100);
    columns[1].values.push_back(i % 7);
    columns[2].values.push_back(i == 250 ? -1 : i % 5);
  }
  AddTable("M", columns);
  Selection rows{.table = "M"};
  rows.by.columns = {U"group"};
  ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  query.parameters.distribution = Family::kPoisson;
  EXPECT_EQ(StatusOfRequest([&] { Fit(query, rows); }), ZOLT_E_RESPONSE_NEGATIVE);
  rows.where = U"y >= 0";
  EXPECT_EQ(Fit(query, rows).groups.size(), 100u);
}

// The expected values are from R.
TEST_P(LikelihoodModelsTest, ScoresRows) {
  AddOutcomes();
  struct Score {
    double amount;  // identifies the row
    std::map<Text, double> values;
  };
  const struct {
    Family::Kind family;
    Text response, trials;
    std::vector<Score> scores;
  } cases[] = {{Family::kBinary,
                U"event",
                U"",
                {{0.205,
                  {{U"_PRED_", -0.8740905525045},
                   {U"_STDP_", 0.4833528945445},
                   {U"_ILINK_", 0.2944038565662},
                   {U"_DEVRESID_", 1.563843209829},
                   {U"_PEARSON_", 1.5481261688205},
                   {U"_RESID_", 3.396694634587},
                   {U"_LEVERAGE_", 0.04853201694751},
                   {U"_STDRESCHI_", 1.5871181653951}}},
                 {7.103, {{U"_DEVRESID_", -1.004228992514}, {U"_PEARSON_", -0.8097674174215}}}}},
               {Family::kBinomial,
                U"hits",
                U"tries",
                {{1.090,
                  {{U"_PRED_", -0.3245382557308},
                   {U"_STDP_", 0.1542216383094},
                   {U"_DEVRESID_", -0.7087212791447},
                   {U"_PEARSON_", -0.6872301665325},
                   {U"_LEVERAGE_", 0.02316887440102},
                   {U"_STDRESCHI_", -0.6953324060908}}},
                 {7.103, {{U"_DEVRESID_", 1.9986071824203}, {U"_RESID_", 1.6445741116526}}}}},
               {Family::kPoisson,
                U"count",
                U"",
                {{1.090, {{U"_PRED_", 0.8521549122622}, {U"_PEARSON_", -0.8781736182030}}}}}};
  for (const auto& [family, response, trials, scores] : cases) {
    ModelRequest query{
        .response = response, .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}, .trials = trials};
    query.parameters.distribution = family;
    if (!trials.empty()) query.parameters.linkFunction = Link::kLogit;
    query.parameters.fitModelFlags =
        QJPLIM_FITMODEL_PARMS::kKeepLevelOrder | QJPLIM_FITMODEL_PARMS::kCopyAllColumns;
    query.parameters.scoreVarFlags = 0xFFFFFF;
    auto found = ReadNumbers(address, Fit(query).temporaryTables.at(0));
    for (const auto& [amount, values] : scores) {
      const std::vector<double>& amounts = found[U"amount"];
      const auto row = static_cast<std::size_t>(std::ranges::find(amounts, amount) - amounts.begin());
      ASSERT_LT(row, amounts.size());
      for (const auto& [name, value] : values) {
        EXPECT_NEAR(found[name].at(row), value, std::abs(value) * 1e-7) << family << ToUtf8(name);
      }
    }
  }
}

// Wald tests with sum-to-zero contrasts.
TEST_P(LikelihoodModelsTest, TestsEffects) {
  AddOutcomes();
  ModelRequest query{
      .response = U"count", .effects = {{U"x"}, {U"size"}, {U"x", U"size"}}, .classes = {U"size"}};
  query.parameters.distribution = Family::kPoisson;
  ModelResult answer = Fit(query);
  EXPECT_NEAR(Cell(answer, U"Tests3", "x", U"ChiSq"), 62.03620887, 1e-7);
  EXPECT_NEAR(Cell(answer, U"Tests3", "size", U"ChiSq"), 6.338295328, 1e-8);
  EXPECT_NEAR(Cell(answer, U"Tests3", "x*size", U"ChiSq"), 1.223683308, 1e-8);

  // For effects without classes only on request.
  query.effects = {{U"x"}, {U"o"}};
  EXPECT_FALSE(Fit(query).Find(U"Tests3"));
  query.parameters.selectTables = model_table::tests3 | model_table::parameterEstimates;
  answer = Fit(query);
  const double z = Cell(answer, U"ParameterEstimates", "x", U"zValue");
  EXPECT_NEAR(Cell(answer, U"Tests3", "x", U"ChiSq"), z * z, 1e-9 * z * z);
  query.parameters.selectTables = 0;

  // The remaining model is refitted.
  query.effects = {{U"x"}, {U"size"}, {U"o"}, {U"w"}};
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kSelect;
  query.parameters.stayLevel = 0.05;
  answer = Fit(query);
  query.effects = {{U"x"}};
  query.parameters.fitModelFlags = 0;
  const ModelResult alone = Fit(query);
  for (const TextView column : {U"Estimate", U"StdErr"}) {
    const double expected = Cell(alone, U"ParameterEstimates", "x", column);
    EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", column), expected, expected * 1e-7);
  }
  EXPECT_EQ(Cell(answer, U"ParameterEstimates", "o", U"Estimate"), 0);
}

// After the least significant effect has been removed, others may become significant. Compared with R's glm.
TEST_P(LikelihoodModelsTest, RefitsAfterRemovingEachEffect) {
  std::vector<Column> columns{{U"a", {}}, {U"b", {}},    {U"c", {}},   {U"d", {}},
                              {U"y", {}}, {U"copy", {}}, {U"many", {}}};
  for (int k = 0; k < 30 * 80; ++k) {
    const int i = k / 80;
    const double a = i * 30 % 23 / 4.0, b = i * 39 % 17 / 3.0;
    const double y = std::floor(std::exp(0.3 + 0.1 * a - 0.08 * b) * (i * 7 % 31 / 12.0));
    const double row[] = {a, b, i * 35 % 19 / 5.0, i * 3 % 7 + 0.0, y, k % 80 + 0.0, y > 1 ? 1.0 : 0.0};
    for (std::size_t column = 0; column < columns.size(); ++column)
      columns[column].values.push_back(row[column]);
  }
  AddTable("M", columns);
  ModelRequest query{.response = U"y", .effects = {{U"a"}, {U"b"}, {U"c"}, {U"d"}}};
  query.parameters.distribution = Family::kPoisson;
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kSelect | QJPLIM_FITMODEL_PARMS::kShowSelected;
  query.parameters.stayLevel = 0.05;
  Selection byCopy{.table = "M"};
  byCopy.by.columns = {U"copy"};
  for (Selection rows : {Selection{"M", U"copy = 0"}, byCopy}) {
    const ModelResult answer = Fit(query, rows);
    EXPECT_EQ(answer.Find(U"ParameterEstimates")->Rows(), 2);
    EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "a", U"Probz"), 0.0336, 0.0001);

    // Other clients expect that the effects of logistic models are all tested with the first fit.
    ModelRequest logistic = query;
    logistic.response = U"many";
    logistic.parameters.distribution = Family::kBinary;
    logistic.parameters.stayLevel = 0.1;
    EXPECT_NEAR(Cell(Fit(logistic, rows), U"ParameterEstimates", "a", U"Probz"), 0.0621, 0.0001);
    rows.asOtherClient = true;
    EXPECT_EQ(Fit(logistic, rows).Find(U"ParameterEstimates")->Rows(), 1);
  }
}

// Same result as for separate fits.
TEST_P(LikelihoodModelsTest, FitsEachGroup) {
  AddOutcomes();
  Selection rows{.table = "M"};
  rows.by.columns = {U"size"};
  for (const Family::Kind family : {Family::kPoisson, Family::kGeometric}) {
    ModelRequest query{.response = U"count", .effects = {{U"x"}}, .offset = U"o"};
    query.parameters.distribution = family;
    const ModelResult together = Fit(query, rows);
    ASSERT_EQ(together.groups.size(), 3u);
    for (std::size_t size = 0; size < 3; ++size) {
      const Text where = U"size = " + Text(1, U'0' + char32_t(size));
      const ModelResult alone = Fit(query, {.table = "M", .where = where});
      for (const TextView column : {U"Estimate", U"StdErr", U"Probz"}) {
        const double expected = Cell(alone, U"ParameterEstimates", "x", column);
        EXPECT_NEAR(Cell(together, U"ParameterEstimates", "x", column, size), expected,
                    std::abs(expected) * 1e-7);
      }
    }
  }
}

}  // namespace
}  // namespace zolt
