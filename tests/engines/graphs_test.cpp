// Graph algorithms without server and tables.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <set>
#include <thread>

#include "engines/graphs/edge_cut.h"
#include "engines/graphs/graph_rows.h"
#include "engines/graphs/measures.h"
#include "engines/graphs/path_measures.h"
#include "host/api/interruption.h"
#include "numeric/random/hash.h"
#include "request/columns.h"
#include "runtime/process/agree.h"
#include "tests/test_rows.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

using testing::Each;
using testing::ElementsAre;

using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

class GraphsWithoutServer : public testing::Test {
 protected:
  GraphParts Parts(const Pairs& pairs, std::uint32_t vertices, StoredEdges stored = StoredEdges::Distinct) {
    std::vector<std::vector<GraphEdge>> edges(2);
    for (const auto& [from, to] : pairs) edges[from % 2].push_back({to, from, {}});
    GraphParts parts;
    EXPECT_TRUE(FindHypergroups(itself->World(), pool, edges, vertices, parts, stored).Ok());
    return parts;
  }
  std::vector<std::uint32_t> Communities(const GraphParts& parts, const CommunityOptions& options) {
    std::vector<std::uint32_t> found(parts[0].size);
    EXPECT_TRUE(FindCommunities(pool, parts[0], options, found).Ok());
    std::vector<std::uint32_t> byVertex(found.size());
    for (std::size_t i = 0; i < found.size(); ++i) byVertex[parts.Vertices(0)[i]] = found[i];
    return byVertex;
  }

  // Lets one process after the other refuse to continue, each time a bit later, and checks that all processes
  // end with the same status.
  template <typename Step>
  void ExpectCollectiveEnd(int processes, Step step) {
    for (int refusing = 0; refusing < processes; ++refusing) {
      int allowed = 0;
      for (Status status; (status = Refuse(processes, refusing, allowed, step)).Failed(); ++allowed) {
        ASSERT_EQ(status, ZOLT_E_MEMORY_LIMIT) << refusing << " " << allowed;
      }
      EXPECT_GE(allowed, 3);
    }
  }
  template <typename Step>
  Status Refuse(int processes, int refusing, int allowed, Step step) {
    std::atomic<int> queries = 0;
    std::vector<Status> statuses(static_cast<std::size_t>(processes));
    const auto group = std::make_shared<ThreadCommunicator::Shared>(processes);
    const auto take = [&](int rank) {
      ThreadGrid grid(group, rank);
      const auto ask = [&, rank](std::size_t bytes) {
        return bytes > 0 && rank == refusing && queries++ >= allowed ? ZOLT_E_MEMORY_LIMIT : Status();
      };
      const Interruption asked(ask);
      ThreadPool its(threads, 2, {}, ask);
      statuses[static_cast<std::size_t>(rank)] = Attempt([&] { return step(grid.World(), its); });
    };
    {
      std::vector<std::jthread> members;
      for (int rank = 0; rank < processes; ++rank) members.emplace_back(take, rank);
    }
    EXPECT_THAT(statuses, Each(statuses[0]));
    return statuses[0];
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  ThreadPool pool{threads, 3};
  const std::unique_ptr<QJGrid> itself = CreateLocalGrid();
};

// Adds all pairs of some vertices.
void AddClique(std::uint32_t begin, std::uint32_t end, Pairs& pairs) {
  for (std::uint32_t a = begin; a < end; ++a) {
    for (std::uint32_t b = a + 1; b < end; ++b) pairs.push_back({a, b});
  }
}

std::vector<std::uint32_t> Order(const GraphParts& parts, std::size_t part) {
  const auto vertices = parts.Vertices(part);
  return {vertices.begin(), vertices.end()};
}

TEST_F(GraphsWithoutServer, AreOrderedByAWalk) {
  const GraphParts apart = Parts({{0, 3}, {4, 1}}, 5);
  ASSERT_EQ(apart.Count(), 3u);
  EXPECT_THAT(Order(apart, 0), ElementsAre(0, 3));
  EXPECT_THAT(Order(apart, 1), ElementsAre(1, 4));
  EXPECT_THAT(Order(apart, 2), ElementsAre(2));
  // The walk visits the neighbour found last first. Ends of outgoing edges follow the sources of incoming
  // ones.
  EXPECT_THAT(Order(Parts({{0, 1}, {0, 2}, {3, 0}, {4, 0}}, 5), 0), ElementsAre(0, 2, 1, 4, 3));
  // Of opposite edges only the one that begins at the smaller vertex counts.
  EXPECT_THAT(Order(Parts({{1, 0}, {0, 1}, {2, 0}, {2, 0}, {2, 2}}, 3), 0), ElementsAre(0, 1, 2));
  Pairs star;
  for (std::uint32_t i = 1; i <= 1500; ++i) star.push_back({0, i});
  EXPECT_EQ(Parts(star, 1501).PlaceOf(1500).number, 1u);
}

// Expected result: counts the shortest paths between all vertices.
std::vector<PathMeasures> CountPaths(const GraphView& graph) {
  constexpr double kFar = 1e9;
  std::vector<std::vector<double>> steps(graph.size, std::vector<double>(graph.size, kFar)), paths = steps;
  for (std::uint32_t first = 0; first < graph.size; ++first) {
    std::vector<std::uint32_t> order{first};
    std::ranges::fill(paths[first], 0);
    steps[first][first] = 0;
    paths[first][first] = 1;
    for (std::size_t i = 0; i < order.size(); ++i) {
      const double next = steps[first][order[i]] + 1;
      for (const std::uint32_t other : graph[order[i]]) {
        if (steps[first][other] == kFar) order.push_back(other), steps[first][other] = next;
        if (steps[first][other] == next) paths[first][other] += paths[first][order[i]];
      }
    }
  }
  std::vector<PathMeasures> found(graph.size);
  for (std::uint32_t v = 0; v < graph.size; ++v) {
    double distance = 0;
    for (std::uint32_t a = 0; a < graph.size; ++a) {
      distance += steps[v][a];
      for (std::uint32_t b = 0; b < a; ++b) {
        if (a == v || b == v || steps[a][v] + steps[v][b] != steps[a][b]) continue;
        found[v].stress += paths[a][v] * paths[v][b];
        found[v].betweenness += paths[a][v] * paths[v][b] / paths[a][b];
      }
    }
    found[v].reach = graph.size - 1;
    found[v].closeness = found[v].reach / distance;
  }
  return found;
}

TEST_F(GraphsWithoutServer, AreMeasuredByAllShortestPaths) {
  std::uint64_t state = 7;
  const auto random = [&](std::uint32_t below) {
    state = state * 6364136223846793005 + 1442695040888963407;
    return static_cast<std::uint32_t>((state >> 33) % below);
  };
  for (std::uint32_t size = 2; size < 40; ++size) {
    Pairs pairs;  // a tree with many leaves, and some additional edges
    for (std::uint32_t i = 1; i < size; ++i) pairs.push_back({i, random(i)});
    for (std::uint32_t i = random(size); i > 0; --i) pairs.push_back({random(size), random(size)});
    const GraphParts parts = Parts(pairs, size);
    const std::vector<PathMeasures> expected = CountPaths(parts[0]);
    std::vector<PathMeasures> found(size);
    ASSERT_TRUE(MeasurePaths(pool, parts[0], found).Ok());
    for (std::uint32_t i = 0; i < size; ++i) {
      EXPECT_NEAR(found[i].reach, expected[i].reach, 1e-9);
      EXPECT_NEAR(found[i].stress, expected[i].stress, 1e-9);
      EXPECT_NEAR(found[i].closeness, expected[i].closeness, 1e-9);
      EXPECT_NEAR(found[i].betweenness, expected[i].betweenness, 1e-9);
    }
  }
}

TEST_F(GraphsWithoutServer, HaveMorePathsThanDoublesCount) {
  constexpr std::uint32_t kDiamonds = 1100;  // each doubles the number of paths
  Pairs pairs;
  for (std::uint32_t i = 0; i < kDiamonds; ++i) {
    for (const std::uint32_t side : {1, 2})
      pairs.insert(pairs.end(), {{3 * i, 3 * i + side}, {3 * i + side, 3 * i + 3}});
  }
  const GraphParts parts = Parts(pairs, 3 * kDiamonds + 1);
  std::vector<PathMeasures> found(parts[0].size);
  ASSERT_TRUE(MeasurePaths(pool, parts[0], found).Ok());
  // Half of the shortest paths between the four vertices before the second diamond and those after it pass
  // through each of its sides.
  constexpr double kBehind = 3.0 * kDiamonds + 1 - 6;
  EXPECT_DOUBLE_EQ(found[parts.PlaceOf(4).number].betweenness, 4 * kBehind / 2);
  for (const PathMeasures& each : found) EXPECT_TRUE(std::isfinite(each.betweenness));
}

TEST_F(GraphsWithoutServer, SupportStarsWithManyRays) {
  constexpr std::uint32_t kRays = 300'000;
  Pairs star;
  for (std::uint32_t i = 1; i <= kRays; ++i) star.push_back({0, i});
  const GraphParts parts = Parts(star, kRays + 1);
  std::vector<PathMeasures> found(kRays + 1);
  ASSERT_TRUE(MeasurePaths(pool, parts[0], found).Ok());
  EXPECT_EQ(found[0].stress, 0.5 * kRays * (kRays - 1));
  EXPECT_EQ(found[1].betweenness, 0);
}

TEST_F(GraphsWithoutServer, CheckNoMemoryWhenTheyAreSmall) {
  std::atomic<int> queries = 0;
  ThreadPool asking(threads, 2, {}, [&](std::size_t) {
    ++queries;
    return Status();
  });
  const GraphParts parts = Parts({{0, 1}, {1, 2}}, 3);
  std::vector<PathMeasures> paths(3);
  std::vector<Point> places(3);
  const Status status = asking.Run(1, [&](PoolThread& thread) {
    ThreadPool alone(thread);
    RETURN_IF_FAILED(MeasurePaths(alone, parts[0], paths));
    return LayOutGraph(alone, parts[0], {.algorithm = LayoutOptions::Distances}, places);
  });
  EXPECT_TRUE(status.Ok());
  // There may be a million graphs, and each memory check takes longer than one of them.
  EXPECT_EQ(queries, 0);
}

TEST_F(GraphsWithoutServer, EndInAllProcessesWhenOneIsTooLarge) {
  constexpr std::uint32_t kRays = 70'000;
  const std::vector<std::uint32_t> firstVertices{0, kRays + 1};
  for (const bool withPaths : {true, false}) {  // for shortest paths all processes get all edges
    GraphQuery requests{.places = true, .centrality = withPaths, .communities = true, .colors = true};
    requests.communityPlaces = requests.colorStructure = requests.communityStructure = !withPaths;
    requests.layout.mostRounds = 1;
    ExpectCollectiveEnd(2, [&](Communicator& grid, ThreadPool& its) {
      std::vector<std::vector<GraphEdge>> edges(1);
      for (std::uint32_t ray = 1; grid.Rank() == grid.Size() - 1 && ray <= kRays; ++ray) {
        edges[0].push_back({ray, 0, {}});
      }
      GraphResults found;
      return MeasureGraph(grid, its, edges, firstVertices, requests, found);
    });
  }
}

TEST_F(GraphsWithoutServer, EndInAllProcessesWhenTextsAreTooLarge) {
  constexpr int kRows = 40'000, kProcesses = 3;  // the last one has no rows
  std::vector<std::unique_ptr<TableFile>> files(kProcesses);
  GraphColumns columns;
  for (int rank = 0; rank < kProcesses - 1; ++rank) {
    std::vector<std::string> from, to;
    for (int row = 0; row < kRows; ++row) {
      from.push_back(std::to_string(row * kProcesses + rank) + std::string(40, 'x'));
      to.push_back(std::to_string(row) + std::string(40, 'y'));
    }
    const TestRows rows({{U"from", {}, from}, {U"to", {}, to}});
    auto& file = files[static_cast<std::size_t>(rank)];
    file = std::make_unique<TableFile>(rows.Layout().RowLength(), MemoryLimit{.percent = 0});
    ASSERT_TRUE(file->AddBufToFile(rows.Bytes(0, kRows)).Ok());
    columns.columns.clear();
    for (const std::size_t column : {1, 2}) {
      columns.columns.push_back({{.place = PlaceOf((*rows.Layout().Columns())[column])}});
    }
  }
  ExpectCollectiveEnd(kProcesses, [&](Communicator& grid, ThreadPool& its) {
    return GraphRows(its, columns).Read(grid, {.file = files[static_cast<std::size_t>(grid.Rank())].get()});
  });
}

// A large component, which all processes measure together, and small ones.
TEST_F(GraphsWithoutServer, AreMeasuredIndependentlyOfTheProcesses) {
  constexpr std::uint32_t kLarge = 5000, kAll = kLarge + 60;
  std::vector<GraphEdge> all;
  for (std::uint32_t i = 1; i < kAll; ++i) {
    if (i >= kLarge && i % 3 == 0) continue;
    all.push_back({i, i - 1, {}});
    if (i < kLarge) all.push_back({i, i * 7919 % i, {}}), all.push_back({i * 31 % kLarge, i, {}});
  }
  GraphQuery requests;
  const auto measure = [&](int processes, LayoutOptions::Algorithm algorithm) {
    requests.layout.mostRounds = 5;
    requests.layout.algorithm = algorithm;
    std::vector<GraphResults> found(static_cast<std::size_t>(processes));
    RunInGrid(processes, [&](Communicator& grid) {
      ThreadPool own(threads, 2);
      std::vector<std::vector<GraphEdge>> edges(1);
      for (std::size_t i = 0; i < all.size(); ++i) {  // distributed over all processes
        if (i % static_cast<std::size_t>(processes) == static_cast<std::size_t>(grid.Rank())) {
          edges[0].push_back(all[i]);
        }
      }
      const std::vector<std::uint32_t> firstVertices{0, kAll};
      GraphResults& its = found[static_cast<std::size_t>(grid.Rank())];
      EXPECT_TRUE(MeasureGraph(grid, own, edges, firstVertices, requests, its).Ok());
    });
    return found;
  };
  using Algorithm = LayoutOptions::Algorithm;
  const std::pair<GraphQuery, Algorithm> cases[] = {
      {{.places = true, .centrality = true}, LayoutOptions::Springs},
      {{.places = true, .centrality = true}, LayoutOptions::Distances},
      // Without shortest paths, each process only gets some of the edges.
      {{.places = true}, LayoutOptions::Springs},
      {{.places = true, .communities = true, .colors = true}, LayoutOptions::Distances},
      {{.communities = true, .community = {.countsEdges = true}}, LayoutOptions::Distances},
      {{.centrality = true, .communities = true, .community = {.countsEdges = true}},
       LayoutOptions::Distances},
      {{.communities = true,
        .communityPlaces = true,
        .community = {.algorithm = CommunityOptions::AllAtOnceOnThreads}},
       LayoutOptions::Springs}};
  for (const auto& [wanted, algorithm] : cases) {
    requests = wanted;
    const GraphResults alone = std::move(measure(1, algorithm)[0]);
    if (requests.centrality) {
      EXPECT_GT(std::ranges::max(alone.values[Measure::Betweenness]), 0);
    }
    for (const int processes : {2, 5}) {
      for (const GraphResults& found : measure(processes, algorithm)) {
        for (int i = 0; i < static_cast<int>(Measure::Count); ++i) {
          ASSERT_EQ(found.Has(Measure(i)), alone.Has(Measure(i))) << processes << ' ' << i;
          for (std::uint32_t vertex = 0; found.Has(Measure(i)) && vertex < kAll; ++vertex) {
            ASSERT_EQ(found.ValueOf(Measure(i), vertex), alone.ValueOf(Measure(i), vertex)) << i;
          }
        }
      }
    }
  }
}

// With this many edges, coarsened graphs and rounds of label propagation are also distributed.
TEST_F(GraphsWithoutServer, HaveTheSameResultsWithDistributedEdges) {
  constexpr std::uint32_t kSize = 6000;
  Pairs pairs;
  for (std::uint32_t i = 1; i < 30 * kSize; ++i) {
    const std::uint64_t chance = smix64(i);  // most edges are within one of ten groups
    const auto other = static_cast<std::uint32_t>(chance % kSize);
    pairs.push_back({i % kSize, chance >> 60 ? other / 10 * 10 + i % 10 : other});
  }
  const GraphParts parts = Parts(pairs, kSize);
  ASSERT_EQ(parts.Count(), 1u);
  const auto find = [&](const TaskGroup& tasks) {
    const GraphView graph = tasks.IsLast() ? parts[0] : GraphView{kSize, nullptr, nullptr};
    std::vector<std::vector<std::uint32_t>> communities;
    std::vector<std::vector<Point>> places;
    const auto both = [&]() -> Status {
      for (const std::int32_t algorithm : {0, 1, 3, 4}) {
        RETURN_IF_FAILED(FindCommunities(tasks, graph, {.algorithm = algorithm, .mostRounds = 3},
                                         communities.emplace_back(kSize)));
      }
      for (const bool isFlat : {true, false}) {
        const LayoutOptions options{.isFlat = isFlat, .extents = {80, 80, 80}, .mostRounds = 2};
        RETURN_IF_FAILED(LayOutGraph(tasks, graph, options, places.emplace_back()));
      }
      return {};
    };
    EXPECT_TRUE(tasks.Do(both).Ok());
    return std::pair(communities, places);
  };
  const auto alone = find(pool);
  for (const int processes : {2, 5}) {
    RunInGrid(processes, [&](Communicator& grid) {
      ThreadPool own(threads, 2);
      EXPECT_TRUE(find(TaskGroup(own, &grid)) == alone) << processes;
    });
  }
}

TEST_F(GraphsWithoutServer, HaveCommunities) {
  Pairs clique, star, lateStar, two{{3, 14}}, planted;
  for (std::uint32_t i = 1; i < 50; ++i) {
    star.push_back({0, i});
    lateStar.push_back({i - 1, 49});
  }
  AddClique(0, 12, clique);
  AddClique(0, 10, two);
  AddClique(10, 20, two);
  constexpr std::uint32_t kGroups = 8, kMembers = 40;
  std::uint64_t state = 5;
  const auto random = [&](std::uint32_t below) {
    state = state * 6364136223846793005 + 1442695040888963407;
    return static_cast<std::uint32_t>((state >> 33) % below);
  };
  for (std::uint32_t i = 0; i < kGroups * kMembers; ++i) {
    for (int k = 0; k < 6; ++k) planted.push_back({i, i / kMembers * kMembers + random(kMembers)});
    planted.push_back({i, random(kGroups * kMembers)});
  }
  for (std::int32_t algorithm = 0; algorithm <= 4; ++algorithm) {
    EXPECT_THAT(Communities(Parts(clique, 12), {.algorithm = algorithm}), Each(0u)) << algorithm;
    EXPECT_THAT(Communities(Parts(star, 50), {.algorithm = algorithm}), Each(0u)) << algorithm;
    EXPECT_THAT(Communities(Parts(lateStar, 50), {.algorithm = algorithm}), Each(0u)) << algorithm;
    const std::vector<std::uint32_t> sides = Communities(Parts(two, 20), {.algorithm = algorithm});
    EXPECT_NE(sides[0], sides[19]) << algorithm;
    for (std::uint32_t i = 0; i < 20; ++i) EXPECT_EQ(sides[i], sides[i / 10 * 10]) << algorithm;
    const std::vector<std::uint32_t> found =
        Communities(Parts(planted, kGroups * kMembers), {.algorithm = algorithm, .mostRounds = 30});
    std::uint32_t right = 0;
    for (std::uint32_t i = 0; i < found.size(); ++i) {
      const auto begin = found.begin() + i / kMembers * kMembers;
      right += std::count(begin, begin + kMembers, found[i]) > kMembers / 2;
    }
    EXPECT_GT(right, found.size() * 9 / 10) << algorithm;
  }
  EXPECT_EQ(std::ranges::max(Communities(Parts(planted, kGroups * kMembers), {.most = 3})), 2u);
}

TEST_F(GraphsWithoutServer, CountEdgesForCommunitiesUnlessByChance) {
  struct Case {
    const char* name;
    std::uint32_t size, communities;
    std::uint32_t (*count)(std::uint32_t a, std::uint32_t b);  // of edges, for a < b
  };
  const Case cases[] = {
      {"two circles with single edges between them", 8, 2,
       [](std::uint32_t a, std::uint32_t b) {
         return a / 4 == b / 4 ? 4 * ((a + b) % 2) : std::uint32_t{a % 4 / 2 == b % 4 / 2};
       }},
      {"chance", 8, 1, [](std::uint32_t a, std::uint32_t b) { return 1 + (3 * a * b + a + b) % 6; }},
      {"three groups, and a vertex with many edges to all", 25, 3,
       [](std::uint32_t a, std::uint32_t b) { return b == 24 ? 1000 : std::uint32_t{a / 8 == b / 8}; }}};
  for (const auto& [name, size, communities, count] : cases) {
    Pairs pairs;
    for (std::uint32_t b = 0; b < size; ++b) {
      for (std::uint32_t a = 0; a < b; ++a) pairs.insert(pairs.end(), count(a, b), {a, b});
    }
    const std::vector<std::uint32_t> found = Communities(Parts(pairs, size, StoredEdges::Counted), {});
    EXPECT_EQ(std::ranges::max(found) + 1, communities) << name;
    const std::uint32_t group = size / communities;
    for (std::uint32_t i = 0; i < group * communities; ++i)
      EXPECT_EQ(found[i], found[i / group * group]) << name;
  }
}

double ModularityOf(const GraphView& graph, std::span<const std::uint32_t> groups) {
  const auto all = static_cast<double>(graph.Ends());
  std::vector<double> ends(graph.size);
  double modularity = 0;
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    ends[groups[vertex]] += static_cast<double>(graph[vertex].size()) / all;
    for (const std::uint32_t other : graph[vertex]) modularity += (groups[vertex] == groups[other]) / all;
  }
  for (const double each : ends) modularity -= each * each;
  return modularity;
}

TEST_F(GraphsWithoutServer, HaveCommunitiesOfHighModularity) {
  // Friendships in a karate club (Zachary, Journal of Anthropological Research 33, 1977).
  const Pairs club{{0, 1},   {0, 2},   {0, 3},   {0, 4},   {0, 5},   {0, 6},   {0, 7},   {0, 8},   {0, 10},
                   {0, 11},  {0, 12},  {0, 13},  {0, 17},  {0, 19},  {0, 21},  {0, 31},  {1, 2},   {1, 3},
                   {1, 7},   {1, 13},  {1, 17},  {1, 19},  {1, 21},  {1, 30},  {2, 3},   {2, 7},   {2, 8},
                   {2, 9},   {2, 13},  {2, 27},  {2, 28},  {2, 32},  {3, 7},   {3, 12},  {3, 13},  {4, 6},
                   {4, 10},  {5, 6},   {5, 10},  {5, 16},  {6, 16},  {8, 30},  {8, 32},  {8, 33},  {9, 33},
                   {13, 33}, {14, 32}, {14, 33}, {15, 32}, {15, 33}, {18, 32}, {18, 33}, {19, 33}, {20, 32},
                   {20, 33}, {22, 32}, {22, 33}, {23, 25}, {23, 27}, {23, 29}, {23, 32}, {23, 33}, {24, 25},
                   {24, 27}, {24, 31}, {25, 31}, {26, 29}, {26, 33}, {27, 33}, {28, 31}, {28, 33}, {29, 32},
                   {29, 33}, {30, 32}, {30, 33}, {31, 32}, {31, 33}, {32, 33}};
  Pairs growing;  // each vertex is connected to three earlier ones
  constexpr std::uint32_t kSize = 1000;
  for (std::uint32_t i = 1; i < kSize; ++i) {
    for (std::uint32_t k = 0; k < 3; ++k) {
      growing.push_back({i, static_cast<std::uint32_t>(smix64((3 * i + k) * kGoldenRatio) % i)});
    }
  }
  struct Case {
    const Pairs& pairs;
    std::uint32_t size;
    double modularity;  // the maximum, or the mean of igraph's Leiden algorithm
  };
  for (const auto& [pairs, size, expected] : {Case{club, 34, 0.4198}, Case{growing, kSize, 0.4323}}) {
    const GraphParts parts = Parts(pairs, size);
    for (const bool keepsOwn : {false, true}) {
      std::vector<std::uint32_t> found(size);
      ASSERT_TRUE(FindCommunities(pool, parts[0], {.keepsOwn = keepsOwn}, found).Ok());
      EXPECT_GT(ModularityOf(parts[0], found), 0.98 * expected) << size << ' ' << keepsOwn;
      // Communities are connected, so each of them is a single hypergroup of its edges.
      Pairs within;
      for (std::uint32_t a = 0; a < size; ++a) {
        for (const std::uint32_t b : parts[0][a]) {
          if (found[a] == found[b]) within.push_back({a, b});
        }
      }
      EXPECT_EQ(Parts(within, size).Count(), std::ranges::max(found) + 1u) << size << ' ' << keepsOwn;
    }
  }
}

TEST_F(GraphsWithoutServer, MergeManyCommunitiesAtOnce) {
  constexpr std::uint32_t kRays = 100'000;  // merging them one by one would take minutes
  Pairs star;
  for (std::uint32_t i = 1; i <= kRays; ++i) star.push_back({0, i});
  const auto found = Communities(Parts(star, kRays + 1), {.mostRounds = 0, .most = 3});
  EXPECT_EQ(std::ranges::count(found, found[0]), kRays - 1);
  EXPECT_EQ(std::ranges::max(found), 2u);
}

TEST_F(GraphsWithoutServer, ArePartitionedWithFewCutEdges) {
  Pairs grid;
  constexpr std::uint32_t kSize = 30;
  for (std::uint32_t i = 0; i < kSize * kSize; ++i) {
    if (i % kSize > 0) grid.push_back({i - 1, i});
    if (i >= kSize) grid.push_back({i, i - kSize});
  }
  const GraphParts parts = Parts(grid, kSize * kSize);
  const GraphView graph = parts[0];
  std::vector<std::uint32_t> found(graph.size);
  const auto countBetween = [&](std::uint32_t border) {
    std::size_t count = 0;
    for (std::uint32_t a = 0; a < graph.size; ++a) {
      for (const std::uint32_t b : graph[a])
        count += found[a] != found[b] && found[a] != border && found[b] != border;
    }
    return count / 2;
  };
  ASSERT_TRUE(PartitionGraph(graph, 4, Border::None, found).Ok());
  EXPECT_LT(countBetween(99), 2.3 * kSize);  // two straight cuts across the lattice would suffice
  for (std::uint32_t part = 0; part < 4; ++part)
    EXPECT_NEAR(std::ranges::count(found, part), kSize * kSize / 4, 10);
  ASSERT_TRUE(PartitionGraph(graph, 4, Border::OfVertices, found).Ok());
  EXPECT_EQ(std::ranges::max(found), 3u);
  EXPECT_EQ(countBetween(3), 0u);
  EXPECT_LT(std::ranges::count(found, 3u), 2.3 * kSize);
  for (std::uint32_t part = 0; part < 3; ++part) {
    EXPECT_NEAR(std::ranges::count(found, part), kSize * kSize / 3, 40);
  }
}

TEST_F(GraphsWithoutServer, ArePartitionedOnlyWithEnoughMemory) {
  constexpr std::uint32_t kSize = 20'000;
  Pairs ring;
  for (std::uint32_t i = 0; i < kSize; ++i) ring.push_back({i, (i + 1) % kSize});
  const GraphParts parts = Parts(ring, kSize);
  const Interruption limit([](std::size_t bytes) { return bytes > 0 ? ZOLT_E_MEMORY_LIMIT : Status(); });
  std::vector<std::uint32_t> found(kSize);
  EXPECT_EQ(Attempt([&] { return PartitionGraph(parts[0], 4, Border::None, found); }), ZOLT_E_MEMORY_LIMIT);
}

TEST_F(GraphsWithoutServer, ArePartitionedAlikeInASeparateProcess) {
  constexpr std::uint32_t kSize = 50'000, kParts = 4;
  Pairs ring;
  for (std::uint32_t i = 0; i < kSize; ++i) ring.push_back({i, (i + 1) % kSize});
  const GraphParts parts = Parts(ring, kSize);
  const GraphView graph = parts[0];
  std::vector<std::uint32_t> here(kSize), beside(kSize);
  const std::vector<std::uint32_t> begins(graph.begins, graph.begins + kSize + 1);
  ASSERT_TRUE(CutGraph(begins, {graph.neighbours, graph.Ends()}, kParts, here));
  ASSERT_TRUE(PartitionGraph(graph, kParts, Border::None, beside).Ok());
  EXPECT_EQ(here, beside);
  rusage ofPrograms;
  getrusage(RUSAGE_CHILDREN, &ofPrograms);
  EXPECT_GT(ofPrograms.ru_minflt, 0) << "No program was started.";
}

TEST_F(GraphsWithoutServer, ArePartitionedWithFewVertices) {
  for (const std::uint32_t size : {2u, 5u, 60u}) {
    Pairs star;
    for (std::uint32_t i = 1; i < size; ++i) star.push_back({0, i});
    const GraphParts parts = Parts(star, size);
    for (std::uint32_t most = 1; most <= size; ++most) {
      std::vector<std::uint32_t> found(size);
      ASSERT_TRUE(PartitionGraph(parts[0], most, Border::None, found).Ok());
      const std::set<std::uint32_t> numbers(found.begin(), found.end());
      EXPECT_EQ(*numbers.rbegin() + 1, numbers.size());
      EXPECT_GE(numbers.size(), most * 3 / 4) << most << " of " << size;
    }
  }
}

TEST_F(GraphsWithoutServer, AreLaidOutReadably) {
  Pairs rings, star;  // cycles of 20 vertices
  for (std::uint32_t i = 0; i < 400; ++i) {
    rings.push_back({i, i / 20 * 20 + (i + 1) % 20});
    if (i % 20 == 0 && i > 0) rings.push_back({i, i - 20});
    star.push_back({0, i + 1});
  }
  for (const auto& [pairs, isStar] : {std::pair(rings, false), std::pair(star, true)}) {
    const GraphParts parts = Parts(pairs, 400 + isStar);
    const GraphView graph = parts[0];
    for (const auto algorithm : {LayoutOptions::Springs, LayoutOptions::AllPairs, LayoutOptions::Distances}) {
      for (const bool isFlat : {true, false}) {
        const LayoutOptions options{
            .algorithm = algorithm, .isFlat = isFlat, .extents = {80, 60, isFlat ? 0.0 : 40}};
        std::vector<Point> places(graph.size), again(graph.size);
        ASSERT_TRUE(LayOutGraph(pool, graph, options, places).Ok());
        ThreadPool alone(threads, 1);
        ASSERT_TRUE(LayOutGraph(alone, graph, options, again).Ok());
        EXPECT_EQ(places, again);
        SeparatePoints(places);
        EXPECT_EQ(std::set<Point>(places.begin(), places.end()).size(), graph.size);
        double near = 0, far = 0;
        for (std::uint32_t a = 0; a < graph.size; ++a) {
          for (std::size_t k = 0; k < 3; ++k) {
            EXPECT_TRUE(places[a][k] > -1e-6 && places[a][k] < options.extents[k] + 1e-6) << places[a][k];
          }
          EXPECT_TRUE(algorithm != options.Distances || places[a][2] == 0);
          const auto distance = [&](std::uint32_t b) {
            return std::hypot(places[a][0] - places[b][0], places[a][1] - places[b][1],
                              places[a][2] - places[b][2]);
          };
          for (const std::uint32_t b : graph[a])
            near += distance(b), far += distance((a * 7 + b) % graph.size);
        }
        EXPECT_TRUE(isStar || near < far * (algorithm == options.Distances ? 0.8 : 0.5)) << algorithm;
      }
    }
  }
}

// With this many vertices, all are moved at once, in all processes.
TEST_F(GraphsWithoutServer, PreserveDistancesInLargeLayouts) {
  constexpr std::uint32_t kWidth = 200, kSize = 110 * kWidth;
  Pairs pairs;
  for (std::uint32_t i = 0; i < kSize; ++i) {
    if (i % kWidth > 0) pairs.push_back({i, i - 1});
    if (i >= kWidth) pairs.push_back({i, i - kWidth});
  }
  const GraphParts parts = Parts(pairs, kSize);
  const LayoutOptions options{.algorithm = LayoutOptions::Distances};
  std::vector<Point> places;
  ASSERT_TRUE(LayOutGraph(pool, parts[0], options, places).Ok());
  std::vector<double> ratios;  // ratio of Euclidean to graph distance
  for (std::uint32_t a = 0; a < kSize; ++a) {
    const auto b = static_cast<std::uint32_t>(smix64(a) % kSize);
    const auto between = [](std::uint32_t x, std::uint32_t y) { return std::max(x, y) - std::min(x, y); };
    const double steps = between(a % kWidth, b % kWidth) + between(a / kWidth, b / kWidth);
    const Point &one = places[parts.PlaceOf(a).number], &other = places[parts.PlaceOf(b).number];
    if (steps > 0) ratios.push_back(std::hypot(one[0] - other[0], one[1] - other[1]) / steps);
  }
  std::ranges::sort(ratios);
  EXPECT_LT(ratios[kSize * 19 / 20], 1.6 * ratios[kSize / 20]);  // paths around corners are 1.4 times as long
  for (const int processes : {2, 5}) {
    RunInGrid(processes, [&](Communicator& grid) {
      ThreadPool own(threads, 2);
      const TaskGroup tasks(own, &grid);
      const GraphView graph = tasks.IsLast() ? parts[0] : GraphView{kSize, nullptr, nullptr};
      std::vector<Point> its;
      EXPECT_TRUE(tasks.Do([&] { return LayOutGraph(tasks, graph, options, its); }).Ok());
      EXPECT_TRUE(its == places) << processes;
    });
  }
}

TEST(SeparatePoints, FindsAPlaceForEach) {
  std::vector<Point> places(1000, Point{1, 2, 0});
  places[7] = {1, std::nextafter(2.0, 3), 0};
  SeparatePoints(places);
  EXPECT_EQ(std::set<Point>(places.begin(), places.end()).size(), places.size());
}

TEST(ToPolarCoordinates, ReturnsDistancesAndAngles) {
  const std::vector<Point> places{{0, 0, 0}, {3, 0, 0}, {3, 4, 0}, {0, 4, 0}, {4, 7, 0}};
  const auto expect = [&](const AngleOptions& options, const std::vector<double>& angles) {
    constexpr double kDistances[] = {3.605551, 3.162278, 1.414214, 2.236068, 4.472136};
    std::vector<Point> seen = places;
    ToPolarCoordinates(options, seen);
    for (std::size_t i = 0; i < seen.size(); ++i) {
      EXPECT_NEAR(seen[i][0], kDistances[i], 1e-6);
      EXPECT_NEAR(seen[i][1], angles[i], 1e-6);
    }
  };
  expect({}, {213.836364, 161.514724, 45, 296.719474, 26.719474});
  expect({.isFlat = false}, {213.690068, 161.565051, 45, 296.565051, 26.565051});
  expect({.isTopLeft = true}, {326.163636, 18.485276, 135, 243.280526, 153.280526});
  std::vector<Point> raised{{0, 0, 0}, {0, 0, 2}};
  ToPolarCoordinates({.isFlat = false, .isTopLeft = true}, raised);
  EXPECT_THAT(raised[0], ElementsAre(1, 180, testing::DoubleNear(-90, 1e-6)));
  for (const double size : {1e-200, 1e200}) {  // squares would overflow or underflow
    std::vector<Point> seen{{0, 0, 0}, {6 * size, 0, 8 * size}};
    ToPolarCoordinates({.isFlat = false}, seen);
    EXPECT_THAT(seen[1], ElementsAre(testing::DoubleEq(5 * size), testing::DoubleNear(90, 1e-6),
                                     testing::DoubleNear(53.130102, 1e-6)));
  }
}

}  // namespace
}  // namespace zolt
