// Models of small tables. A grid should take no longer than one process: with and without mpiexec the process
// that replies has the same number of threads.
#include <benchmark/benchmark.h>

#include <array>
#include <functional>
#include <thread>

#include "bench/grid/server.h"
#include "bench/load_rows.h"
#include "bench/made_rows.h"
#include "client/administration.h"
#include "client/clusters.h"
#include "client/models.h"
#include "client/networks.h"
#include "client/trees.h"
#include "numeric/likelihood/family.h"
#include "results/model_tables.h"

namespace zolt {
namespace {

const std::vector<Text> kInputs{U"a", U"b", U"c"};

// Each function returns the name of the table that stores the result, if requested.
std::string AskFit(const ServerAddress& address, const Text& response, Family::Kind family, bool keeps) {
  ModelQuestion question{.response = response, .effects = {{U"a"}, {U"b"}, {U"c"}}};
  question.parameters.distribution = family;
  question.parameters.selectTables = model_table::parameterEstimates;
  if (keeps) question.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kScore;
  const ModelAnswer answer = AskFitModel(address, {"rows"}, question);
  return keeps ? answer.kept.at(0) : "";
}

std::string AskTrees(const ServerAddress& address, int trees, bool keeps) {
  using Tree = QJPLIM_DTREE_PARMS;
  TreeWish wish{.target = U"event", .inputs = kInputs};
  wish.parameters.treeFlag = Tree::kGrow | Tree::kDontScore;
  wish.parameters.bins = 20;
  wish.parameters.maxLevel = 8;
  wish.parameters.maxBranches = 2;
  wish.parameters.multiVar = 1;
  wish.parameters.leafSize = 5;
  if (trees == 1 && keeps) wish.parameters.treeFlag |= Tree::kAsTable;
  if (trees == 1) return AskTree(address, {"rows"}, wish).model;
  wish.parameters.treeFlag |= Tree::kForest;
  wish.forest.nTree = trees;
  return AskForest(address, {"rows"}, wish, keeps).made;
}

std::string AskTraining(const ServerAddress& address, bool keeps) {
  NetworkWish wish{.target = U"y", .inputs = kInputs, .units = {5}};
  wish.parameters.neuralFlags = ANNParms::kTrain;
  wish.parameters.seed = 1;
  wish.parameters.maxIter = 100;
  return AskNetwork(address, {"rows"}, wish, keeps).made;
}

std::string AskGroups(const ServerAddress& address, ClusterParms::Method method, bool keeps) {
  ClusterWish wish{.columns = kInputs};
  wish.parameters.method = method;
  wish.parameters.seed = 1;
  wish.parameters.numClusters = 5;
  wish.parameters.maxIterations = 100;
  wish.parameters.clusterEps = 0.1;
  wish.parameters.clusterMinPoints = 5;
  if (keeps) wish.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
  return AskClusters(address, {"rows"}, wish).members;
}

struct Model {
  const char* name;
  std::function<std::string(const ServerAddress& address, bool keeps)> ask;
};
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
      const std::string kept = model.ask(address, state.range(1));
      const std::chrono::duration<double> time = Clock::now() - start;
      if (!kept.empty()) AskDrop(address, kept);
      return time.count();
    };
    LoadFewRows(address);
    state.counters["first"] = 1000 * ask();
    std::vector<std::vector<double>> times(static_cast<std::size_t>(state.range(2)));
    {
      const Clock::time_point end = Clock::now() + std::chrono::milliseconds(200);
      std::vector<std::jthread> clients;
      for (std::vector<double>& its : times) {
        clients.emplace_back([&ask, &its, end] {
          while (its.size() < 3 || Clock::now() < end) its.push_back(ask());
        });
      }
    }
    std::vector<double> all;
    for (const std::vector<double>& its : times) all.insert(all.end(), its.begin(), its.end());
    std::ranges::sort(all);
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
