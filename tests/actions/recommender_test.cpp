// Recommendations for users.
#include <gmock/gmock.h>

#include <random>

#include "client/rows.h"
#include "engines/recommender/recommender_method.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "tests/actions/recommender_fixture.h"
#include "tests/relay.h"

namespace zolt {
namespace {

using testing::ElementsAre;

TEST_P(RecommenderTest, MatchesKnownExamples) {
  Learn(kKnown);
  EXPECT_THAT(Best(UsualRecommendParms(MethodKind::Avg), "a"), ElementsAre("l 3.66667"));
  EXPECT_EQ(Best(UsualRecommendParms(MethodKind::Avg), "nobody").size(), 4u);
  // Item l has three ratings with the mean 10/3. Our own client adds ten of 3.25.
  EXPECT_THAT(Best(UsualRecommendParms(MethodKind::Avg), "nobody"), testing::Contains("l 3.24176"));
  const Relay others = ForOtherClients(address);
  EXPECT_THAT(LinesOf(AskRecommendations(others.address, "R", UsualRecommendParms(MethodKind::Avg),
                                         {.users = {"nobody"}})),
              testing::Contains("l 3.27381"));
  EXPECT_THAT(Best(UsualRecommendParms(MethodKind::SlopeOne), "a"), ElementsAre("l 4.625"));
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.simMeasure = 1;
  nearest.simThreshold = 0.5;
  EXPECT_THAT(Best(nearest, "a"), ElementsAre("l 4.20231"));
}

TEST_P(RecommenderTest, UsesAllRatingsOfSimilarItems) {
  Learn("a:i5i1j3 b:i4j2k5 c:i2j4k1 d:i5j1k4");
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.simMeasure = 1;
  nearest.simThreshold = 0.5;
  EXPECT_THAT(Best(nearest, "a"), ElementsAre("k 3.14824"));
}

TEST_P(RecommenderTest, FindsExactFactorsAndNeverGetsWorse) {
  Learn("w:p4q8 x:p1q2 y:p2q4 z:p3");
  const auto predicted = [&](const RecommendParms& parameters) {
    return AskRecommendations(address, "R", parameters, {.users = {"z"}}).Columns()[4].Numbers()[0];
  };
  RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
  parameters.recomFlags = parameters.kDetails;
  parameters.svdTechnique = 2;
  parameters.maxIterations = 50;
  parameters.seed = 1;
  const std::vector<QJTable> tables = BuildMethod(address, "R", parameters);
  ASSERT_EQ(tables.size(), 2u);
  const std::span<const double> objective = tables[0].Columns()[2].Numbers();
  ASSERT_EQ(objective.size(), 50u);
  for (std::size_t i = 1; i < objective.size(); ++i) EXPECT_LE(objective[i], objective[i - 1] + 1e-12);
  EXPECT_NEAR(predicted(parameters), 6, 1e-6);

  parameters.svdTechnique = parameters.kSearch;
  parameters.gconv = 1e-9;
  parameters.maxIterations = 200;
  for (const int loss : {FactorRules::kSquares, FactorRules::kDivergence}) {
    parameters.lossKind = loss;
    const std::vector<QJTable> searched = BuildMethod(address, "R", parameters);
    EXPECT_LT(searched.at(1).Columns()[2].Numbers().back(), 1e-9);
    EXPECT_NEAR(predicted(parameters), 6, 1e-3);
  }
}

TEST_P(RecommenderTest, PredictsMoreThanTheBestRating) {
  Learn("x:a5c5 y:a1b3c1");
  EXPECT_THAT(Best(UsualRecommendParms(MethodKind::SlopeOne), "x"), ElementsAre("b 7"));
  DropRecommender(address, "R");
  AskDrop(address, "T");
  Learn("a:i5j5 b:i3j4k5l4 c:i2j3k5l4 d:i2j2k3l3 e:m1");
  EXPECT_THAT(Best(UsualRecommendParms(MethodKind::SlopeOne), "a"), ElementsAre("k 6.66667", "l 6", "m 0"));
}

TEST_P(RecommenderTest, DoesNotDependOnInitialFactors) {
  Learn("a:i5j5 b:i5j5k5 c:i5k5 d:j5k5 e:l1");
  RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
  parameters.svdTechnique = parameters.kSearch;
  parameters.factorCount = 3;
  parameters.seed = 1;
  const auto tell = [&](const char* user) {
    return AskRecommendations(address, "R", parameters, {.users = {user}, .where = U"item ne 'l'"});
  };
  parameters.maxIterations = 100;
  BuildMethod(address, "R", parameters);
  EXPECT_NEAR(tell("a").Columns()[4].Numbers()[0], 5, 1);
  BuildMethod(address, "R", parameters, U"user ne 'e'");  // users without ratings have no factors
  const QJTable ofMeans = tell("e");
  EXPECT_THAT(ofMeans.Columns()[4].Numbers(), ElementsAre(3, 3, 3));
}

// For any order and distribution of rows.
TEST_P(RecommenderTest, UsesTheBestOfSeveralRatings) {
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.simMeasure = 1;
  nearest.neighbourhoodMode = 1;  // 0 neighbours: only the nearest one
  std::vector<std::string> found;
  for (const char* const ratings :
       {"a:i5i1j3 b:i4j2k5 c:i2j4k1 d:i5j1k4", "a:i1j3 b:i4j2k5 c:i2j4k1 d:i5j1k4 a:i5"}) {
    Learn(ratings);
    found.push_back(Best(nearest, "a").at(0));
    DropRecommender(address, "R");
    AskDrop(address, "T");
  }
  EXPECT_EQ(found[0], found[1]);
}

// Sums of tenths are inexact.
TEST_P(RecommenderTest, RecognizesTies) {
  AddTable("T", {{U"user", {}, {"a", "a", "b", "b", "c", "c", "d", "d", "e", "e"}},
                 {U"item", {}, {"i", "j", "i", "k", "j", "k", "i", "l", "j", "l"}},
                 {U"rate", {1, 1, 1, 1.1, 1, 1.2, 1, 1.3, 1, 1}}});
  MakeRecommender(address, "R", {});
  Teach("T");
  const QJTable found =
      AskRecommendations(address, "R", UsualRecommendParms(MethodKind::SlopeOne), {.users = {"a"}});
  EXPECT_THAT(found.Columns()[4].Numbers(), ElementsAre(1.15, 1.15));
}

// Two items are equally similar to k, but their products are added in different orders. Both must count.
TEST_P(RecommenderTest, KeepsNeighboursThatTie) {
  AddTable("T", {{U"user", {}, {"a", "a", "b", "b", "c", "c", "d", "d", "e", "e", "f", "f", "g", "g"}},
                 {U"item", {}, {"i", "j", "k", "i", "k", "i", "k", "i", "k", "j", "k", "j", "k", "j"}},
                 {U"rate", {5, 2, 1.1, 1.3, 1.7, 0.7, 0.9, 2.3, 0.9, 2.3, 1.7, 0.7, 1.1, 1.3}}});
  MakeRecommender(address, "R", {});
  Teach("T");
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.simMeasure = 1;
  nearest.neighbourhoodMode = 1;
  nearest.numNeighbours = 1;
  EXPECT_THAT(Best(nearest, "a"), ElementsAre("k 2.78333"));
}

TEST_P(RecommenderTest, RecommendsTheSameToOneAndToMany) {
  const std::vector<std::string> names = Learn(60, 200, [](int user, int item) -> std::optional<double> {
    if ((user * 7 + item * item) % 11 > 3) return {};
    return 1 + (user * item + item / 7) % 5;
  });
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.neighbourhoodMode = 1;
  nearest.numNeighbours = 25;
  BuildMethod(address, "R", nearest);
  for (const MethodKind kind : {MethodKind::SlopeOne, MethodKind::Knn, MethodKind::Ensemble}) {
    RecommendParms parameters = UsualRecommendParms(kind);
    if (kind == MethodKind::Ensemble) BuildMethod(address, "R", parameters);
    std::vector<std::string> best, one;
    for (const std::string& name : names) {
      for (const std::string& line : Best(parameters, name)) one.push_back(line);
    }
    EXPECT_EQ(one.size(), 600u);
    EXPECT_EQ(LinesOf(AskRecommendations(address, "R", parameters, {.users = names})), one);
    // The full list must begin with the same items.
    parameters.nRecommend = 200;
    const QJTable all = AskRecommendations(address, "R", parameters, {.users = names});
    const std::vector<std::string> lines = LinesOf(all);
    for (std::size_t i = 0; i < lines.size(); ++i) {
      if (all.Columns()[3].Numbers()[i] <= 10) best.push_back(lines[i]);
    }
    EXPECT_EQ(best, one);
  }
}

// Results must be identical, although the products with all item factors are computed differently.
TEST_P(RecommenderTest, RecommendsTheSameByFactorsToOneAndToMany) {
  const std::vector<std::string> names = Learn(60, 200, [](int user, int item) -> std::optional<double> {
    if ((user * 7 + item * item) % 11 > 3) return {};
    return 1 + (user * item + item / 7) % 5;
  });
  RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
  parameters.svdTechnique = parameters.kAlternating;
  parameters.factorCount = 13;
  BuildMethod(address, "R", parameters);
  const auto ratingsFor = [&](const std::vector<std::string>& users) {
    const QJTable found = AskRecommendations(address, "R", parameters, {.users = users});
    const std::span<const double> ratings = found.Columns()[4].Numbers();
    return std::vector(ratings.begin(), ratings.end());
  };
  std::vector<double> one;
  for (const std::string& name : names) {
    const std::vector<double> recommended = ratingsFor({name});
    one.insert(one.end(), recommended.begin(), recommended.end());
  }
  EXPECT_EQ(one.size(), 600u);
  EXPECT_EQ(ratingsFor(names), one);
}

TEST_P(RecommenderTest, OmitsKnownItemsWithMissingRatings) {
  Learn("x:p1q2r. y:p1q4 z:p5q5r3");
  for (const MethodKind kind : {MethodKind::Avg, MethodKind::SlopeOne}) {
    EXPECT_TRUE(Best(UsualRecommendParms(kind), "x").empty());
    EXPECT_EQ(Best(UsualRecommendParms(kind), "y").size(), 1u);
  }
}

TEST_P(RecommenderTest, SavesRecommendationsForAllUsers) {
  Learn(kKnown);
  const QJTable answer = AskRecommendations(address, "R", UsualRecommendParms(MethodKind::SlopeOne),
                                            {.userTable = "T", .asTable = true});
  const std::string name(answer.Columns()[2].TextAt(1));
  const QJTable rows =
      AskRows(address, {.rows = {name}, .columns = {U"User", U"Item", U"Rating"}, .order = {{U"User"}}});
  ASSERT_EQ(rows.Rows(), 2u);  // b and c have rated all items
  EXPECT_EQ(rows.Columns()[0].TextAt(0), "a");
  EXPECT_EQ(rows.Columns()[2].Numbers()[0], 4.625);
  EXPECT_EQ(rows.Columns()[1].TextAt(1), "k");
  AskDrop(address, name);
}

TEST_P(RecommenderTest, ReportsTheErrorForHeldOutRatings) {
  Learn("w:p9 x:p1q2r1 y:p1q4r1 z:p5r5");
  RecommendParms parameters = UsualRecommendParms(MethodKind::SlopeOne);
  parameters.holdProportion = 0.34;
  parameters.perUserCount = 2;
  parameters.seed = 1;
  BuildMethod(address, "R", parameters);
  EXPECT_THAT(Best(parameters, "z"), ElementsAre(testing::AnyOf("q 6", "q 8")));
  const std::vector<QJTable> known = AskRecommender(address, "R", {"SlopeOne"});
  ASSERT_EQ(known.size(), 1u);
  const QJTabColumn& labels = known[0].Columns()[1];
  EXPECT_EQ(labels.TextAt(known[0].Rows() - 1), "Hold-out root mean squared error");

  parameters.methodKind = MethodKind::Svd;
  parameters.recomFlags = parameters.kDetails;
  const std::vector<QJTable> fit = BuildMethod(address, "R", parameters);
  std::vector<Text> names;
  for (const QJTabColumn& column : fit.at(1).Columns()) names.push_back(column.Name());
  EXPECT_THAT(names,
              ElementsAre(U"Recommender", U"NumFunc", U"Objective", U"RMSE", U"MAE", U"RMSEHold", U"MAEHold",
                          U"PrecisionHold", U"RecallHold", U"TrueNRHold", U"AccuracyHold"));
}

// Few noisy ratings per user: small penalties overfit, and large ones remove the users' preferences.
TEST_P(RecommenderTest, ChoosesASuitablePenalty) {
  std::vector<double> errors;
  for (const double unit : {1, 10}) {
    std::mt19937 random(1);
    Learn(200, 60, [&](int user, int item) -> std::optional<double> {
      const double noise = static_cast<double>(random() % 2001) / 1000 - 1, taste = user % 2 == item % 2;
      if (random() % 4 > 0) return {};
      return unit * (2 + 2 * taste + noise);
    });
    RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
    parameters.svdTechnique = parameters.kAlternating;
    parameters.factorCount = 5;
    parameters.maxIterations = 50;
    parameters.seed = 1;
    parameters.holdProportion = 0.9;
    for (const double penalty : {kMissing, 0.01 * unit, 2 * unit}) {
      parameters.svdLambda = penalty;
      BuildMethod(address, "R", parameters);
      const QJTable known = AskRecommender(address, "R", {"SVD"}).at(0);
      errors.push_back(std::stod(std::string(known.Columns()[2].TextAt(known.Rows() - 1))) / unit);
    }
    DropRecommender(address, "R");
    AskDrop(address, "T");
  }
  EXPECT_LT(errors[0], 0.9 * errors[1]);
  EXPECT_LT(errors[0], 0.9 * errors[2]);
  for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(errors[i], errors[i + 3], 1e-6);
}

TEST_P(RecommenderTest, RefusesInvalidParameters) {
  Learn(kKnown);
  const auto expect = [](Status status, const auto& ask) {
    try {
      ask();
      ADD_FAILURE() << "The request has succeeded.";
    } catch (const RequestFailed& failure) {
      EXPECT_EQ(failure.reply.status, status);
    }
  };
  expect(ZOLT_E_RECOM_EXISTS, [&] { MakeRecommender(address, "r", {}); });
  expect(ZOLT_E_RECOM_NOT_FOUND, [&] { DropRecommender(address, "S"); });
  expect(ZOLT_E_RECOM_ENSEMBLE_EMPTY,
         [&] { BuildMethod(address, "R", UsualRecommendParms(MethodKind::Ensemble)); });
  Connection unauthorized(address);
  QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
  header.subAction = recommender::drop;
  unauthorized.Write(header);
  unauthorized.AnswerChallenge(17);
  EXPECT_EQ(unauthorized.ReadStatus().status, ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(AskRecommender(address, "R").size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(Processes, RecommenderTest, kProcesses);

}  // namespace
}  // namespace zolt
