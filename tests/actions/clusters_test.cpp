// K-means and density-based clustering.
#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <map>
#include <random>

#include "client/clusters.h"
#include "client/rows.h"
#include "numeric/statistics/distances.h"
#include "request/action_codes.h"
#include "tests/iris.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;
using Parms = ClusterParms;

// Runs k-means, density-based clustering and grouping over small tables and compares centres,
// statistics, member tables and generated programs with values worked out by hand or by other
// software. AskClusters returns the clusters and the name of a member table, which RowsOf reads
// back as sorted lines or OpenScores takes as input together with the text from ProgramOf. Some
// expectations depend on GetParam(): max(GetParam() - 1, 1) processes group rows on their own, so
// below 3 there is one such process and exact groups can be given.
class ClustersTest : public ServiceTest {
 protected:
  void AddIrises() const {
    std::vector<Column> columns{{U"a", {}}, {U"b", {}}, {U"c", {}}, {U"d", {}}};
    for (const auto& iris : kIrises) {
      for (std::size_t i = 0; i < 4; ++i) columns[i].values.push_back(iris[i] / 10.0);
    }
    AddTable("Iris", columns);
  }

  // Returns sorted rows as texts such as "2 1 .".
  std::vector<std::string> RowsOf(const std::string& table, const std::vector<Text>& columns) const {
    RowRequest request{.rows = {table}, .columns = columns, .formatted = true};
    for (const Text& column : columns) request.order.push_back({column});
    const QJTable rows = AskRows(address, request);
    std::vector<std::string> lines(rows.Rows());
    for (std::size_t row = 0; row < lines.size(); ++row) {
      for (const QJTabColumn& column : rows.Columns()) {
        lines[row] += (lines[row].empty() ? "" : " ") + std::string(TrimBlanks(column.TextAt(row)));
      }
    }
    return lines;
  }
  static Text ProgramOf(const ClusterReply& reply) {
    Text program;
    for (std::size_t i = 0; i < reply.tables.at(0).Rows(); ++i) {
      program += FromUtf8(reply.tables[0].Columns()[0].TextAt(i)) + U'\n';
    }
    return program;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, ClustersTest, kProcesses);

// Centres that start at the origin make the result deterministic.
TEST_P(ClustersTest, FindsCentresOfRows) {
  AddTable("T", {{U"x", {2, 4, 6, 20, kMissing, 22, 30, 1000}}});
  ClusterRequest request{.columns = {U"x"}, .displayed = {U"y", U"X"}, .carried = {U"x", U"X"}};
  // Both centres start at 0. The first pass gives the six points to cluster 0, whose centre
  // becomes 84 / 6 = 14; the second splits them at 7 into centres 24 and 4; the third changes
  // nothing. Hence three iterations, and the high values in cluster 0.
  request.parameters.initType = 3;
  request.parameters.numSamples = 2;
  request.parameters.clusterFlag = Parms::kMembers | Parms::kCentroids;
  const ClusterReply reply = AskClusters(address, {"T", U"x < 1000"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(2));
  const ReceivedCluster &high = reply.clusters[0], &low = reply.clusters[1];
  EXPECT_THAT(high.centre, ElementsAre(24));
  EXPECT_THAT(low.centre, ElementsAre(4));
  // The points 20, 22 and 30 lie 4, 2 and 6 from 24: 16 + 4 + 36 = 56. The deviation divides by n
  // - 1, so it is sqrt(56 / 2).
  EXPECT_EQ(high.record.sumOfSquares, 56);
  EXPECT_NEAR(high.record.deviation, 5.2915, 1e-4);
  EXPECT_EQ(low.record.sumOfSquares, 8);
  EXPECT_EQ(low.record.deviation, 2);
  EXPECT_EQ(low.record.nearestDistance, 20);
  EXPECT_EQ(low.record.nearestCluster, 0);
  EXPECT_EQ(high.record.iterations, 3);
  EXPECT_EQ(high.record.frequency, 3);
  EXPECT_EQ(high.record.totalRows, 8);
  EXPECT_EQ(high.record.largestDistance, 6);
  EXPECT_EQ(low.record.smallestDistance, 0);
  // Two samples are kept at each end, nearest first in near and farthest first in far. In the low
  // cluster, 2 and 6 are equally far from 4; 2 is listed first.
  EXPECT_THAT(high.near.distances, ElementsAre(2, 4));
  EXPECT_THAT(high.near.points, ElementsAre(22, 20));
  EXPECT_THAT(high.far.points, ElementsAre(30, 20));
  EXPECT_THAT(low.far.points, ElementsAre(2, 6));
  // Positions among the clustering columns: y is none of them and gives -1, X finds x regardless
  // of case.
  EXPECT_THAT(low.displayed, ElementsAre(-1, 0));
  // The missing value belongs to no cluster: -1 with neither centre nor distance. The row of 1000
  // is absent because the condition leaves it out.
  EXPECT_THAT(
      RowsOf(reply.members, {U"x", U"_ClusterID_", U"_MCent0_", U"_MDist_"}),
      ElementsAre(". -1 . .", "2 1 4 2", "4 1 4 0", "6 1 4 2", "20 0 24 4", "22 0 24 2", "30 0 24 6"));
}

// Same result as R's kmeans from the same centres. With more processes, other rows are the initial centres.
TEST_P(ClustersTest, MatchesLloydsAlgorithm) {
  AddIrises();
  ClusterRequest request{.columns = {U"a", U"b", U"c", U"d"}};
  request.parameters.numClusters = 3;
  request.parameters.maxIterations = 100;
  request.parameters.convergence = 1e-12;
  request.parameters.initType = 2;
  const auto squaresOf = [](const ClusterReply& reply) {
    double sum = 0;
    for (const ReceivedCluster& cluster : reply.clusters) sum += cluster.record.sumOfSquares;
    return sum;
  };
  if (GetParam() < 3) {
    const ClusterReply reply = AskClusters(address, {"Iris"}, request);
    ASSERT_THAT(reply.clusters, SizeIs(3));
    EXPECT_NEAR(squaresOf(reply), 78.855665826, 1e-9);
    EXPECT_NEAR(reply.clusters[1].centre[2], 4.388524590, 1e-9);
    EXPECT_EQ(reply.clusters[2].record.frequency, 39);
  }
  // A single run may stop in a local minimum like the 78.8557 above. The least sum of the runs so
  // far has to reach the better 78.85144; 1000 is just a start above it.
  double least = 1000;
  for (const std::int32_t start : {0, 1}) {
    request.parameters.initType = start;
    for (int seed = 1; seed < 10; ++seed) {
      request.parameters.seed = seed;
      least = std::min(least, squaresOf(AskClusters(address, {"Iris"}, request)));
    }
    EXPECT_NEAR(least, 78.85144, 1e-5);
  }
}

// If several initial centres were in the same group, others would have none.
TEST_P(ClustersTest, FindsSeparateGroupsWithAnySeed) {
  std::vector<double> values;
  for (int group = 0; group < 8; ++group) {
    // Each group has five consecutive values around their mean: 4 + 1 + 0 + 1 + 4 = 10.
    // Neighbouring groups are at least 96 apart, so a cluster that spans two of them has a far
    // larger sum.
    for (int i = 0; i < 5; ++i) values.push_back(group * group * 100 + i);
  }
  AddTable("T", {{U"x", values}});
  ClusterRequest request{.columns = {U"x"}};
  request.parameters.numClusters = 8;
  for (int seed = 1; seed <= 10; ++seed) {
    request.parameters.seed = seed;
    const ClusterReply reply = AskClusters(address, {"T"}, request);
    ASSERT_THAT(reply.clusters, SizeIs(8)) << seed;
    for (const ReceivedCluster& cluster : reply.clusters) EXPECT_EQ(cluster.record.sumOfSquares, 10) << seed;
  }
}

// Missing values lengthen the runs of rows: the first run contains all points.
TEST_P(ClustersTest, ChoosesInitialCentresFromRunsOfRows) {
  if (GetParam() > 2) return;  // more processes have other runs
  AddTable("T", {{U"x", {1, 2, 3, 10, 11, 12, kMissing, kMissing, kMissing, kMissing, 50}}});
  ClusterRequest request{.columns = {U"x"}};
  request.parameters.initType = 2;
  const ClusterReply reply = AskClusters(address, {"T", U"x < 50"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(2));
  EXPECT_THAT(reply.clusters[0].centre, ElementsAre(11));
  EXPECT_THAT(reply.clusters[1].centre, ElementsAre(2));
}

// The choice of initial centres must not depend on the distribution of rows.
TEST_P(ClustersTest, FindsTheSameClustersOnAnyGrid) {
  std::mt19937 random(1);
  std::vector<Column> columns{{U"x", {}}, {U"y", {}}};
  for (int i = 0; i < 20'000; ++i) {
    for (Column& column : columns) column.values.push_back(static_cast<double>(random() % 1'000'000));
  }
  AddTable("T", columns);
  ClusterRequest request{.columns = {U"x", U"y"}};
  request.parameters.numClusters = 5;
  request.parameters.seed = 11;
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(5));
  // One literal serves all grids, so a choice of centres that followed the placement of rows would
  // show here. The tolerance leaves room for sums added up in a different order.
  EXPECT_NEAR(reply.clusters[0].centre[0], 159559.2161426844, 1e-6);
}

TEST_P(ClustersTest, NumbersTheLevelsOfTexts) {
  // Sorted levels are numbered a = 0, b = 1, it's = 2, and a blank text counts as missing. The
  // apostrophe must survive in the program's text constants, and the column dist shares its name
  // with a variable that the program can return.
  AddTable("T", {{U"c", {}, {"it's", "a", "it's", "", "b", "a"}}, {U"dist", {9, 0, 9, 9, 0, 0}}});
  ClusterRequest request{
      .columns = {U"c", U"dist"}, .counted = {U"c", U"dist"}, .scoreCode = QJPLIM_CODEGEN_PARMS{}};
  request.parameters.initType = 3;
  request.parameters.clusterFlag = Parms::kMembers | Parms::kCopyColumns;
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(2));
  EXPECT_THAT(reply.clusters[0].centre, ElementsAre(2, 9));  // follows "a" and "b"
  // The column _c_ holds the number of the level: the row of "b" reads dist 0, level 1, cluster 1.
  // The blank text has -1 both as level and as cluster.
  EXPECT_THAT(RowsOf(reply.members, {U"dist", U"_c_", U"_ClusterID_"}),
              ElementsAre("0 0 1", "0 0 1", "0 1 1", "9 -1 -1", "9 2 0", "9 2 0"));
  const std::vector<ReceivedCluster::Levels>& levels = reply.clusters[1].levels;
  ASSERT_THAT(levels, SizeIs(2));
  EXPECT_EQ(levels[0].column, U"c");
  EXPECT_THAT(levels[0].texts, ElementsAre("a   ", "b   ", "it's"));
  // Cluster 1 has two rows with "a" and one with "b"; "it's" is still listed, with 0, since levels
  // are those of the whole table.
  EXPECT_THAT(levels[0].rows, ElementsAre(2, 1, 0));
  EXPECT_THAT(levels[1].values, ElementsAre(0, 9));
  EXPECT_THAT(levels[1].rows, ElementsAre(3, 0));
  const QJTable scored = Collect(
      *OpenScores(address, {.rows = {"T"}, .program = ProgramOf(reply), .variables = {U"ClusterID"}}));
  std::vector<double> found(scored.Columns()[0].Numbers().begin(), scored.Columns()[0].Numbers().end());
  std::ranges::sort(found);
  EXPECT_THAT(found, ElementsAre(-1, 0, 0, 1, 1, 1));
}

// After convergence, the program must assign rows like the member table.
TEST_P(ClustersTest, WritesAProgramThatFindsTheClusterOfARow) {
  AddIrises();
  // The carried columns give the member table the inputs that the program reads when that table is
  // scored below.
  ClusterRequest request{.columns = {U"a", U"b", U"c", U"d"}, .carried = {U"a", U"b", U"c", U"d"}};
  request.parameters.numClusters = 4;
  request.parameters.maxIterations = 200;
  request.parameters.convergence = 1e-15;
  request.parameters.seed = 3;
  request.parameters.clusterFlag = Parms::kMembers | Parms::kCentroids;
  request.scoreCode = QJPLIM_CODEGEN_PARMS{};
  const ClusterReply reply = AskClusters(address, {"Iris"}, request);
  // Stopping at the limit of 200 could leave members assigned to centres that moved afterwards,
  // and the comparison would then prove nothing.
  ASSERT_LT(reply.clusters.at(0).record.iterations, 200);
  const QJTable scored = Collect(*OpenScores(address, {.rows = {reply.members},
                                                       .program = ProgramOf(reply),
                                                       .columns = {U"_ClusterID_", U"_MDist_"},
                                                       .variables = {U"ClusterID", U"dist"}}));
  ASSERT_EQ(scored.Rows(), 150U);
  for (std::size_t i = 0; i < scored.Rows(); ++i) {
    EXPECT_EQ(scored.Columns()[0].Numbers()[i], scored.Columns()[2].Numbers()[i]);
    EXPECT_NEAR(scored.Columns()[1].Numbers()[i], scored.Columns()[3].Numbers()[i], 1e-9);
  }
}

TEST_P(ClustersTest, FindsClustersByDensity) {
  AddTable("T", {{U"x", {11, 0, kMissing, 1, 20, 2, 10, 12}}});
  ClusterRequest request{.columns = {U"x"}, .carried = {U"x"}};
  request.parameters.method = Parms::kDensity;
  request.parameters.clusterEps = 1;
  // Neighbours are counted without the point itself. Within distance 1, the value 1 has 0 and 2,
  // and 11 has 10 and 12: two each, which suffices here but not for the minimum of 3 below. The
  // outer points join their dense neighbour, and 20 stays alone.
  request.parameters.clusterMinPoints = 2;
  request.parameters.numSamples = 1;
  request.parameters.clusterFlag = Parms::kMembers;
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(2));
  const ReceivedCluster &low = reply.clusters[0], &high = reply.clusters[1];
  EXPECT_THAT(low.centre, ElementsAre(1));
  EXPECT_THAT(high.centre, ElementsAre(11));
  EXPECT_EQ(low.record.frequency, 3);
  // Distances are between points, not to the centre: 0 and 1 are 1 apart, 0 and 2 are 2 apart. The
  // other cluster is 8 away, from 2 to 10.
  EXPECT_EQ(low.record.smallestDistance, 1);
  EXPECT_EQ(low.record.largestDistance, 2);
  EXPECT_EQ(low.record.nearestDistance, 8);
  EXPECT_EQ(low.record.representativesOfAll, 7);
  EXPECT_THAT(high.near.points, ElementsAre(11));
  // Unlike in the k-means member table, the missing value has no row here; noise is kept with -1.
  EXPECT_THAT(RowsOf(reply.members, {U"x", U"_ClusterID_"}),
              ElementsAre("0 0", "1 0", "2 0", "10 1", "11 1", "12 1", "20 -1"));

  request.parameters.clusterMinPoints = 3;
  const ClusterReply none = AskClusters(address, {"T"}, request);
  EXPECT_THAT(none.clusters, IsEmpty());
  // Without clusters no member table is made, although kMembers is set, and its name is empty.
  EXPECT_EQ(none.members, "");
}

// Two interleaved half moons with noise, compared with the result of scikit-learn.
TEST_P(ClustersTest, SeparatesMoonsFromNoise) {
  std::mt19937 random(1);
  // Dividing raw 32-bit output by 2^32 gives numbers from 0 up to but excluding 1. Unlike the
  // standard distributions, whose algorithms vary between libraries, this draws the same numbers
  // everywhere; the exact counts below depend on it.
  const auto draw = [&] { return static_cast<double>(random()) / 0x1p32; };
  std::vector<Column> columns{{U"x", {}}, {U"y", {}}, {U"moon", {}}};
  const auto add = [&](double x, double y, int moon) {
    columns[0].values.push_back(x), columns[1].values.push_back(y), columns[2].values.push_back(moon);
  };
  for (int i = 0; i < 2200; ++i) {
    // Separate declarators fix the order: u is drawn before v. Angles run from 0 to pi and radii
    // from 0.9 to 1.1, which makes a half ring of width 0.2.
    const double u = draw(), v = draw(), angle = std::acos(-1.0) * u, radius = 0.9 + 0.2 * v;
    const double x = radius * std::cos(angle), y = radius * std::sin(angle);
    if (i >= 2000) {
      add(4 * u - 1.5, 3 * v - 1.25, 2);
    } else {
      i % 2 == 0 ? add(x, y, 0) : add(1 - x, 0.5 - y, 1);
    }
  }
  AddTable("T", columns);
  ClusterRequest request{.columns = {U"x", U"y"}, .carried = {U"moon"}};
  request.parameters.method = Parms::kDensity;
  request.parameters.clusterEps = 0.08;
  request.parameters.clusterMinPoints = 20;
  request.parameters.clusterFlag = Parms::kMembers;
  std::map<std::string, int> rows;
  for (const std::string& row :
       RowsOf(AskClusters(address, {"T"}, request).members, {U"moon", U"_ClusterID_"})) {
    ++rows[row];
  }
  // Keys are moon and cluster. The noise rows add up to 171 + 15 + 14 = 200: 29 of them lie close
  // enough to a moon to join it, while 3 points of moon 1 count as noise.
  EXPECT_THAT(rows, ElementsAre(Pair("0 0", 1000), Pair("1 -1", 3), Pair("1 1", 997), Pair("2 -1", 171),
                                Pair("2 0", 15), Pair("2 1", 14)));
}

// Few rows represent many and determine their clusters.
TEST_P(ClustersTest, FindsDenseClustersOfGroupedRows) {
  std::mt19937 random(1);
  std::vector<Column> columns{{U"x", {}}, {U"side", {}}};
  for (int i = 0; i < 5000; ++i) {
    // Even rows lie between 0 and 4, odd ones between 10 and 14; the gap of 6 is far wider than
    // clusterEps, so the sides cannot merge.
    columns[0].values.push_back(i % 2 * 10 + std::uniform_real_distribution<double>(0, 4)(random));
    columns[1].values.push_back(i % 2);
  }
  AddTable("T", columns);
  ClusterRequest request{.columns = {U"x"}, .carried = {U"side"}};
  request.parameters.method = Parms::kDensity;
  request.parameters.clusterEps = 0.5;
  request.parameters.clusterMinPoints = 50;
  request.parameters.groupMaxDistance = 0.1;
  request.parameters.groupRepresentatives = 3;
  request.parameters.clusterFlag = Parms::kMembers;
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(2));
  // Fewer than 1500 representatives determine the clusters, yet frequency still counts the 2500
  // rows behind them.
  EXPECT_LT(reply.clusters[0].record.representativesOfAll, 1500);
  EXPECT_EQ(reply.clusters[0].record.frequency, 2500);
  for (const std::string& row : RowsOf(reply.members, {U"side", U"_ClusterID_"})) {
    EXPECT_TRUE(row == "0 0" || row == "1 1") << row;
  }
}

TEST_P(ClustersTest, MakesGroupsOfNearRows) {
  AddTable("T", {{U"x", {0, 1, 2, 100, 101, 300, kMissing, 101}}});
  ClusterRequest request{.columns = {U"x"}, .carried = {U"x"}};
  request.parameters.method = Parms::kGroups;
  request.parameters.groupMaxDistance = 5;
  request.parameters.groupRepresentatives = 1;
  request.parameters.clusterFlag = Parms::kMembers;
  // Neither share may change which rows belong together: 0, 1, 2 with centre 1, then 100, 101, 101
  // with centre 302 / 3, and 300 alone.
  for (const double share : {0.0, 0.5}) {
    request.parameters.groupAlpha = share;
    const ClusterReply reply = AskClusters(address, {"T"}, request);
    if (GetParam() < 3) {
      std::vector<std::pair<double, std::int64_t>> found;
      for (const ReceivedCluster& cluster : reply.clusters) {
        found.emplace_back(cluster.centre[0], cluster.record.frequency);
      }
      std::ranges::sort(found);
      EXPECT_THAT(found, ElementsAre(std::pair(1.0, 3), std::pair(302 / 3.0, 3), std::pair(300.0, 1)));
    }
    // Each process groups its own rows.
    EXPECT_THAT(RowsOf(reply.members, {U"x", U"_ThreadID_"}), SizeIs(7));
  }
  // No group can reach nine rows in a table of eight, and groups below the minimum are dropped.
  request.parameters.groupMinPoints = 9;
  EXPECT_THAT(AskClusters(address, {"T"}, request).clusters, IsEmpty());
}

// For squared distances of currents around 1e-7 A, the radius is tiny.
TEST_P(ClustersTest, MakesTheSameGroupsInAnyUnit) {
  for (const double unit : {1e-9, 1.0, 1e9}) {
    std::vector<double> x;
    for (int i = 0; i < 30; ++i) x.push_back((i % 3 * 100 + i % 5) * unit);
    const std::string table = unit < 1 ? "SMALL" : unit > 1 ? "LARGE" : "T";
    AddTable(table, {{U"x", x}});
    ClusterRequest request{.columns = {U"x"}};
    request.parameters.method = Parms::kGroups;
    request.parameters.distance = static_cast<std::int32_t>(Distance::Squared);
    // Squared distances scale with the square of the unit, so this is a distance of 5 units: above
    // the 4 that a group spans, far below the 96 between groups. For 1e-9 the limit is 2.5e-17.
    request.parameters.groupMaxDistance = 25 * unit * unit;
    const std::size_t found = AskClusters(address, {table}, request).clusters.size();
    // Each process that holds rows may find the three groups among its own, hence the upper limit.
    EXPECT_TRUE(found >= 3 && found <= 3u * std::max(GetParam() - 1, 1)) << unit << ' ' << found;
  }
}

// Groups that are too large are split, unless their rows are equal.
TEST_P(ClustersTest, DividesLargeGroups) {
  std::vector<double> x(200, 7);
  x.resize(300, 7.5);
  AddTable("T", {{U"x", x}});
  ClusterRequest request{.columns = {U"x"}};
  request.parameters.method = Parms::kGroups;
  // No distance is too large here, so the limit of 10 rows alone forces splits. Rows of 7 and 7.5
  // can be separated, but equal rows cannot and may stay in a group above the limit.
  request.parameters.groupMaxDistance = std::numeric_limits<double>::infinity();
  request.parameters.groupMaxPoints = 10;
  std::int64_t rows = 0;
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  EXPECT_LE(std::ssize(reply.clusters), 2 * std::max(GetParam() - 1, 1));
  for (const ReceivedCluster& cluster : reply.clusters) {
    rows += cluster.record.frequency;
    EXPECT_TRUE(cluster.centre[0] == 7 || cluster.centre[0] == 7.5);
    EXPECT_TRUE(cluster.record.frequency == 1 || cluster.record.largestDistance == 0);
  }
  EXPECT_EQ(rows, 300);
}

// Of two equally near clusters, the first one is reported.
TEST_P(ClustersTest, ReportsTheFirstOfEquallyNearClusters) {
  Column x{U"x", {}};
  for (int i = 0; i < 200; ++i) x.values.push_back(i);
  AddTable("T", {x});
  ClusterRequest request{.columns = {U"x"}};
  // As many clusters as rows puts each value in one of its own. The values 1 to 198 then have two
  // neighbours at distance 1.
  request.parameters.numClusters = 200;
  for (const std::int32_t method : {Parms::kMeans, Parms::kGroups}) {
    request.parameters.method = method;
    const ClusterReply reply = AskClusters(address, {"T"}, request);
    ASSERT_THAT(reply.clusters, SizeIs(200));
    for (const ReceivedCluster& cluster : reply.clusters) {
      const auto isNext = [&](const ReceivedCluster& other) {
        return std::abs(other.centre[0] - cluster.centre[0]) == 1;
      };
      // The expected number is an index in the reply's order, which need not follow the values;
      // the search finds the lower index of the two neighbours.
      const auto first = std::ranges::find_if(reply.clusters, isNext) - reply.clusters.begin();
      EXPECT_EQ(cluster.record.nearestCluster, first);
    }
  }
}

// The cosine distance of points in the same direction is 0.
TEST_P(ClustersTest, SplitsNoGroupsWithoutDistances) {
  Column x{U"x", {}}, y{U"y", {}};
  // The points (i, 3i) share one direction, so they form groups far above the limit of 10 with no
  // distance by which to divide them. One group per process that holds rows is left.
  for (int i = 1; i <= 5000; ++i) x.values.push_back(i), y.values.push_back(3 * i);
  AddTable("T", {x, y});
  ClusterRequest request{.columns = {U"x", U"y"}};
  request.parameters.method = Parms::kGroups;
  request.parameters.distance = static_cast<std::int32_t>(Distance::Cosine);
  request.parameters.groupMaxDistance = 0.1;
  request.parameters.groupMaxPoints = 10;
  EXPECT_THAT(AskClusters(address, {"T"}, request).clusters, SizeIs(std::max(GetParam() - 1, 1)));
}

TEST_P(ClustersTest, WeighsTheTermsOfDocuments) {
  AddTable("T", {{U"text", {}, {"red,green,red", "green", "blue,red", ""}}, {U"n", {1, 2, 3, 4}}});
  ClusterRequest request{.columns = {U"text", U"n"}, .terms = {"red", "green"}, .delimiters = {","}};
  request.parameters.initType = 3;
  request.parameters.clusterFlag = Parms::kMembers | Parms::kDocuments | Parms::kCopyColumns;
  request.documents.flags = ClusterTerms::kFrequenciesAlone;
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  // Term frequencies are relative to the most frequent term: "red,green,red" has red twice, 2 / 2
  // = 1, and green once, 1 / 2 = 0.5. A text with neither term gets zeros.
  EXPECT_THAT(RowsOf(reply.members, {U"n", U"_TF0_red_", U"_TF1_green_"}),
              ElementsAre("1 1 0.5", "2 0 1", "3 1 0", "4 0 0"));
  ASSERT_THAT(reply.clusters, testing::Not(IsEmpty()));
  EXPECT_EQ(reply.clusters[0].record.dimension, 3);

  // Two of four documents contain each term.
  request.documents.flags = 0;
  const QJTable rows = AskRows(address, {.rows = {AskClusters(address, {"T"}, request).members},
                                         .columns = {U"_TFIDF0_red_"},
                                         .order = {{U"n"}}});
  // Each frequency is now weighted by ln(4 / 2), four documents over the two with the term. In
  // "blue,red" the frequency of red is 1, which gives ln 2.
  EXPECT_THAT(rows.Columns()[0].Numbers(), ElementsAre(std::log(2), 0, std::log(2), 0));
}

TEST_P(ClustersTest, TakesTermsFromATable) {
  AddTable("Terms", {{U"term", {}, {"sun", "rain", "sun", "sunny"}}});
  AddTable("Signs", {{U"sign", {}, {", ", "; "}}});
  AddTable("T", {{U"text", {}, {"Sun, sun", "rain; wind", "rain", "sun"}}});
  // The request names no terms and just the blank as a delimiter; terms, comma and semicolon come
  // from the further tables passed to AskClusters.
  ClusterRequest request{.columns = {U"text"}, .delimiters = {" "}};
  request.parameters.clusterFlag = Parms::kMembers | Parms::kDocuments;
  request.documents.flags = ClusterTerms::kFrequenciesAlone | ClusterTerms::kIgnoreCase;
  const ClusterReply reply =
      AskClusters(address, {.table = "T", .furtherTables = {"Terms", "Signs"}}, request);
  ASSERT_THAT(reply.clusters, SizeIs(2));
  EXPECT_EQ(reply.clusters[0].record.dimension, 8);  // by row, including those of the empty column
  EXPECT_EQ(reply.clusters[0].record.frequency, 2);
  EXPECT_EQ(reply.clusters[0].record.sumOfSquares, 0);
  // The eight positions are four rows of two columns, read row by row: sun is at 1 and again at 5,
  // rain at 3, sunny at 7. The repeated term keeps both positions, and the text "sun" does not
  // match sunny.
  EXPECT_THAT((std::vector{reply.clusters[0].centre, reply.clusters[1].centre}),
              testing::UnorderedElementsAre(ElementsAre(0, 1, 0, 0, 0, 1, 0, 0),
                                            ElementsAre(0, 0, 0, 1, 0, 0, 0, 0)));
}

TEST_P(ClustersTest, FindsNoClustersWithoutRows) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  for (const std::int32_t method : {0, 1, 2}) {
    ClusterRequest request{.columns = {U"x"}};
    request.parameters.method = method;
    // Method 2 would be refused without clusterEps, as the last test shows; the other methods are
    // simply given it too.
    request.parameters.clusterEps = 1;
    request.parameters.clusterFlag = Parms::kMembers;
    const ClusterReply reply = AskClusters(address, {"T", U"x > 3"}, request);
    EXPECT_THAT(reply.clusters, IsEmpty());
    EXPECT_EQ(reply.members, "");
  }
}

// More clusters than rows, and rows that are all equal.
TEST_P(ClustersTest, FindsNoMoreClustersThanThereAre) {
  AddTable("T", {{U"x", {1, 2, 3}}, {U"same", {5, 5, 5}}});
  ClusterRequest request{.columns = {U"x"}};
  // Such counts, close to the limit of a signed 32-bit integer, are cut down to the three rows
  // that exist.
  request.parameters.numClusters = 2'000'000'000;
  request.parameters.numSamples = 2'000'000'000;
  EXPECT_THAT(AskClusters(address, {"T"}, request).clusters, SizeIs(3));
  request.columns = {U"same"};
  const ClusterReply reply = AskClusters(address, {"T"}, request);
  ASSERT_THAT(reply.clusters, SizeIs(1));
  // A lone cluster has no neighbour, which is reported as number -1 and a missing distance.
  EXPECT_EQ(reply.clusters[0].record.nearestCluster, -1);
  EXPECT_TRUE(IsMissing(reply.clusters[0].record.nearestDistance));
}

TEST_P(ClustersTest, RefusesInvalidParameters) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  // Each change is applied to a fresh request that is valid without it, so the expected status can
  // be traced to that change.
  const auto refuse = [&](Status status, auto change) {
    ClusterRequest request{.columns = {U"x"}};
    request.parameters.clusterFlag = Parms::kMembers;
    change(request);
    EXPECT_EQ(StatusOfRequest([&] { AskClusters(address, {"T"}, request); }), status);
  };
  refuse(ZOLT_E_INVALID_OPTION, [](ClusterRequest& request) { request.parameters.method = 3; });
  refuse(ZOLT_E_VAR_NOT_FOUND, [](ClusterRequest& request) { request.columns = {U"y"}; });
  refuse(ZOLT_E_VAR_NOT_FOUND, [](ClusterRequest& request) { request.carried = {U"y"}; });
  refuse(ZOLT_E_VAR_NOT_FOUND, [](ClusterRequest& request) { request.counted = {U"y"}; });
  refuse(ZOLT_E_INVALID_ARGUMENT, [](ClusterRequest& request) { request.parameters.method = 2; });
  refuse(ZOLT_E_INVALID_ARGUMENT, [](ClusterRequest& request) {
    request.parameters.method = 2;
    // With clusterEps set, the unknown distance 7 is what remains to cause the refusal.
    request.parameters.clusterEps = 1;
    request.parameters.distance = 7;
  });
  ExpectService();
}

}  // namespace
}  // namespace zolt
