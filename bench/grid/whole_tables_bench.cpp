// Time and memory of queries on whole tables in each process of a grid. No process should need more than its
// proportional part.
#include <benchmark/benchmark.h>

#include <array>
#include <functional>

#include "bench/grid/process_load.h"
#include "bench/load_rows.h"
#include "bench/reproducible_random.h"
#include "client/administration.h"
#include "client/clusters.h"
#include "client/graphs.h"
#include "client/recommender.h"
#include "client/rules.h"
#include "client/trees.h"

namespace zolt {
namespace {

// Loads generated tables into a server and measures requests that have to read all of their rows.
// An entry of kQueries joins the columns, a function for the value of each cell and the requests;
// QueriesOfAll loads the table "rows" from it and measures only the requests. Queries about
// ratings go through AskRecommender, which creates the recommender "R" around them and drops it,
// so its creation is part of their load. ListForOneUser instead builds a method first and times
// only short requests. Tables that replies name are dropped here and in AskLists, so that they do
// not stay on the server.
void AskGraph(const ServerAddress& address, const GraphFlags& options,
              std::int32_t layout = GraphNumbers::kSprings) {
  HypergraphRequest query{.columns = {U"from", U"to"}};
  query.numbers.createTempLast = GraphNumbers::kNever;
  query.numbers.layout = layout;
  query.options = options;
  for (const std::string& table : AskHypergraph(address, {"rows"}, query).tables) {
    if (!table.empty()) AskDrop(address, table);
  }
}

// A single tree and a forest of 10 trees share all limits, so their loads can be compared. The
// replies are ignored, since only the work of the server matters.
void AskTrees(const ServerAddress& address, bool isForest) {
  TreeRequest request{.target = U"class"};
  request.parameters.treeFlag = QJPLIM_DTREE_PARMS::kGrow | QJPLIM_DTREE_PARMS::kDontScore;
  request.parameters.bins = 50;
  request.parameters.maxLevel = 10;
  request.parameters.maxBranches = 2;
  request.parameters.multiVar = 1;
  request.parameters.leafSize = 5;
  if (!isForest) return (void)AskTree(address, {"rows"}, request);
  request.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kForest;
  request.forest.nTree = 10;
  AskForest(address, {"rows"}, request);
}

// Trees without a limit for their depth, from a column with many categories and others.
void AskDeepTrees(const ServerAddress& address) {
  // QueriesOfAll loads each column as numbers, even the one named "text". Only its mention as
  // nominal makes the trees treat its values as categories.
  TreeRequest request{.target = U"number", .nominal = {U"text"}};
  request.parameters.treeFlag =
      QJPLIM_DTREE_PARMS::kRegression | QJPLIM_DTREE_PARMS::kTryAll | QJPLIM_DTREE_PARMS::kByGain;
  request.parameters.bins = 255;
  request.parameters.maxLevel = 100;
  request.parameters.leafSize = 5;
  request.forest.nTree = 20;
  AskForest(address, {"rows"}, request);
}
// The target, column 0, repeats the calls that produce other columns, so it depends on them: the
// category modulo 7 plus the product of the fractions behind a and b. With category 10 and
// fractions 0.5 and 0.4 it is 3 + 0.2, plus Fraction(row, 0), which is in no column and stays
// unexplained. That remainder gives deep trees something to keep splitting on.
double ValueForDeepTrees(std::uint64_t row, std::uint64_t column) {
  if (column > 0) return column == 1 ? double(Pick(row, 1, 1000)) : std::trunc(1000 * Fraction(row, column));
  return double(Pick(row, 1, 1000) % 7) + Fraction(row, 2) * Fraction(row, 3) + Fraction(row, 0);
}

// A benchmark: a generated table and the requests to measure.
struct Query {
  const char* name;
  std::uint64_t rows;
  std::vector<TextView> columns;
  // Called for each cell, with the column as an index into `columns`. It has to depend on nothing
  // but its arguments, since a target is computed from the same values as other columns of its
  // row.
  std::function<double(std::uint64_t row, std::uint64_t column)> value;
  std::function<void(const ServerAddress& address)> ask;
  // Optional: loads further tables before the measurement starts. Empty for queries that need only
  // "rows".
  std::function<void(const ServerAddress& address)> loadMore{};
};

// The class follows from a, b and c, while d to s are noise that trees have to examine in vain.
// Fractions of 0.6, 0.5 and 0.4 with 0.2 for column 0 give 0.6 + 0.2 + 0.1 = 0.9, times 5 is 4.5,
// so class 4.
double ValueForTrees(std::uint64_t row, std::uint64_t column) {
  if (column > 0) return std::trunc(1000 * Fraction(row, column));
  const double sum = Fraction(row, 1) + Fraction(row, 2) * Fraction(row, 3) + Fraction(row, 0) / 2;
  return std::trunc(5 * sum);
}
const std::vector<TextView> kColumnsForTrees{U"class", U"a", U"b", U"c", U"d", U"e", U"f", U"g", U"h", U"i",
                                             U"j",     U"k", U"l", U"m", U"n", U"o", U"p", U"q", U"r", U"s"};

// The order matters: the functions for values know the columns only as 0, 1 and 2.
const std::vector<TextView> kColumnsOfRatings{U"user", U"item", U"rating"};
double ValueOfRatings(std::uint64_t row, std::uint64_t column) {
  return column == 2 ? double(1 + Pick(row, 2, 5)) : double(Skewed(row, column, 4, column ? 13 : 17));
}
// A shop with many more customers than items, in which nobody has bought most items.
double ValueOfManyRatings(std::uint64_t row, std::uint64_t column) {
  if (column == 2) return static_cast<double>(1 + Pick(row, 2, 5));
  return static_cast<double>(column == 0 ? Skewed(row, 0, 10, 18) : Skewed(row, 1, 6, 13));
}
// Runs `ask` while a recommender "R" with the ratings of "rows" exists. Callbacks use that name
// literally, so they work only within this call. An empty callback leaves just the cost of
// creating, filling and dropping it.
template <typename Ask>
void AskRecommender(const ServerAddress& address, Ask ask) {
  MakeRecommender(address, "R", {.user = U"user", .item = U"item", .rating = U"rating"});
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"rows"});
  ask();
  DropRecommender(address, "R");
}

RecommendParms ParametersOf(MethodKind kind, std::int32_t technique = RecommendParms::kAlternating) {
  RecommendParms parameters = UsualRecommendParms(kind);
  parameters.svdTechnique = technique;
  parameters.factorCount = 20;
  // Both limits get the same number: 15 for kSearch, 5 for other techniques. The technique is set
  // for all kinds of methods, so callers need no special case.
  parameters.maxIterations = parameters.maxFuncEvals = technique == parameters.kSearch ? 15 : 5;
  return parameters;
}
// Builds the methods one after another in the same recommender, in the order of the list, so a
// method that relies on others has to follow them. The settings for rules go along with each
// method, though they concern only the one that finds rules.
void AskMethods(const ServerAddress& address, std::initializer_list<RecommendParms> methods) {
  MethodOptions parts;
  parts.rules.maxItems = 2;
  parts.rules.minConfidence = 0.1;
  parts.rules.flags = ARMParms::kFittingSupport;
  AskRecommender(address, [&] {
    for (const RecommendParms& each : methods) BuildMethod(address, "R", each, {}, parts);
  });
}
void AskMethod(const ServerAddress& address, MethodKind kind) { AskMethods(address, {ParametersOf(kind)}); }
// Recommends items to all users, as a table.
void AskLists(const ServerAddress& address, MethodKind kind) {
  // Unlike AskMethods, this asks for recommendations without a call of BuildMethod before it.
  AskRecommender(address, [&] {
    const QJTable answer =
        AskRecommendations(address, "R", ParametersOf(kind), {.userTable = "rows", .asTable = true});
    // The reply is not the list itself but a description of the new table, whose name is in the
    // third column.
    AskDrop(address, std::string(answer.Columns()[2].TextAt(1)));
  });
}

// Loads the descriptions of the users and items in a large rating table.
void LoadUsersAndItems(const ServerAddress& address) {
  // Creates 1 << 18 = 262144 users and 1 << 13 = 8192 items, with the row number as their key.
  // ValueOfManyRatings passes the same 18 and 13 to Skewed, so these numbers have to change
  // together.
  for (const bool ofUsers : {true, false}) {
    RowLayout layout;
    for (const TextView name : {ofUsers ? U"user" : U"item", U"a", U"b", U"c", U"d"}) layout.AddNumVar(name);
    LoadRows(address, ofUsers ? "users" : "items", layout, 1 << (ofUsers ? 18 : 13),
             [](std::uint64_t row, RowWriter& rows) {
               rows.Add(static_cast<double>(row));
               // Columns 10 to 13 of the generator, apart from 0 to 2, which the ratings use.
               for (std::uint64_t i = 0; i < 4; ++i) rows.Add(Fraction(row, 10 + i));
             });
  }
}
// Clusters users or items and recommends items to some users.
void AskAlike(const ServerAddress& address, bool ofUsers) {
  RecommendParms parameters = UsualRecommendParms(MethodKind::Cluster);
  parameters.clusterSide = ofUsers ? parameters.kUsers : parameters.kItems;
  MethodOptions parts;
  parts.clusters.columns = {U"a", U"b", U"c", U"d"};
  parts.clusters.parameters.numClusters = 20;
  parts.clusters.parameters.maxIterations = 10;
  parts.clusters.parameters.seed = 1;
  RecommendationRequest request;
  // The keys run from 0 to 2500 * 99 = 247500, spread over the 262144 users that LoadUsersAndItems
  // creates.
  for (int user = 0; user < 100; ++user) request.users.push_back(std::to_string(2500 * user));
  AskRecommender(address, [&] {
    // The descriptions have to be added before the method is built, because the clusters are made
    // from their columns a to d. The tables come from `loadMore` of the query.
    AddToRecommender(address, "R", ofUsers ? RecommenderSource::Users : RecommenderSource::Items,
                     {ofUsers ? "users" : "items"});
    BuildMethod(address, "R", parameters, {}, parts);
    AskRecommendations(address, "R", parameters, request);
  });
}

// The position of an entry is the benchmark argument `query`, so new ones belong at the end if
// results are to stay comparable by number.
const std::array kQueries{
    Query{"paths",
          10'000'000,
          {U"from", U"to"},
          // Repeated calls between the same people: time should grow with the number of vertices times
          // distinct edges.
          [](std::uint64_t row, std::uint64_t column) {
            // The inner Pick turns the row into one of 100'000 numbers, and the outer one uses
            // this number as its row to choose both ends. Rows with the same number therefore get
            // the same pair: ten million rows have at most 100'000 distinct edges, each repeated
            // about 100 times.
            return double(Pick(Pick(row, 2, 100'000), column, 12'000));
          },
          [](const ServerAddress& address) {
            AskGraph(address, {.noColor = 1, .noCoord = 1, .centrality = 1});
          }},
    Query{"places",
          10'000'000,
          {U"from", U"to"},
          [](std::uint64_t row, std::uint64_t column) { return double(Pick(row, column, 1'000'000)); },
          [](const ServerAddress& address) { AskGraph(address, {.noColor = 1}); }},
    Query{"links",
          10'000'000,
          {U"from", U"to"},
          [](std::uint64_t row, std::uint64_t column) { return double(Pick(row, column, 3'000'000)); },
          [](const ServerAddress& address) { AskGraph(address, {.noColor = 1, .noCoord = 1}); }},
    Query{"density",
          10'000'000,
          {U"x", U"y", U"z"},
          [](std::uint64_t row, std::uint64_t column) {
            // All three coordinates share one choice among 20 centres, as the column is not an
            // argument of Pick. Centre 5 gives 35 % 11 = 2, 35 % 12 = 11 and 35 % 13 = 9, so it
            // lies at (2, 11, 9). The sum of two independent fractions then makes points denser in
            // the middle of a cluster than at its edge.
            return double(Pick(row, 9, 20) * 7 % (11 + column)) + Fraction(row, column) +
                   Fraction(row, column + 3);
          },
          [](const ServerAddress& address) {
            ClusterRequest request{.columns = {U"x", U"y", U"z"}};
            request.parameters.method = ClusterParms::kDensity;
            request.parameters.clusterEps = 0.018;
            request.parameters.clusterMinPoints = 8;
            AskClusters(address, {"rows"}, request);
          }},
    Query{"tree", 10'000'000, kColumnsForTrees, ValueForTrees,
          [](const ServerAddress& address) { AskTrees(address, false); }},
    Query{"forest", 10'000'000, kColumnsForTrees, ValueForTrees,
          [](const ServerAddress& address) { AskTrees(address, true); }},
    Query{"ratings", 2'000'000, kColumnsOfRatings, ValueOfRatings,
          [](const ServerAddress& address) { AskRecommender(address, [] {}); }},
    Query{"factors", 2'000'000, kColumnsOfRatings, ValueOfRatings,
          [](const ServerAddress& address) {
            AskRecommender(address, [&] {
              // Takes the usual number of factors and iterations, not the smaller effort that
              // ParametersOf sets for the larger table.
              RecommendParms parameters = UsualRecommendParms(MethodKind::Svd);
              parameters.svdTechnique = parameters.kAlternating;
              BuildMethod(address, "R", parameters);
            });
          }},
    Query{"neighbours", 2'000'000, kColumnsOfRatings, ValueOfRatings,
          [](const ServerAddress& address) {
            AskRecommender(address, [&] {
              RecommendationRequest request;
              // Ten thousand users in one request, so the reply covers many neighbourhoods at
              // once.
              for (int user = 0; user < 10'000; ++user) request.users.push_back(std::to_string(user));
              AskRecommendations(address, "R", UsualRecommendParms(MethodKind::Knn), request);
            });
          }},
    Query{"differences", 2'000'000, kColumnsOfRatings, ValueOfRatings,
          [](const ServerAddress& address) {
            AskRecommender(address,
                           [&] { BuildMethod(address, "R", UsualRecommendParms(MethodKind::SlopeOne)); });
          }},
    Query{"communities",
          10'000'000,
          {U"from", U"to"},
          [](std::uint64_t row, std::uint64_t column) { return double(Pick(row, column, 3'000'000)); },
          [](const ServerAddress& address) {
            AskGraph(address, {.noColor = 1, .noCoord = 1, .community = 1});
          }},
    Query{"many ratings", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskRecommender(address, [] {}); }},
    Query{"factors of many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskMethod(address, MethodKind::Svd); }},
    Query{"neighbours of many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskMethod(address, MethodKind::Knn); }},
    Query{"differences of many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskMethod(address, MethodKind::SlopeOne); }},
    Query{"lists for many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskLists(address, MethodKind::Avg); }},
    Query{"lists by factors", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskLists(address, MethodKind::Svd); }},
    Query{"gradients of many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) {
            // The only query with kSearch, for which ParametersOf allows 15 iterations.
            AskMethods(address, {ParametersOf(MethodKind::Svd, RecommendParms::kSearch)});
          }},
    Query{"clusters of users", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskAlike(address, true); }, LoadUsersAndItems},
    Query{"clusters of items", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskAlike(address, false); }, LoadUsersAndItems},
    Query{"rules of many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) { AskMethod(address, MethodKind::Arm); }},
    Query{"ensemble of many", 10'000'000, kColumnsOfRatings, ValueOfManyRatings,
          [](const ServerAddress& address) {
            // The ensemble comes last, when the two other methods already exist in "R".
            AskMethods(address, {ParametersOf(MethodKind::SlopeOne), ParametersOf(MethodKind::Svd),
                                 ParametersOf(MethodKind::Ensemble)});
          }},
    Query{"places by distances",
          10'000'000,
          {U"from", U"to"},
          [](std::uint64_t row, std::uint64_t column) { return double(Pick(row, column, 1'000'000)); },
          [](const ServerAddress& address) { AskGraph(address, {.noColor = 1}, GraphNumbers::kDistances); }},
    Query{"forest of deep trees",
          1'000'000,
          {U"number", U"text", U"a", U"b", U"c"},
          ValueForDeepTrees,
          AskDeepTrees},
};

void QueriesOfAll(benchmark::State& state) {
  const Query& query = kQueries[static_cast<std::size_t>(state.range())];
  state.SetLabel(query.name);
  const auto measure = [&](const ServerAddress& address) {
    RowLayout layout;
    for (const TextView name : query.columns) layout.AddNumVar(name);
    // Cells are added in the order of the layout, one for each column, so the row is complete when
    // the function returns.
    LoadRows(address, "rows", layout, query.rows, [&](std::uint64_t row, RowWriter& rows) {
      for (std::uint64_t i = 0; i < query.columns.size(); ++i) rows.Add(query.value(row, i));
    });
    if (query.loadMore) query.loadMore(address);
    // Loading stays outside, so the load of each process is that of the requests alone.
    MeasureProcessLoad(state, [&] { query.ask(address); });
  };
  for (auto _ : state) WithServer(measure, 1);
}
// DenseRange includes its upper end, hence the size minus one.
BENCHMARK(QueriesOfAll)
    ->ArgName("query")
    ->DenseRange(0, kQueries.size() - 1)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Response time for a single user.
void ListForOneUser(benchmark::State& state) {
  const auto kind = static_cast<MethodKind>(state.range());
  const auto measure = [&](const ServerAddress& address) {
    RowLayout layout;
    for (const TextView name : kColumnsOfRatings) layout.AddNumVar(name);
    LoadRows(address, "rows", layout, 500'000, [&](std::uint64_t row, RowWriter& rows) {
      for (std::uint64_t i = 0; i < 3; ++i) rows.Add(ValueOfManyRatings(row, i));
    });
    RecommendParms parameters = UsualRecommendParms(kind);
    // Set for neighbours too, where no factors are computed, so that both methods share this code.
    parameters.svdTechnique = parameters.kAlternating;
    AskRecommender(address, [&] {
      // Built once before the clock starts: the times contain only the replies to a single user.
      BuildMethod(address, "R", parameters);
      int user = 0;
      const auto ask = [&] {
        // Each call asks for another user, starting with 1, so no reply can simply repeat the
        // previous one.
        AskRecommendations(address, "R", parameters, {.users = {std::to_string(++user)}});
      };
      Time(state, ask, 200);
    });
  };
  for (auto _ : state) WithServer(measure, 1);
}
BENCHMARK(ListForOneUser)
    ->ArgName("method")
    ->Arg(static_cast<int>(MethodKind::Knn))
    ->Arg(static_cast<int>(MethodKind::Svd))
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
