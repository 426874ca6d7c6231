// Rows that belong together, and what they have in common.
#include "client/clusters.h"

#include <algorithm>
#include <cstdio>
#include <limits>

#include "client/columns.h"
#include "client/distributions.h"
#include "client/results.h"
#include "client/tables.h"
#include "programs/commands/box.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct ClusterOptions : TableRows {
  std::vector<std::string> columns, carried;
  std::string members;
  int clusters = 3, neighbours = 4;
  double radius = 0, seed = 1;
  bool wantsCode = false;

  ClusterWish Wish() const {
    ClusterWish wish{.columns = Decode(columns)};
    wish.parameters.seed = seed;
    wish.parameters.numClusters = clusters;
    wish.parameters.maxIterations = 100;
    wish.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
    if (radius > 0) {
      wish.parameters.method = ClusterParms::kDensity;
      wish.parameters.clusterEps = radius;
      wish.parameters.clusterMinPoints = neighbours;
    }
    if (wantsCode) {
      wish.parameters.clusterFlag = 0;
      wish.scoreCode.emplace().flags = QJPLIM_CODEGEN_PARMS::kComments | QJPLIM_CODEGEN_PARMS::kKeepBlanks;
    }
    return wish;
  }
};

// K-means ends at an optimum near its start. Tries further seeds on tables that aren't large, and returns the
// one with the smallest sum of squares within clusters.
double FindBestSeed(const ServerAddress& server, const ClusterOptions& options) {
  constexpr std::int64_t kMostStarts = 10, kRowsForAll = 1'000'000;
  const std::int64_t rows = std::max<std::int64_t>(AskNumRows(server, options.Selected()), 1);
  const std::int64_t starts =
      options.radius > 0 ? 1 : std::clamp<std::int64_t>(kRowsForAll / rows, 1, kMostStarts);
  double best = options.seed, least = std::numeric_limits<double>::infinity();
  for (std::int64_t i = 0; i < starts && starts > 1; ++i) {
    ClusterWish wish = options.Wish();
    wish.parameters.seed = options.seed + static_cast<double>(i);
    wish.parameters.clusterFlag = 0;
    wish.scoreCode.reset();
    double sum = 0;
    for (const ReceivedCluster& cluster : AskClusters(server, options.Selected(), wish).clusters) {
      sum += cluster.record.sumOfSquares;
    }
    if (sum < least * (1 - 1e-9)) least = sum, best = wish.parameters.seed;
  }
  return best;
}

// Those that the user names, or all.
std::vector<Text> CarriedColumns(const ServerAddress& server, const ClusterOptions& options) {
  std::vector<Text> columns = Decode(options.carried);
  if (options.members.empty() || !columns.empty()) return columns;
  for (const ColumnInfo& column : AskColumnInfo(server, options.table)) {
    columns.emplace_back(FieldText(column.record.name));
  }
  return columns;
}

// Each column with its mean and spread in all rows, then in those of each cluster, on the same scale.
void PrintSpreads(const std::vector<Box>& all, const std::vector<Box>& clusters, const DateColumns& dates) {
  constexpr int kWidth = 40;
  TextTable table(
      {{"Column"}, {"Cluster"}, {"Rows", kNumbers}, {"Mean", kNumbers}, {.text = "", .drawnWidth = kWidth}});
  for (const Box& column : all) {
    const auto add = [&](const std::string& name, const std::string& cluster, const QJPLIM_BOXPLOT& box) {
      table.AddRow({name, cluster, NumberText(box.n), dates.Show(FieldText(box.name), box.mean), ""},
                   [box, low = column.record.min, high = column.record.max](int width) {
                     return DrawBox(box, low, high, width);
                   });
    };
    add(Encode(FieldText(column.record.name)), "all", column.record);
    for (const Box& box : clusters) {
      if (FieldText(box.record.name) != FieldText(column.record.name)) continue;
      if (box.record.n == 0) continue;  // of rows that belong to none
      const std::string cluster = Trimmed(box.keys.at(0));
      add(TextTable::IsForPeople() ? "" : Encode(FieldText(column.record.name)),
          cluster == "-1" ? "none" : cluster, box.record);
    }
  }
  table.Print();
}

void AddCluster(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<ClusterOptions>();
  AddRows(command, *options);
  AddList(command, "columns", options->columns,
          "Numbers by which rows are near to each other. They aren't scaled: where units differ, do that "
          "before with "
          "'zolt transform TABLE COLUMNS --function standardize --into NAME'")
      ->required();
  command.add_option("--clusters", options->clusters, "How many, at most")
      ->check(CLI::Range(2, 10'000).description(""))
      ->capture_default_str();
  CLI::Option* const density = command.add_option(
      "--within", options->radius, "Clusters of any form: rows with enough others within this distance");
  density->check(Positive())->excludes("--clusters");
  command.add_option("--neighbours", options->neighbours, "How many others are enough")
      ->check(CLI::Range(1, 1'000'000).description(""))
      ->capture_default_str()
      ->needs(density);
  CLI::Option* const members =
      AddInto(command, options->members, "Make a table of this name with the cluster of each row");
  AddKeep(command, options->carried, "Other columns that come along there; all of them by default")
      ->needs(members);
  command
      .add_flag("--code", options->wantsCode,
                "Write a program for 'zolt derive' that finds the cluster of a row")
      ->excludes(density)
      ->excludes(members);
  command
      .add_option("--seed", options->seed,
                  "The same one gives the same clusters: the best ones from up to ten starts")
      ->capture_default_str();
  command.callback([&server, options] {
    options->CheckHaveNumbers(server, options->columns, "cluster");
    ClusterWish wish = options->Wish();
    wish.parameters.seed = FindBestSeed(server, *options);
    wish.carried = CarriedColumns(server, *options);
    const ClusterReply reply = AskClusters(server, options->Selected(), wish);
    if (options->wantsCode) {
      const std::string_view program =
          reply.tables.empty() ? "" : TableNamed(reply.tables, U"CodeGen").Columns()[0].Texts();
      std::fwrite(program.data(), 1, program.size(), stdout);
      return;
    }
    if (reply.clusters.empty()) {
      constexpr const char* kNothing = "There are no clusters.";
      if (!options->members.empty()) throw std::runtime_error(kNothing);
      return TextTable::IsForPeople() ? PrintRemark(kNothing) : PrintSpreads({}, {}, {});
    }
    const std::vector<Text> columns = Decode(options->columns);
    std::ranges::copy(columns, std::back_inserter(wish.carried));
    const Text cluster = AddedColumns(server, reply.members, wish.carried).Find(U"_ClusterID_");
    PrintSpreads(AskBoxPlot(server, {.table = reply.members}, columns),
                 AskBoxPlot(server, {.table = reply.members, .by = {.columns = {cluster}}}, columns),
                 DateColumns(server, options->table));
    options->members.empty() ? AskDrop(server, reply.members)
                             : KeepMade(server, reply.members, options->members);
  });
}
const Command kCluster("cluster", "Find rows that belong together", AddCluster, Topic::Patterns,
                       "cluster sales price units");

}  // namespace
}  // namespace zolt
