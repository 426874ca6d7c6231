// The command cluster, with box plots of each cluster.
#include "client/clusters.h"

#include <algorithm>
#include <limits>

#include "client/columns.h"
#include "client/distributions.h"
#include "client/results.h"
#include "client/tables.h"
#include "programs/commands/box.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/predictions.h"
#include "programs/commands/row_output.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct ClusterOptions : TableRows {
  std::vector<std::string> columns, carried;
  std::string members;
  int clusters = 3, neighbours = 4;
  double radius = 0, seed = 1;
  bool wantsCode = false;

  ClusterRequest Request() const {
    ClusterRequest request{.columns = Decode(columns)};
    request.parameters.seed = seed;
    request.parameters.numClusters = clusters;
    request.parameters.maxIterations = 100;
    request.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
    if (radius > 0) {
      request.parameters.method = ClusterParms::kDensity;
      request.parameters.clusterEps = radius;
      request.parameters.clusterMinPoints = neighbours;
    }
    if (wantsCode) {
      request.parameters.clusterFlag = 0;
      request.scoreCode = QJPLIM_CODEGEN_PARMS::Exact();
    }
    return request;
  }
};

// K-means converges to a local optimum. Tries up to ten seeds, fewer for large tables, and returns the one
// with the smallest sum of squares within clusters.
double FindBestSeed(const ServerAddress& server, const ClusterOptions& options) {
  constexpr std::int64_t kMostStarts = 10, kRowsForAll = 5'000'000;
  const std::int64_t rows = std::max<std::int64_t>(AskNumRows(server, options.Selected()), 1);
  const std::int64_t starts =
      options.radius > 0 ? 1 : std::clamp<std::int64_t>(kRowsForAll / rows, 1, kMostStarts);
  double best = options.seed, least = std::numeric_limits<double>::infinity();
  for (std::int64_t i = 0; i < starts && starts > 1; ++i) {
    ClusterRequest request = options.Request();
    request.parameters.seed = options.seed + static_cast<double>(i);
    request.parameters.clusterFlag = 0;
    request.scoreCode.reset();
    double sum = 0;
    for (const ReceivedCluster& cluster : AskClusters(server, options.Selected(), request).clusters) {
      sum += cluster.record.sumOfSquares;
    }
    if (sum < least * (1 - 1e-9)) least = sum, best = request.parameters.seed;
  }
  return best;
}

// The columns of --keep, or all.
std::vector<Text> CarriedColumns(const ServerAddress& server, const ClusterOptions& options) {
  std::vector<Text> columns = Decode(options.carried);
  if (options.members.empty() || !columns.empty()) return columns;
  for (const ColumnInfo& column : AskColumnInfo(server, options.table)) {
    columns.emplace_back(FieldText(column.record.name));
  }
  return columns;
}

// Mean and box plot of each column for all rows and for each cluster, on a common scale.
void PrintSpreads(const std::vector<Box>& all, const std::vector<Box>& clusters, const DateColumns& dates) {
  constexpr int kWidth = 40;
  TextTable table(
      {{"Column"}, {"Cluster"}, {"Rows", kNumbers}, {"Mean", kNumbers}, {.text = "", .drawnWidth = kWidth}});
  for (const Box& column : all) {
    const auto add = [&](const std::string& name, const std::string& cluster, const Box& box) {
      const QJPLIM_BOXPLOT& record = box.record;
      table.AddRow({name, cluster, NumberText(record.n), dates.Show(FieldText(record.name), record.mean), ""},
                   [box, low = column.record.min, high = column.record.max](int width) {
                     return DrawBox(box, low, high, width);
                   });
    };
    add(Encode(FieldText(column.record.name)), "all", column);
    for (const Box& box : clusters) {
      if (FieldText(box.record.name) != FieldText(column.record.name)) continue;
      if (box.record.n == 0) continue;  // noise is empty
      const std::string cluster = Trimmed(box.keys.at(0));
      add(TextTable::IsForPeople() ? "" : Encode(FieldText(column.record.name)),
          cluster == "-1" ? "none" : cluster, box);
    }
  }
  table.Print();
}

void AddCluster(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<ClusterOptions>();
  AddRows(command, *options);
  AddList(command, "columns", options->columns,
          "Numeric columns that define the distance between rows. They aren't scaled: if their units differ, "
          "first use 'zolt transform TABLE COLUMNS --function standardize --into NAME'")
      ->required();
  command.add_option("--clusters", options->clusters, "Maximum number of k-means clusters")
      ->check(Between(2, 10'000))
      ->capture_default_str();
  CLI::Option* const density = command.add_option(
      "--radius,--within", options->radius,
      "DBSCAN radius: rows with enough neighbours within this distance form clusters of any shape");
  density->check(Positive())->excludes("--clusters");
  command
      .add_option("--neighbours", options->neighbours,
                  "DBSCAN: minimum number of neighbours within the radius")
      ->check(Between(1, 1'000'000))
      ->capture_default_str()
      ->needs(density);
  CLI::Option* const members =
      AddInto(command, options->members, "Save a table with the cluster of each row");
  AddKeep(command, options->carried, "Columns to include in the table of --into; all by default")
      ->needs(members);
  command
      .add_flag("--code", options->wantsCode,
                "Print a program for 'zolt derive' that assigns rows to these clusters")
      ->excludes(density)
      ->excludes(members);
  command
      .add_option("--seed", options->seed,
                  "K-means: first of up to ten random seeds, of which the one with the best clusters is used")
      ->capture_default_str();
  command.callback([&server, options] {
    options->CheckHaveNumbers(server, options->columns, "cluster");
    ClusterRequest request = options->Request();
    request.parameters.seed = FindBestSeed(server, *options);
    request.carried = CarriedColumns(server, *options);
    const ClusterReply reply = AskClusters(server, options->Selected(), request);
    ScopedTable made(server, reply.members);
    if (options->wantsCode) {
      return PrintScoreCode(
          server, options->table,
          reply.tables.empty() ? "" : TableNamed(reply.tables, U"CodeGen").Columns()[0].Texts());
    }
    if (reply.clusters.empty()) {
      constexpr const char* kNothing = "No clusters were found.";
      if (!options->members.empty()) throw std::runtime_error(kNothing);
      return TextTable::IsForPeople() ? PrintMessage(kNothing) : PrintSpreads({}, {}, {});
    }
    const std::vector<Text> columns = Decode(options->columns);
    std::ranges::copy(columns, std::back_inserter(request.carried));
    const Text cluster = AddedColumns(server, made.Name(), request.carried).Find(U"_ClusterID_");
    const std::vector<Box> all = AskDrawnBoxes(server, {.table = made.Name()}, columns),
                           clusters = AskDrawnBoxes(
                               server, {.table = made.Name(), .by = {.columns = {cluster}}}, columns);
    const DateColumns dates(server, options->table);
    options->members.empty() ? made.Take({}) : SaveResult(server, made.Release(), options->members);
    PrintSpreads(all, clusters, dates);
  });
}
const Command kCluster("cluster", "Cluster rows: k-means, or DBSCAN with --radius", AddCluster, Topic::Models,
                       "cluster sales price units");

}  // namespace
}  // namespace zolt
