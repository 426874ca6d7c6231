#include <cstdio>

#include "client/trees.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct TreeOptions : TableRows {
  std::string target, scores;
  std::vector<std::string> inputs, nominal;
  int levels = 6, branches = 2, bins = 20, leaf = 1;
  bool isNumber = false, keeps = false;

  TreeWish Wish() const {
    TreeWish wish{
        .target = Decode(target), .inputs = Decode(inputs), .nominal = Decode(nominal), .model = scores};
    wish.parameters.maxLevel = levels;
    wish.parameters.maxBranches = branches;
    wish.parameters.bins = bins;
    wish.parameters.leafSize = leaf;
    wish.parameters.multiVar = 1;
    wish.parameters.confidence = 0.25;
    wish.parameters.pruneThreshold = kMissing;
    if (isNumber) wish.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kRegression;
    return wish;
  }
};

void AddTreeOptions(CLI::App& command, TreeOptions& options) {
  const auto number = [&](const char* name, int& value, int least, int most, const char* text) {
    command.add_option(name, value, text)
        ->check(CLI::Range(least, most).description(""))
        ->capture_default_str();
  };
  AddRows(command, options);
  command.add_option("target", options.target)->required();
  command.add_option("inputs", options.inputs, "Columns that tell about it; without, all others");
  command.add_option("--nominal", options.nominal, "Numbers whose values are levels")->delimiter(',');
  command.add_flag("--number", options.isNumber, "The target is a number and not a class");
  number("--levels", options.levels, 2, 100, "At most");
  number("--branches", options.branches, 2, 100, "Of a node, at most");
  number("--bins", options.bins, 2, 1000, "Of columns with numbers");
  number("--leaf", options.leaf, 1, 1'000'000'000, "Fewest rows of a branch");
  command.add_flag("--keep", options.keeps, "Keep it as a table of the server");
  command.add_option("--score", options.scores, "Table with a kept one, which tells the target of the rows");
}

std::string PercentOf(double share) {
  char text[16];
  std::snprintf(text, sizeof text, "%.1f%%", 100 * share);
  return text;
}

// What leads from the parent to a node.
std::string Condition(const ReceivedNode& node, const ReceivedNode& parent) {
  const std::string name = Encode(FieldText(parent.record.splitName));
  if (parent.record.splitKind == 1) {
    std::string values;
    for (const std::string& text : node.texts) values += (values.empty() ? "" : ", ") + Trimmed(text);
    return name + " in (" + values + ')';
  }
  std::string ranges;
  for (std::size_t i = 0; i < node.lower.size(); ++i) {
    const bool isNext = i > 0 && node.levels[i] == node.levels[i - 1] + 1;
    if (isNext)
      ranges.resize(ranges.rfind(" to "));
    else
      ranges += (i > 0 ? ", " : "") + NumberText(node.lower[i]);
    ranges += " to " + NumberText(node.upper[i]);
  }
  return name + ' ' + ranges;
}

void Print(const std::vector<ReceivedNode>& nodes, std::int32_t number) {
  const ReceivedNode& node = nodes[static_cast<std::size_t>(number)];
  const QJPLIM_DTREE_SUMMARY& record = node.record;
  std::string line(static_cast<std::size_t>(2 * record.level), ' ');
  line += record.parentID < 0 ? "all" : Condition(node, nodes[static_cast<std::size_t>(record.parentID)]);
  line += ": " + std::to_string(record.rows) + " rows";
  if (node.targets.empty()) {
    line += ", mean " + NumberText(record.predictedLow);
  } else {
    line += ", " + Trimmed(node.predicted) + ' ' + PercentOf(node.shares.front());
  }
  std::puts(WithoutControls(line).c_str());
  for (const std::int32_t child : node.children) Print(nodes, child);
}

void AddTree(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TreeOptions>();
  AddTreeOptions(command, *options);
  command.callback([&server, options] {
    TreeWish wish = options->Wish();
    if (!options->scores.empty()) {
      wish.parameters.treeFlag = QJPLIM_DTREE_PARMS::kScore | QJPLIM_DTREE_PARMS::kAsTable;
      const TreeReply reply = AskTree(server, options->Selected(), wish);
      std::printf("%lld rows scored, error %s, in %s\n", static_cast<long long>(reply.score->nRowsScored),
                  NumberText(reply.score->scoreError).c_str(), reply.scored.c_str());
      return;
    }
    wish.parameters.pruneTree = 1;
    wish.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kGrow;
    Print(AskTree(server, options->Selected(), wish).nodes, 0);
    if (!options->keeps) return;
    // The server tells of a tree or keeps it, one at a time.
    wish.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kAsTable | QJPLIM_DTREE_PARMS::kDontScore;
    std::printf("\nKept as %s\n", AskTree(server, options->Selected(), wish).model.c_str());
  });
}
const Command kTree("tree", "Grow a tree that tells a column from others", AddTree);

void AddForest(CLI::App& command, const ServerAddress& server) {
  struct Options : TreeOptions {
    int trees = 100;
    double seed = 1;
  };
  const auto options = std::make_shared<Options>();
  options->levels = 10;
  AddTreeOptions(command, *options);
  command.add_option("--trees", options->trees)
      ->check(CLI::Range(1, 10'000).description(""))
      ->capture_default_str();
  command.add_option("--seed", options->seed, "The same one gives the same forest")->capture_default_str();
  command.callback([&server, options] {
    TreeWish wish = options->Wish();
    wish.forest.nTree = options->trees;
    wish.forest.seed = options->seed;
    const bool isScoring = !options->scores.empty();
    if (isScoring) wish.forest.flags |= RandomForestOptions::kScore;
    const ForestReply reply = AskForest(server, options->Selected(), wish, options->keeps);
    for (const QJTable& table : reply.tables) {
      if (&table != reply.tables.data()) std::puts("");
      Print(table, 1);
    }
    if (!reply.made.empty()) std::printf("\nKept as %s\n", reply.made.c_str());
  });
}
const Command kForest("forest", "Grow many trees that vote on a column", AddForest);

}  // namespace
}  // namespace zolt
