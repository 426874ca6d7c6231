// Recommendation methods that combine others or use more than ratings.
#include <gmock/gmock.h>

#include <cmath>
#include <map>

#include "client/rows.h"
#include "request/action_codes.h"
#include "tests/actions/recommender_fixture.h"
#include "tests/await.h"
#include "tests/relay.h"

namespace zolt {
namespace {

using testing::ElementsAre;

class RecommenderMethodsTest : public RecommenderTest {
 protected:
  // Parameters of the nearest-neighbour method.
  static RecommendParms NearestNeighbours() {
    RecommendParms parameters = UsualRecommendParms(MethodKind::Knn);
    parameters.simMeasure = 1;
    parameters.simThreshold = 0.5;
    return parameters;
  }
  void LearnClusters() const {
    Learn(kKnown);
    AddTable("U", {{U"user", {}, {"a", "b", "c", "d"}}, {U"x", {0, 1, 3, 100}}});
    Teach("U", RecommenderSource::Users);
  }
  // Parameters of the method that uses clusters of similar users.
  static RecommendParms UserClusters() {
    RecommendParms parameters = UsualRecommendParms(MethodKind::Cluster);
    parameters.clusterSide = parameters.kUsers;
    parameters.neighbourhoodMode = 1;
    parameters.numNeighbours = 2;
    return parameters;
  }
  static MethodOptions TwoClusters() {
    MethodOptions parts;
    parts.clusters.columns = {U"x"};
    parts.clusters.parameters.numClusters = 2;
    parts.clusters.parameters.maxIterations = 50;
    parts.clusters.parameters.seed = 1;
    return parts;
  }
};

TEST_P(RecommenderMethodsTest, CombinesThePredictionsOfOtherMethods) {
  Learn(kKnown);
  BuildMethod(address, "R", NearestNeighbours());
  BuildMethod(address, "R", UsualRecommendParms(MethodKind::SlopeOne));
  const struct {
    std::uint32_t flags;
    double ofNearest, ofSlopes, predicted;
  } kExpected[] = {{0, 0.475458, 0.470933, 4.17609},
                   {RecommendParms::kNormalizedWeights, 0.502501, 0.497499, 4.41260}};
  for (const auto& [flags, ofNearest, ofSlopes, predicted] : kExpected) {
    RecommendParms parameters = UsualRecommendParms(MethodKind::Ensemble);
    parameters.recomFlags = parameters.kDetails | flags;
    const std::vector<QJTable> tables = BuildMethod(address, "R", parameters);
    ASSERT_EQ(tables.size(), 4u);
    EXPECT_EQ(tables[1].Name(), U"RecommenderEnsemInfo");
    EXPECT_EQ(tables[1].Columns()[3].TextAt(0), "KNN");
    EXPECT_THAT(tables[1].Columns()[4].Numbers(),
                ElementsAre(testing::DoubleNear(ofNearest, 5e-7), testing::DoubleNear(ofSlopes, 5e-7)));
    const QJTable found = AskRecommendations(address, "R", parameters, {.users = {"a"}});
    EXPECT_NEAR(found.Columns()[4].Numbers()[0], predicted, 5e-6);
  }
  // The ensemble is dropped with its members.
  BuildMethod(address, "R", NearestNeighbours());
  EXPECT_EQ(AskRecommender(address, "R")[1].Rows(), 2u);
}

// The members were trained with the ratings that are held out of the ensemble, which must not improve its
// reported error.
TEST_P(RecommenderMethodsTest, ReportsTheErrorOfEnsemblesForNewRatings) {
  constexpr int kUsers = 300, kItems = 60;
  std::map<std::pair<std::string, std::string>, double> unseen;
  const auto pick = [](int i, int salt) { return std::sin(12.9898 * i + 78.233 * salt) * 43758.5453; };
  const auto draw = [&](int i, int salt) { return pick(i, salt) - std::floor(pick(i, salt)) - 0.5; };
  const auto rate = [&](int user, int item) -> std::optional<double> {
    const int cell = user * kItems + item;
    if (draw(cell, 1) > -0.3) return {};
    const double its = std::round(3 + 2 * draw(user, 2) + 2 * draw(item, 3) + 2.5 * draw(cell, 4));
    if (draw(cell, 5) <= 0.4) return its;
    unseen[{std::to_string(1000 + user), std::to_string(1000 + item)}] = its;
    return {};
  };
  const std::vector<std::string> names = Learn(kUsers, kItems, rate);
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.neighbourhoodMode = 1;
  nearest.numNeighbours = 5;
  BuildMethod(address, "R", nearest);
  BuildMethod(address, "R", UsualRecommendParms(MethodKind::SlopeOne), U"item ne '1000'");
  RecommendParms parameters = UsualRecommendParms(MethodKind::Ensemble);
  parameters.holdProportion = 0.9;
  parameters.perUserCount = 2;
  parameters.seed = 1;
  parameters.recomFlags = parameters.kNormalizedWeights;
  parameters.nRecommend = kItems;
  BuildMethod(address, "R", parameters);
  const QJTable known = AskRecommender(address, "R", {"EM"}).at(0);
  const double reported = std::stod(std::string(known.Columns()[2].TextAt(known.Rows() - 1)));

  const QJTable all = AskRecommendations(address, "R", parameters, {.users = names});
  double squares = 0, count = 0;
  for (std::size_t i = 0; i < all.Rows(); ++i) {
    const auto found =
        unseen.find({std::string(all.Columns()[1].TextAt(i)), std::string(all.Columns()[2].TextAt(i))});
    if (found == unseen.end()) continue;
    squares += std::pow(all.Columns()[4].Numbers()[i] - found->second, 2);
    ++count;
  }
  EXPECT_GT(count, 250);
  EXPECT_NEAR(reported, std::sqrt(squares / count), 0.06);
}

TEST_P(RecommenderMethodsTest, PredictsMeansForNewUsers) {
  Learn(kKnown);
  RecommendParms factors = UsualRecommendParms(MethodKind::Svd);
  factors.svdTechnique = factors.kAlternating;
  BuildMethod(address, "R", factors);
  const RecommendParms ensemble = UsualRecommendParms(MethodKind::Ensemble);
  BuildMethod(address, "R", ensemble);
  std::vector<std::string> users(300, "new");
  users[200] = "a";
  const QJTable found = AskRecommendations(address, "R", ensemble, {.users = users});
  EXPECT_EQ(found.Rows(), 299u * 4 + 1);
  EXPECT_THAT(LinesOf(found), testing::Contains("l 3.24176").Times(299));
}

TEST_P(RecommenderMethodsTest, RefusesInvalidEnsembles) {
  Learn(kKnown);
  const RecommendParms parameters = UsualRecommendParms(MethodKind::Ensemble);
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", parameters); }), ZOLT_E_RECOM_ENSEMBLE_EMPTY);
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", parameters, {}, {.members = {"KNN"}}); }),
            ZOLT_E_RECOM_METHOD_NOT_FOUND);
  BuildMethod(address, "R", NearestNeighbours());
  RecommendParms goingOn = parameters;
  goingOn.recomFlags = parameters.kGoOn;
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", goingOn); }), ZOLT_E_RECOM_METHOD_OUTDATED);
  UploadRatings("V", "e:i1j2");
  Teach("V");
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", parameters); }), ZOLT_E_RECOM_METHOD_OUTDATED);
}

TEST_P(RecommenderMethodsTest, LearnsFromSimilarUsers) {
  LearnClusters();
  RecommendParms parameters = UserClusters();
  EXPECT_EQ(StatusOfRequest([&] { Best(parameters, "a"); }), ZOLT_E_RECOM_METHOD_NOT_FOUND);
  parameters.recomFlags = parameters.kDetails | parameters.kClusterTable;
  const std::vector<QJTable> tables = BuildMethod(address, "R", parameters, {}, TwoClusters());
  ASSERT_EQ(tables.size(), 1u);
  EXPECT_EQ(tables[0].Name(), U"Cluster");
  EXPECT_THAT(tables[0].Columns()[2].Numbers(), testing::UnorderedElementsAre(3, 1));
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 4.8125"));

  // The table of clusters exists as long as the method.
  const QJTable detail = AskRecommender(address, "R", {"CLUSTER"}).at(0);
  const std::string members(detail.Columns()[2].TextAt(detail.Rows() - 1));
  EXPECT_EQ(AskRows(address, {.rows = {members}, .columns = {U"x"}}).Rows(), 4u);
  parameters.recomFlags = parameters.kGoOn;
  parameters.numNeighbours = 1;  // now only the nearest neighbour counts
  BuildMethod(address, "R", parameters, {}, TwoClusters());
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 4.75"));
  DropRecommender(address, "R");
  // Tables are released when the request ends, which may be after the client has its reply.
  Await([&] {
    return StatusOfRequest([&] { AskRows(address, {.rows = {members}, .columns = {U"x"}}); }).Failed();
  });
}

// The similarities of b, c and d to a are 50 (as a and b coincide), 1 / 2 and 1 / 4, and their ratings of l
// differ by -0.5, 1.5 and 1.5 from their means.
TEST_P(RecommenderMethodsTest, LimitsSimilarUsersForOtherClients) {
  Learn("a:i3j3 b:i3l2 c:i1l4 d:i2l5 e:i3");
  AddTable("U", {{U"user", {}, {"a", "b", "c", "d", "e"}}, {U"x", {0, 0, 2, 4, 1000}}});
  Teach("U", RecommenderSource::Users);
  RecommendParms nearest = UserClusters(), threshold = nearest;
  nearest.numNeighbours = 10;
  threshold.neighbourhoodMode = 2;
  threshold.simThreshold = 300;  // our own client gets larger similarities, as it standardizes x
  const Relay others = ForOtherClients(address);
  const auto predict = [&](const ServerAddress& client, const RecommendParms& parameters) {
    BuildMethod(client, "R", parameters, {}, TwoClusters());
    return AskRecommendations(client, "R", parameters, {.users = {"a"}}).Columns()[4].Numbers()[0];
  };
  EXPECT_NEAR(predict(address, nearest), 3 + (-0.5 * 50 + 1.5 / 2 + 1.5 / 4) / 50.75, 1e-12);
  EXPECT_NEAR(predict(others.address, nearest), 3 + (-0.5 * 50 + 1.5 / 2) / 50.5,
              1e-12);  // a has two ratings
  EXPECT_NEAR(predict(address, threshold), 2.5, 1e-12);
  EXPECT_NEAR(predict(others.address, threshold), (3 + 11 / 3.0) / 2, 1e-12);  // the means of a and l
}

// Clusters and distances don't depend on the units of the columns.
TEST_P(RecommenderMethodsTest, StandardizesWhatDescribesUsers) {
  const std::vector<std::string> names = Learn(40, 12, [](int user, int item) -> std::optional<double> {
    if ((user + item) % 3 == 0) return {};
    return item % 2 == (user < 20 ? 0 : 1) ? 5 - user % 2 : 1 + item % 3;
  });
  const auto recommend = [&](const ServerAddress& client, double unit) {
    TestColumn age{U"age", {}}, income{U"income", {}}, same{U"same", std::vector<double>(40, 0.1)},
        town{U"town", {}, {}};
    for (int user = 0; user < 40; ++user) {
      age.values.push_back((user < 20 ? 25 : 65) + user % 5);
      income.values.push_back(unit * (user * 17 % 40));
      town.texts.emplace_back(1, static_cast<char>('a' + user % 3));
    }
    AddTable("U", {{U"user", {}, names}, town, age, income, same});
    Teach("U", RecommenderSource::Users);
    AskDrop(address, "U");  // the recommender has its own copy
    MethodOptions parts = TwoClusters();
    parts.clusters.columns = {U"town", U"age", U"income", U"same"};
    BuildMethod(client, "R", UserClusters(), {}, parts);
    return LinesOf(AskRecommendations(client, "R", UserClusters(), {.users = names}));
  };
  const std::vector<std::string> found = recommend(address, 1);
  EXPECT_EQ(found.size(), 160u);
  EXPECT_EQ(recommend(address, 1024), found);
  const Relay others = ForOtherClients(address);
  EXPECT_NE(recommend(others.address, 1024), recommend(others.address, 1));
}

TEST_P(RecommenderMethodsTest, UsesTheFirstRowOfEachName) {
  constexpr std::size_t kOfProcess = 16;  // consecutive rows
  // The first rows of these names are in different processes, and all names have later rows.
  const auto add = [&](const char* table, const Text& key, std::string_view names, std::vector<double> xs) {
    TestColumn name{key, {}, std::vector<std::string>(16 * kOfProcess - 1, "z")}, x{U"x", {}};
    for (std::size_t row = 0; row < name.texts.size(); ++row) {
      const std::size_t i = row % 8, first = (i + 1) * kOfProcess + i;
      if (i < names.size() && row >= first) name.texts[row] = names[i];
      x.values.push_back(i < names.size() && row == first ? xs[i] : row % 3 == 0 ? 0 : 100);
    }
    AddTable(table, {name, x});
  };
  Learn(kKnown);
  add("U", U"user", "abcd", {0, 1, 3, 100});
  Teach("U", RecommenderSource::Users);
  BuildMethod(address, "R", UserClusters(), {}, TwoClusters());
  EXPECT_THAT(Best(UserClusters(), "a"), ElementsAre("l 4.8125"));

  add("I", U"item", "ijlk", {1, 2, 7, 4});
  Teach("I", RecommenderSource::Items);
  const QJTable found =
      AskRecommendations(address, "R", UsualRecommendParms(MethodKind::Avg), {.users = {"a"}});
  EXPECT_THAT(found.Columns().back().Numbers(), ElementsAre(7));
}

TEST_P(RecommenderMethodsTest, LearnsFromSimilarItems) {
  Learn(kKnown);
  RecommendParms parameters = UserClusters();
  parameters.clusterSide = parameters.kItems;
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", parameters, {}, TwoClusters()); }),
            ZOLT_E_RECOM_NO_ITEMS);
  AddTable("I", {{U"item", {}, {"i", "j", "k", "l"}}, {U"x", {0, 100, 1, 3}}});
  Teach("I", RecommenderSource::Items);
  BuildMethod(address, "R", parameters, {}, TwoClusters());
  // User a rates k 5 - 13/4 and i 4 - 10/3 above their means. Their distances from l are 2 and 3, and the
  // mean of l is 10/3.
  const QJTable found = AskRecommendations(address, "R", parameters, {.users = {"a"}});
  ASSERT_EQ(found.Rows(), 1u);
  EXPECT_NEAR(found.Columns()[3].Numbers()[0],
              10 / 3. + ((4 - 10 / 3.) / 2 + (5 - 13 / 4.) / 3) / (1 / 2. + 1 / 3.), 1e-12);
}

// The condition is about a column that the ratings don't have.
TEST_P(RecommenderMethodsTest, ClustersOnlyMatchingMembers) {
  const Relay others = ForOtherClients(address);
  for (const ServerAddress& client : {address, others.address}) {
    LearnClusters();
    AddTable("I", {{U"item", {}, {"i", "j", "k", "l"}}, {U"x", {0, 100, 1, 3}}});
    Teach("I", RecommenderSource::Items);
    for (const auto side : {RecommendParms::kUsers, RecommendParms::kItems}) {
      const auto countMembers = [&] {
        const QJTable detail = AskRecommender(address, "R", {"CLUSTER"}).at(0);
        for (std::size_t row = 0; row < detail.Rows(); ++row) {
          if (detail.Columns()[1].TextAt(row) != GetMessageText(ZOLT_T_RECOMINFO_9B2)) continue;
          return AskRows(address, {.rows = {std::string(detail.Columns()[2].TextAt(row))}, .columns = {U"x"}})
              .Rows();
        }
        return std::size_t{0};
      };
      RecommendParms parameters = UserClusters();
      parameters.clusterSide = side;
      parameters.recomFlags = parameters.kClusterTable;
      BuildMethod(client, "R", parameters, U"x < 100", TwoClusters());
      EXPECT_EQ(countMembers(), 3u);
      // All ratings are used, also by ensembles.
      BuildMethod(client, "R", UsualRecommendParms(MethodKind::Ensemble));
      // Clusters that stay keep their condition, too.
      parameters.recomFlags |= parameters.kGoOn;
      BuildMethod(client, "R", parameters, {}, TwoClusters());
      AskDrop(address, "T");
      UploadRatings("T", kKnown);
      RebuildRecommender(address, "R");
      EXPECT_EQ(countMembers(), 3u);
    }
    DropRecommender(address, "R");
    for (const char* const table : {"T", "U", "I"}) AskDrop(address, table);
  }
}

TEST_P(RecommenderMethodsTest, LearnsAssociationRules) {
  Learn(kKnown);
  RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 3;
  parts.rules.minConfidence = 0.5;
  parts.rules.flags = 2;  // list the itemsets in a table
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.75"));
  const QJTable detail = AskRecommender(address, "R", {"ARM"}).at(0);
  const std::string sets(detail.Columns()[2].TextAt(detail.Rows() - 1));
  EXPECT_EQ(AskRows(address, {.rows = {sets}, .columns = {U"_SetSize_"}}).Rows(), 14u);

  parts.rules.minConfidence = kMissing;
  parameters.recomFlags = parameters.kGoOn;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.5"));
  // Users who know all items get nothing. Other clients get the most frequent items for them.
  EXPECT_THAT(Best(parameters, "b"), testing::IsEmpty());
  const Relay others = ForOtherClients(address);
  const auto known = LinesOf(AskRecommendations(others.address, "R", parameters, {.users = {"b"}}));
  EXPECT_EQ(known.size(), 4u);
  EXPECT_THAT(known[0], testing::EndsWith(" 1"));

  // Two items are too rare for any rule.
  parameters.recomFlags = 0;
  parts.rules.minConfidence = 0.5;
  parts.rules.minSupport = 4;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_EQ(Best(parameters, "nobody").size(), 4u);
  EXPECT_EQ(AskRecommendations(others.address, "R", parameters, {.users = {"nobody"}}).Rows(), 2u);
}

// User a has i, and z, which is too rare for rules.
TEST_P(RecommenderMethodsTest, IgnoresRareItemsInRulesForOurClient) {
  Learn("a:i1z1 b:i1k1 c:i1k1 d:j1l1 e:j1l1 f:j1 g:j1");
  const RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 3;
  parts.rules.minSupport = 2;
  parts.rules.minConfidence = 0.1;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("k 0.66667", "j 0.57143", "l 0.28571"));
  const Relay others = ForOtherClients(address);
  EXPECT_THAT(LinesOf(AskRecommendations(others.address, "R", parameters, {.users = {"a"}})),
              ElementsAre("j 0.57143", "k 0.28571", "l 0.28571"));
}

// The confidences of the rules from i, j and k to l are 2/3, 1/2 and 1/3. User a has rated i twice.
TEST_P(RecommenderMethodsTest, RatesItemsByTheBestThreeRules) {
  Learn("a:i1i1j1k1m1 b:i1l1 c:i1j1l1 d:j1k1l1 e:k1m1 f:j1 g:n1 h:n1 o:n1 p:n1");
  const RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 2;
  parts.rules.minConfidence = 0.1;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.5", "n 0.4"));
}

TEST_P(RecommenderMethodsTest, SharesLabelsWithRulesOnly) {
  Learn(kKnown);
  const auto ask = [&](std::int32_t wanted, MethodKind kind) {
    Connection connection = AskOfX(wanted, kind);
    if (wanted == recommender::dropMethod) return connection.Expect();
    if (kind == MethodKind::Arm) connection.Write(UsualRecommenderRules());
    connection.Authenticate();
    connection.Expect();
  };
  ask(recommender::build, MethodKind::Arm);
  ask(recommender::build, MethodKind::SlopeOne);
  EXPECT_EQ(StatusOfRequest([&] { ask(recommender::build, MethodKind::Knn); }), ZOLT_E_RECOM_METHOD_KIND);
  EXPECT_EQ(StatusOfRequest([&] { ask(recommender::dropMethod, MethodKind::Knn); }),
            ZOLT_E_RECOM_METHOD_NOT_FOUND);
  const auto kinds = [&] {
    std::string all;
    for (const QJTable& each : AskRecommender(address, "R", {"X"})) all += each.Columns()[2].TextAt(0);
    return all;
  };
  EXPECT_EQ(kinds(), "SLOPEONEARM");
  ask(recommender::dropMethod, MethodKind::ByLabel);
  EXPECT_EQ(kinds(), "ARM");
}

TEST_P(RecommenderMethodsTest, AppliesRulesToItemsWithoutRatings) {
  Learn("a:i. b:i.k. c:i.k. d:j.l. e:j.l. f:j.l.");
  RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 2;
  parts.rules.minConfidence = 0.5;
  parameters.recomFlags |= parameters.kGoOn;
  for (int i = 0; i < 2; ++i) {  // without and with existing rules
    BuildMethod(address, "R", parameters, {}, parts);
    EXPECT_THAT(Best(parameters, "a"), ElementsAre("k 0.66667", "j 0.5", "l 0.5"));
  }
}

TEST_P(RecommenderMethodsTest, FindsRulesInSeveralTables) {
  Learn("a:i5j3k4 d:i1j5l2");
  UploadRatings("V", "b:i3j1k2l3 c:i4j3k4l5");
  Teach("V");
  RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 3;
  parts.rules.minConfidence = 0.5;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.75"));
  BuildMethod(address, "R", parameters, U"user ne 'd'", parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.66667"));
}

TEST_P(RecommenderMethodsTest, FindsRulesByAnotherColumnThanUsers) {
  AddTable("T", {{U"user", {}, {"a", "b", "b", "b", "c", "c", "d", "d"}},
                 {U"item", {}, {"i", "i", "k", "j", "i", "k", "i", "j"}},
                 {U"rate", {1, 1, 1, 1, 1, 1, 1, 1}},
                 {U"visit", {1, 2, 2, 3, 4, 4, 5, 6}}});
  MakeRecommender(address, "R", {});
  Teach("T");
  const RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 2;
  parts.rules.minConfidence = 0.4;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("j 0.5", "k 0.5"));
  FillField(parts.rules.transactionColumn, U"visit");
  BuildMethod(address, "R", parameters, {}, parts);
  // There is no rule for j, which never occurs in the same transaction as i.
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("k 0.5", "j 0.33333"));
  // The same if the visits are distributed over two tables.
  AddTable("V",
           {{U"user", {}, {"c", "e"}}, {U"item", {}, {"j", "j"}}, {U"rate", {1, 1}}, {U"visit", {7, 8}}});
  Teach("V");
  parts.rules.minConfidence = 0.3;
  BuildMethod(address, "R", parameters, {}, parts);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("j 0.5", "k 0.5"));
  FillField(parts.rules.transactionColumn, U"nothing");
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", parameters, {}, parts); }),
            ZOLT_E_VAR_NAME_MISSING);
}

TEST_P(RecommenderMethodsTest, SortsBasketsByNameOnRequest) {
  Learn("a:i1j5 b:i3k3 c:i3k3 d:j3l3 e:j3l3 f:j3l3 g:j3 h:l3");
  RecommendParms parameters = UsualRecommendParms(MethodKind::Arm);
  MethodOptions parts;
  parts.rules.maxItems = 2;
  BuildMethod(address, "R", parameters, {}, parts);
  // L occurs with j, which the user rates highly.
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.375", "k 0.25"));
  parameters.recomFlags = parameters.kBasketsByName;
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("l 0.5", "k 0.25"));  // k occurs with i
}

TEST_P(RecommenderMethodsTest, ContinuesTheFitOfFactors) {
  Learn("x:p1q2 y:p2q4 z:p3");
  RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
  parameters.recomFlags = parameters.kDetails;
  parameters.svdTechnique = parameters.kSearch;
  parameters.maxIterations = 3;
  parameters.maxFuncEvals = 100;
  parameters.seed = 1;
  const std::vector<QJTable> first = BuildMethod(address, "R", parameters);
  ASSERT_EQ(first.size(), 3u);
  EXPECT_EQ(first[0].Name(), U"RecommenderLBFGSInfo");
  EXPECT_EQ(first[0].Rows(), 4u);  // including the start
  parameters.recomFlags |= parameters.kGoOn;
  const std::vector<QJTable> second = BuildMethod(address, "R", parameters);
  EXPECT_EQ(second.at(0).Columns()[3].Numbers()[0], first[0].Columns()[3].Numbers()[3]);
  UploadRatings("V", "w:p1");
  Teach("V");
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", parameters); }), ZOLT_E_RECOM_METHOD_OUTDATED);
}

// The ratings are 4 or 2, and a single one is 33.
TEST_P(RecommenderMethodsTest, FindsFactorsDespiteAWrongRating) {
  const auto rate = [](int user, int item) { return (user + item) % 2 == 0 ? 4.0 : 2.0; };
  Learn(30, 20, [&](int user, int item) -> std::optional<double> {
    if ((user * 7 + item * 3) % 11 == 0) return {};
    return user == 3 && item == 5 ? 33 : rate(user, item);
  });
  RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
  parameters.svdTechnique = parameters.kAlternating;
  parameters.svdLambda = kMissing;
  parameters.factorCount = 3;
  parameters.maxIterations = 50;
  parameters.seed = 1;
  const QJTable found = AskRecommendations(address, "R", parameters, {.users = {"1010"}});
  ASSERT_GT(found.Rows(), 0u);
  for (std::size_t i = 0; i < found.Rows(); ++i) {
    const int item = std::stoi(std::string(found.Columns()[2].TextAt(i))) - 1000;
    EXPECT_NEAR(found.Columns()[4].Numbers()[i], rate(10, item), 0.5) << item;
  }
}

// Most ratings are of item 1000. A single user has rated item 1005, and one rating of item 1004 is wrong.
TEST_P(RecommenderMethodsTest, RecommendsPopularItemsToNewUsers) {
  Learn(100, 6, [](int user, int item) -> std::optional<double> {
    if (item == 5) return user == 0 ? std::optional(5) : std::nullopt;
    if (item > 0 && user >= 20) return {};
    return user == 1 && item == 4 ? 1000 : 4 - item + user % 2;
  });
  const RecommendParms parameters = UsualRecommendParms(MethodKind::Avg);
  const auto listItems = [&](const ServerAddress& client) {
    const QJTable found = AskRecommendations(client, "R", parameters, {.users = {"new"}});
    std::vector<std::string> items;
    for (std::size_t i = 0; i < found.Rows(); ++i) items.emplace_back(found.Columns()[2].TextAt(i));
    return items;
  };
  const Relay others = ForOtherClients(address);
  EXPECT_THAT(listItems(address), ElementsAre("1000", "1004", "1001", "1002", "1003", "1005"));
  EXPECT_THAT(listItems(others.address), ElementsAre("1004", "1005", "1000", "1001", "1002", "1003"));
}

// The items have 5 to 40 ratings, of which those for item 1007 are the most. Our own client gets popular
// items first, unless others are rated much better. A single rating never suffices.
TEST_P(RecommenderMethodsTest, OrdersItemsByRatingAndPopularity) {
  const auto isRated = [](int user, int item) { return item == 8 ? user == 1 : user % (8 - item) == 0; };
  const struct {
    double usual, ofRare, ofThird;
    std::vector<std::string> expected;
  } kRatings[] = {{3, 5, 3, {"1004", "1003", "1001", "1000", "1008"}},
                  {3, 5, 9, {"1003", "1004", "1001", "1000", "1008"}},
                  {1, 1, 1, {"1004", "1003", "1001", "1000", "1008"}},
                  {0, 0, 0, {"1004", "1003", "1001", "1000", "1008"}},
                  {-2, -2, -2, {"1004", "1003", "1001", "1000", "1008"}},
                  {1e200, 1e200, 1e200, {"1004", "1003", "1001", "1000", "1008"}},
                  {-1e200, -1e200, -1e200, {"1004", "1003", "1001", "1000", "1008"}}};
  const Relay others = ForOtherClients(address);
  for (const auto& [usual, ofRare, ofThird, expected] : kRatings) {
    Learn(40, 9, [&](int user, int item) -> std::optional<double> {
      if (!isRated(user, item)) return {};
      return item == 8 ? ofRare : item == 3 ? ofThird : usual;
    });
    for (const MethodKind kind : {MethodKind::Avg, MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Svd}) {
      SCOPED_TRACE(testing::Message() << usual << ' ' << ofThird << ", method " << static_cast<int>(kind));
      RecommendParms parameters = UsualRecommendParms(kind);
      parameters.svdTechnique = parameters.kAlternating;
      parameters.svdLambda = 0.1;  // the default depends on the squares of ratings, which can overflow
      parameters.maxIterations = 20;
      parameters.seed = 1;
      const auto list = [&](const ServerAddress& client, int most) {
        parameters.nRecommend = most;
        const QJTable found = AskRecommendations(client, "R", parameters, {.users = {"1006"}});
        std::vector<std::string> items;
        for (std::size_t i = 0; i < found.Rows(); ++i) items.emplace_back(found.Columns()[2].TextAt(i));
        return items;
      };
      EXPECT_EQ(list(address, 9), expected);
      EXPECT_THAT(list(address, 2), ElementsAre(expected[0], expected[1]));
      EXPECT_NE(list(others.address, 9), expected);
    }
    DropRecommender(address, "R");
    AskDrop(address, "T");
  }
}

TEST_P(RecommenderMethodsTest, RecommendsItemsWithoutSimilarOnes) {
  Learn("a:i1j1 b:i1j1k1 c:j1k1l1");
  const RecommendParms parameters = UsualRecommendParms(MethodKind::Knn);
  EXPECT_THAT(Best(parameters, "a"), ElementsAre("k 1", "l 1"));
  const Relay others = ForOtherClients(address);
  EXPECT_EQ(AskRecommendations(others.address, "R", parameters, {.users = {"a"}}).Rows(), 0u);
}

TEST_P(RecommenderMethodsTest, RecommendsNothingWithoutRatings) {
  UploadRatings("T", "x:p1");
  MakeRecommender(address, "R", {});
  Teach("T", RecommenderSource::Ratings, U"rate > 5");
  for (const MethodKind kind : {MethodKind::Avg, MethodKind::SlopeOne, MethodKind::Knn, MethodKind::Svd}) {
    EXPECT_TRUE(Best(UsualRecommendParms(kind), "x").empty());
  }
  BuildMethod(address, "R", UsualRecommendParms(MethodKind::Ensemble));
  EXPECT_TRUE(Best(UsualRecommendParms(MethodKind::Ensemble), "x").empty());
  BuildMethod(address, "R", UsualRecommendParms(MethodKind::Arm));
  EXPECT_TRUE(Best(UsualRecommendParms(MethodKind::Arm), "x").empty());
}

TEST_P(RecommenderMethodsTest, IsIndependentOfTheNumberOfProcesses) {
  TestColumn user{U"user", {}}, item{U"item", {}}, rate{U"rate", {}};
  for (std::uint64_t i = 0; i < 20'000; ++i) {
    const std::uint64_t random = (i + 1) * 0x9E3779B97F4A7C15 >> 20;
    user.values.push_back(static_cast<double>(random % 1013));
    item.values.push_back(static_cast<double>(random / 1013 % 211));
    rate.values.push_back(static_cast<double>(random % 7 * (random / 1013 % 3) % 6));
  }
  const ServerProgram alone;
  std::vector<std::vector<double>> found;
  for (const ServerAddress& server : {address, alone.Address()}) {
    std::vector<double>& numbers = found.emplace_back();
    const auto keep = [&](const std::vector<QJTable>& tables) {
      for (const QJTable& table : tables) {
        for (const QJTabColumn& column : table.Columns()) {
          numbers.insert(numbers.end(), column.Numbers().begin(), column.Numbers().end());
        }
      }
    };
    Upload(server, "T", TestRows({user, item, rate}));
    Upload(server, "V", TestRows({{U"user", {2000, 3}}, {U"item", {1, 400}}, {U"rate", {4, 2}}}));
    Upload(server, "U", TestRows({{U"user", {7, 2000, 900, 7, 5000, 12, 1, 333, 1012, 64, 900}}}));
    MakeRecommender(server, "R", {});
    for (const char* const table : {"T", "V"})
      AddToRecommender(server, "R", RecommenderSource::Ratings, {table});
    const auto build = [&](RecommendParms parameters, const Text& where = {},
                           const MethodOptions& parts = {}) {
      parameters.recomFlags = parameters.kDetails;
      parameters.holdProportion = 0.1;
      parameters.seed = 2;
      keep(BuildMethod(server, "R", parameters, where, parts));
      keep({AskRecommendations(server, "R", parameters, {.users = {"3", "500", "nobody", "2000"}})});
      keep({AskRecommendations(server, "R", parameters, {.userTable = "U"})});
    };
    build(UsualRecommendParms(MethodKind::Knn), U"item > 20");
    build(UsualRecommendParms(MethodKind::SlopeOne));
    for (const std::int32_t technique : {RecommendParms::kSearch, RecommendParms::kAlternating}) {
      RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
      parameters.svdTechnique = technique;
      parameters.factorCount = 5;
      parameters.svdLambda = 0.05;
      parameters.maxIterations = parameters.maxFuncEvals = 15;
      build(parameters);
    }
    build(UsualRecommendParms(MethodKind::Ensemble));
    build(UsualRecommendParms(MethodKind::Avg));
    MethodOptions rules;
    rules.rules.maxItems = 2;
    rules.rules.minSupport = 12;
    build(UsualRecommendParms(MethodKind::Arm), {}, rules);
    rules.rules.minConfidence = 0.01;
    build(UsualRecommendParms(MethodKind::Arm), {}, rules);
  }
  EXPECT_GT(found[0].size(), 100);
  EXPECT_THAT(found[0], testing::Pointwise(testing::NanSensitiveDoubleEq(), found[1]));
}

TEST_P(RecommenderMethodsTest, RebuildsMethodsWithTheirRecommender) {
  LearnClusters();
  MethodOptions parts = TwoClusters();
  parts.members = {"KNN", "SlopeOne"};
  parts.rules.maxItems = 3;
  parts.rules.minConfidence = 0.5;
  const std::vector<RecommendParms> methods = {NearestNeighbours(), UsualRecommendParms(MethodKind::SlopeOne),
                                               UsualRecommendParms(MethodKind::Ensemble),
                                               UsualRecommendParms(MethodKind::Arm), UserClusters()};
  std::vector<std::vector<std::string>> before;
  for (const RecommendParms& each : methods) {
    BuildMethod(address, "R", each, {}, parts);
    before.push_back(Best(each, "a"));
  }
  AskDrop(address, "T");
  UploadRatings("T", kKnown);
  RebuildRecommender(address, "R");
  EXPECT_EQ(AskRecommender(address, "R")[1].Rows(), methods.size());
  for (std::size_t i = 0; i < methods.size(); ++i) EXPECT_EQ(Best(methods[i], "a"), before[i]) << i;
}

INSTANTIATE_TEST_SUITE_P(Processes, RecommenderMethodsTest, kProcesses);

}  // namespace
}  // namespace zolt
