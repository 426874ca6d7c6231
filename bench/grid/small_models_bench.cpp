// Models of small tables. A grid should take no longer than one process: with and without mpiexec the process
// that replies has the same number of threads.
#include <benchmark/benchmark.h>

#include <array>
#include <functional>
#include <thread>

#include "bench/grid/server.h"
#include "bench/load_rows.h"
#include "bench/reproducible_random.h"
#include "client/administration.h"
#include "client/clusters.h"
#include "client/models.h"
#include "client/networks.h"
#include "client/trees.h"
#include "numeric/likelihood/family.h"
#include "results/model_tables.h"

namespace zolt {
namespace {

// Measures how long a server needs to fit models to a table of 1000 rows. A benchmark argument
// picks an entry of kModels, whose function fills a request and passes on a table name that is
// empty if nothing was stored. ModelsOfSmallTables loads the rows, times one request alone, then
// lets one or more clients send requests at the same time and reports the median. Since the stored
// table is dropped after the clock is read, repeated requests do not pile up tables on the server.
const std::vector<Text> kInputs{U"a", U"b", U"c"};

// Each function returns the name of the table that stores the result, if requested.
std::string AskFit(const ServerAddress& address, const Text& response, Family::Kind family, bool keeps) {
  ModelRequest query{.response = response, .effects = {{U"a"}, {U"b"}, {U"c"}}};
  query.parameters.distribution = family;
  query.parameters.selectTables = model_table::parameterEstimates;
  // The flag is added to the defaults, not assigned, so the other fitting options stay as they
  // are.
  if (keeps) query.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kScore;
  const ModelResult answer = AskFitModel(address, {"rows"}, query);
  // The name is read only if scores were requested; at() throws if the reply then lists no table.
  return keeps ? answer.temporaryTables.at(0) : "";
}

std::string AskTrees(const ServerAddress& address, int trees, bool keeps) {
  using Tree = QJPLIM_DTREE_PARMS;
  TreeRequest request{.target = U"event", .inputs = kInputs};
  request.parameters.treeFlag = Tree::kGrow | Tree::kDontScore;
  request.parameters.bins = 20;
  request.parameters.maxLevel = 8;
  request.parameters.maxBranches = 2;
  request.parameters.multiVar = 1;
  request.parameters.leafSize = 5;
  // A single tree asks for a table by a flag, while a forest gets `keeps` as an argument of its
  // call.
  if (trees == 1 && keeps) request.parameters.treeFlag |= Tree::kAsTable;
  if (trees == 1) return AskTree(address, {"rows"}, request).model;
  request.parameters.treeFlag |= Tree::kForest;
  request.forest.nTree = trees;
  return AskForest(address, {"rows"}, request, keeps).made;
}

std::string AskTraining(const ServerAddress& address, bool keeps) {
  NetworkRequest request{.target = U"y", .inputs = kInputs, .units = {5}};
  request.parameters.neuralFlags = ANNParms::kTrain;
  // A fixed seed makes training start alike in each request, so that differences in time do not
  // come from other initial weights.
  request.parameters.seed = 1;
  request.parameters.maxIter = 100;
  return AskNetwork(address, {"rows"}, request, keeps).made;
}

std::string AskGroups(const ServerAddress& address, ClusterParms::Method method, bool keeps) {
  ClusterRequest request{.columns = kInputs};
  request.parameters.method = method;
  request.parameters.seed = 1;
  // One request serves both methods: the number of clusters and of iterations matters to k-means,
  // the distance and the minimum of points to density clustering.
  request.parameters.numClusters = 5;
  request.parameters.maxIterations = 100;
  request.parameters.clusterEps = 0.1;
  request.parameters.clusterMinPoints = 5;
  if (keeps) request.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
  return AskClusters(address, {"rows"}, request).members;
}

// A request that fits a model. `keeps` saves the result as a table, whose name is returned.
struct Model {
  const char* name;
  std::function<std::string(const ServerAddress& address, bool keeps)> ask;
};
// The position in this array is the benchmark argument `model`, so reordering entries changes what
// a given argument measures.
const std::array kModels{
    Model{"fit", [](auto& address, bool keeps) { return AskFit(address, U"y", Family::kNone, keeps); }},
    Model{"logistic",
          [](auto& address, bool keeps) { return AskFit(address, U"event", Family::kBinary, keeps); }},
    Model{"tree", [](auto& address, bool keeps) { return AskTrees(address, 1, keeps); }},
    Model{"forest", [](auto& address, bool keeps) { return AskTrees(address, 50, keeps); }},
    Model{"network", AskTraining},
    Model{"k-means",
          [](auto& address, bool keeps) { return AskGroups(address, ClusterParms::kMeans, keeps); }},
    Model{"density",
          [](auto& address, bool keeps) { return AskGroups(address, ClusterParms::kDensity, keeps); }},
};

void LoadFewRows(const ServerAddress& address) {
  RowLayout layout;
  for (const TextView name : {U"a", U"b", U"c", U"y", U"event"}) layout.AddNumVar(name);
  LoadRows(address, "rows", layout, 1000, [](std::uint64_t row, RowWriter& rows) {
    const double a = Fraction(row, 0), b = Fraction(row, 1), c = Fraction(row, 2);
    // With a = 0.5, b = 0.4, c = 0.5 and a fourth fraction of 0.4, y is 0.5 + 0.2 + 0.2 = 0.9 and
    // the event 0; with a = 0.7, y is 1.1 and the event 1. The fourth fraction is in no column, so
    // models cannot fit y exactly.
    const double y = a + b * c + Fraction(row, 3) / 2;
    rows.Add(a).Add(b).Add(c).Add(y).Add(y > 1 ? 1 : 0);
  });
}

// Stored tables are dropped outside the measurement. Reports the median time of many requests; `first` is the
// time of the first one in milliseconds.
void ModelsOfSmallTables(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  const Model& model = kModels[static_cast<std::size_t>(state.range(0))];
  state.SetLabel(model.name);
  const auto measure = [&](const ServerAddress& address) {
    const auto ask = [&] {
      const Clock::time_point start = Clock::now();
      const std::string table = model.ask(address, state.range(1));
      const std::chrono::duration<double> time = Clock::now() - start;
      if (!table.empty()) AskDrop(address, table);
      return time.count();
    };
    LoadFewRows(address);
    state.counters["first"] = 1000 * ask();
    // One list per client, so threads append without a lock. The outer vector gets its full size
    // here because the threads keep references to its elements.
    std::vector<std::vector<double>> times(static_cast<std::size_t>(state.range(2)));
    {
      const Clock::time_point end = Clock::now() + std::chrono::milliseconds(200);
      std::vector<std::jthread> clients;
      for (std::vector<double>& its : times) {
        // Each client sends at least 3 requests, even if they take longer than the 200 ms. The
        // jthreads join at the end of this block, before the lists are read.
        clients.emplace_back([&ask, &its, end] {
          while (its.size() < 3 || Clock::now() < end) its.push_back(ask());
        });
      }
    }
    std::vector<double> all;
    for (const std::vector<double>& its : times) all.insert(all.end(), its.begin(), its.end());
    std::ranges::sort(all);
    // Never empty, as each client adds 3 times or more. For an even count this is the upper of the
    // two middle values: index 12 of 24.
    state.SetIterationTime(all[all.size() / 2]);
  };
  for (auto _ : state) WithServer(measure, kThreads, 0, 1 << 20);
}
BENCHMARK(ModelsOfSmallTables)
    ->ArgNames({"model", "kept", "clients"})
    ->ArgsProduct({benchmark::CreateDenseRange(0, kModels.size() - 1, 1), {0, 1}, {1, 8}})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zolt
