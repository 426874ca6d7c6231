#include "client/trees.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <map>
#include <optional>
#include <set>
#include <thread>

#include "client/columns.h"
#include "client/statistics.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/messages.h"
#include "programs/commands/model_columns.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/predictions.h"
#include "programs/commands/progress.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr int kDeepest = 100;

struct TreeOptions : TableRows {
  std::vector<std::string> model, classes;
  int levels = 0, branches = 2, bins = 255, leaf = 0;
  bool isNumber = false;
  ModelOutput output;

  TreeRequest Request(const ServerAddress& server) const;

 private:
  bool IsNumber(const Text& target, const TargetValues& values) const;
};

// Numbers with few distinct values are classes, unless the options say otherwise.
bool TreeOptions::IsNumber(const Text& target, const TargetValues& values) const {
  const auto isTarget = [&](const Text& name) { return IsSameName(name, target); };
  if (isNumber || values.areTexts) return isNumber;
  if (std::ranges::any_of(Decode(classes), isTarget)) return false;
  if (!values.MayBeClasses()) return true;
  if (values.distinct == 0) return false;
  PrintInfo("The values of " + WithoutControls(Encode(target)) +
            " are treated as classes. Use --number to treat them as numbers.");
  return false;
}

// Default tree depth. Deeper trees of numbers have larger errors on new rows, because their splits aren't
// checked for chance. Those of two classes hardly have smaller ones, but hundreds of leaves in large tables.
std::int32_t UsualLevels(bool isRegression, std::int64_t classes) {
  return isRegression ? 6 : classes > 2 ? 15 : 8;
}

TreeRequest TreeOptions::Request(const ServerAddress& server) const {
  const ModelFormula formula = ParseModel(model);
  TreeRequest request{.target = formula.target, .inputs = formula.Inputs("tree"), .nominal = Decode(classes)};
  const TargetValues values = AskTargetValues(server, *this, request.target);
  const bool isRegression = IsNumber(request.target, values);
  NoteCategories(server, table, request.inputs);
  if (request.inputs.empty()) request.inputs = ChooseInputs(server, *this, request.target);
  request.parameters.maxLevel = levels > 0 ? levels : UsualLevels(isRegression, values.distinct);
  request.parameters.maxBranches = branches;
  request.parameters.bins = bins;
  request.parameters.leafSize = leaf;
  request.parameters.multiVar = 1;
  request.parameters.confidence = 0.25;
  request.parameters.pruneThreshold = kMissing;
  // Binary splits of ordered values, chosen by information gain: these trees have lower errors on new rows.
  using Tree = QJPLIM_DTREE_PARMS;
  request.parameters.treeFlag = Tree::kTryAll | Tree::kByGain | Tree::kSeparateMissing;
  if (isRegression) request.parameters.treeFlag |= Tree::kRegression;
  return request;
}

// Adds the common options. Options that are 0 have data-dependent defaults, which their help texts describe.
void AddTreeOptions(CLI::App& command, TreeOptions& options, const char* depth, const char* leaf) {
  const auto number = [&](const char* name, int& value, int least, int most, const char* text) {
    CLI::Option* const option = command.add_option(name, value, text)->check(Between(least, most));
    if (value > 0) option->capture_default_str();
  };
  AddRows(command, options);
  command
      .add_option("columns", options.model,
                  "Target and inputs, such as region = price units; without inputs, all other columns are "
                  "used. Missing numbers are treated as lower than all others")
      ->required();
  AddList(command, "--class", options.classes,
          "Numeric columns to treat as categorical; text columns always are");
  command.add_flag("--number", options.isNumber,
                   "Treat the target as a number even if it has few distinct values");
  number("--depth", options.levels, 2, kDeepest, depth);
  number("--branches", options.branches, 2, 100, "Maximum number of branches of a node");
  number("--bins", options.bins, 2, 1000,
         "Number of quantile intervals between which numeric columns can be split");
  number("--leaf", options.leaf, 1, 1'000'000'000, leaf);
  options.output.AddTo(command);
}

// Split levels with their abbreviations for narrow terminals.
using ShortTexts = std::map<std::string, std::string>;

ShortTexts ShortTextsOf(const std::vector<ReceivedNode>& nodes) {
  constexpr std::size_t kShort = 16;
  std::set<std::string> texts;
  for (const ReceivedNode& node : nodes) {
    for (const std::string& text : node.texts) texts.insert(Trimmed(text));
  }
  const std::vector<std::string> all(texts.begin(), texts.end()), shorter = ShortenApart(all, kShort);
  ShortTexts shown;
  for (std::size_t i = 0; i < all.size(); ++i) shown.emplace(all[i], shorter[i]);
  return shown;
}

// Formats the conditions of the nodes of a tree.
class Conditions {
 public:
  Conditions(const ServerAddress& itsServer, Selection itsRows, const std::vector<ReceivedNode>& itsNodes,
             const DateColumns& itsDates)
      : server(itsServer), rows(std::move(itsRows)), nodes(itsNodes), dates(itsDates) {}

  // The condition that leads from the parent to this node.
  std::string Of(const ReceivedNode& node, const ShortTexts& shown = {}) {
    const ReceivedNode& parent = ParentOf(node);
    return Encode(FieldText(parent.record.splitName)) +
           (parent.record.splitKind == kNominal ? LevelsOf(node, parent, shown) : RangeOf(node, parent));
  }

 private:
  static constexpr std::int32_t kNominal = 1;

  const ReceivedNode& ParentOf(const ReceivedNode& node) const {
    return nodes[static_cast<std::size_t>(node.record.parentID)];
  }

  static std::string LevelsOf(const ReceivedNode& node, const ReceivedNode& parent, const ShortTexts& shown) {
    const bool areNumbers = parent.record.splitColumnType == 1;
    std::string values;
    bool isMissingHere = false;
    for (const std::string& text : node.texts) {
      const std::string value = Trimmed(text);
      const bool isMissing =
          value.empty() || (areNumbers && zolt::IsMissing(TextToNumber(value).value_or(kMissing)));
      isMissingHere |= isMissing;
      const auto its = shown.find(value);
      if (!isMissing) values += (values.empty() ? "" : ", ") + (its == shown.end() ? value : its->second);
    }
    if (values.empty()) return " missing";
    return " in (" + values + ')' + (isMissingHere ? " or missing" : "");
  }

  // Intersects the range with those of all ancestors that split by the same column. Missing values are in the
  // lowest range, which may have no others.
  std::string RangeOf(const ReceivedNode& node, const ReceivedNode& parent) {
    const TextView column = FieldText(parent.record.splitName);
    const QJPLIM_VARINFO& known = SummaryOf(Text(column));
    double lower = std::max(node.lower.front(), known.min), upper = node.upper.back();
    if (upper < known.min) return " missing";
    bool mayMiss = true;
    for (const ReceivedNode* each = &node; each->record.parentID >= 0; each = &ParentOf(*each)) {
      const ReceivedNode& above = ParentOf(*each);
      if (FieldText(above.record.splitName) != column) continue;
      lower = std::max(lower, each->lower.front());
      upper = std::min(upper, each->upper.back());
      mayMiss &= std::ranges::all_of(above.children, [&](std::int32_t child) {
        return each->lower.front() <= nodes[static_cast<std::size_t>(child)].lower.front();
      });
    }
    // Split limits are between values; dates are rounded to days within the range.
    const bool areDates = dates.Has(column);
    if (areDates) lower = std::ceil(lower), upper = std::floor(upper);
    const auto text = [&](double value) {
      const int digits = DigitsOfLimit(value, upper - lower);
      return areDates || TextTable::IsForPeople() ? std::string(dates.Show(column, value, digits))
                                                  : ReadableNumber(value, digits);
    };
    const std::string first = text(lower), last = text(upper);
    return ' ' + first + (last == first ? "" : " to " + last) +
           (mayMiss && known.nMiss > 0 ? " or missing" : "");
  }

  const QJPLIM_VARINFO& SummaryOf(const Text& column) {
    const auto [known, isNew] = summaries.try_emplace(column);
    if (isNew) known->second = AskSummary(server, rows, std::span(&column, 1)).at(0);
    return known->second;
  }

  const ServerAddress& server;
  const Selection rows;
  const std::vector<ReceivedNode>& nodes;
  const DateColumns& dates;
  std::map<Text, QJPLIM_VARINFO> summaries;  // by column
};

// Prints a tree with indentation, or as a table for programs.
class TreePicture {
 public:
  TreePicture(const ServerAddress& server, const Selection& rows, const std::vector<ReceivedNode>& itsNodes,
              const DateColumns& itsDates)
      : nodes(itsNodes), dates(itsDates), conditions(server, rows, nodes, dates) {
    const bool hasRows = !nodes.empty() && nodes[0].record.rows > 0;
    hasRows ? AddNode(0) : void(lines = "No rows\n");
  }

  void Print() { TextTable::IsForPeople() ? void(std::fputs(lines.c_str(), stdout)) : table.Print(); }

 private:
  // In leaves, `splitName` is the name of the target; the last node is a leaf.
  TextView Target() const { return FieldText(nodes.back().record.splitName); }

  // Uses the shorter condition, and truncates it, if there is no room. In narrow terminals, the prediction is
  // on a separate line.
  template <typename Shorter>
  void AddLine(std::size_t level, const std::string& condition, Shorter shorter, const std::string& rows,
               const std::string& prediction, const std::string& share) {
    constexpr std::size_t kLeast = 20;
    const std::size_t room = OutputWidth(), indentation = std::min(2 * level, room / 4);
    const std::string indent(indentation, ' ');
    const std::size_t others = indentation + WidthOf(": " + rows + share);
    const std::string answer =
        rows + Shorten(prediction, std::max(room - std::min(others, room), kLeast / 2)) + share;
    const std::size_t taken = indentation + WidthOf(": " + answer);
    const bool isBelow = taken + std::min(WidthOf(condition), kLeast) > room;
    const std::size_t rest = room - (isBelow ? indentation + 1 : taken);
    const std::string shown = Shorten(WidthOf(condition) > rest ? shorter() : condition, rest);
    lines += indent + shown + (isBelow ? ":\n  " + indent : ": ") + answer + '\n';
  }

  void AddNode(std::int32_t number) {
    const ReceivedNode& node = nodes[static_cast<std::size_t>(number)];
    const QJPLIM_DTREE_SUMMARY& record = node.record;
    const bool isRoot = record.parentID < 0, isMean = node.targets.empty();
    const std::string condition = isRoot ? "all" : conditions.Of(node);
    const std::string prediction =
        isMean ? dates.Show(Target(), record.predictedLow, kFewDigits) : Trimmed(node.predicted);
    if (TextTable::IsForPeople()) {
      const auto shorter = [&] {
        if (!shortTexts) shortTexts = ShortTextsOf(nodes);
        return WithoutControls(isRoot ? condition : conditions.Of(node, *shortTexts));
      };
      AddLine(static_cast<std::size_t>(record.level), WithoutControls(condition), shorter,
              CountText(record.rows, "row") + (isMean ? ", mean " : ", "), WithoutControls(prediction),
              isMean ? "" : ' ' + PercentText(node.shares.front()) + '%');
    } else {
      table.AddRow({std::to_string(number), isRoot ? "" : std::to_string(record.parentID), condition,
                    std::to_string(record.rows), prediction, isMean ? "" : NumberText(node.shares.front())});
    }
    for (const std::int32_t child : node.children) AddNode(child);
  }

  const std::vector<ReceivedNode>& nodes;
  const DateColumns& dates;
  std::optional<ShortTexts> shortTexts;  // known if a condition was too long
  Conditions conditions;
  std::string lines;  // for people
  TextTable table{{{"Node", kNumbers},
                   {"Parent", kNumbers},
                   {"Condition"},
                   {"Rows", kNumbers},
                   {"Predicted"},
                   {"Share", kNumbers}}};
};

void AddTree(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TreeOptions>();
  options->leaf = 1;
  AddTreeOptions(
      command, *options,
      "Maximum tree depth, including the root; by default 6 for numbers, 8 for two classes and 15 for more. "
      "Splits below the root that may be due to chance are removed, except with --number",
      "Minimum number of rows in a leaf");
  command.callback([&server, options] {
    using Tree = QJPLIM_DTREE_PARMS;
    TreeRequest request = options->Request(server);
    request.parameters.pruneTree = 3;
    request.parameters.treeFlag |= Tree::kGrow | Tree::kPackTexts;
    const Selection known = options->With({request.target});
    const std::vector<ReceivedNode> nodes = AskTree(server, known, request).nodes;
    if (options->output.IsWanted()) options->CheckAnyHas(server, {request.target});
    const DateColumns dates(server, options->table);
    TreePicture picture(server, known, nodes, dates);
    if (options->output.IsWanted()) {
      // The server either returns a tree or saves it, so it is requested twice.
      request.parameters.treeFlag |= Tree::kAsTable | Tree::kDontScore;
      options->output.Finish(server, options->Selected(), AskTree(server, known, request).model);
    }
    picture.Print();
  });
}
const Command kTree("tree", "Train a decision tree", AddTree, Topic::Models,
                    "tree sales region = price units --depth 3");

// Shows the elapsed fraction of the expected time on terminals.
class Waiting {
 public:
  explicit Waiting(std::chrono::duration<double> itsExpected) : expected(itsExpected) {}

 private:
  void Tick(const std::stop_token& stop) {
    constexpr std::chrono::milliseconds kStep{200};
    constexpr double kNearlyAll = 0.99;
    const auto start = std::chrono::steady_clock::now();
    std::mutex lock;
    std::unique_lock guard(lock);
    std::condition_variable_any never;
    while (!never.wait_for(guard, stop, kStep, [&] { return stop.stop_requested(); })) {
      const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
      progress.Show(std::min(passed / expected, kNearlyAll));
    }
  }

  const std::chrono::duration<double> expected;
  Progress progress;
  std::jthread clock{[this](const std::stop_token& stop) { Tick(stop); }};
};

// Trains a forest. Estimates the time for the progress display from a few trees, as the server reports no
// progress.
ForestReply GrowForest(const ServerAddress& server, const Selection& rows, const TreeRequest& request,
                       bool keeps) {
  constexpr std::int32_t kPart = 20;
  constexpr std::chrono::duration<double> kShort{2};
  const auto measure = [&](std::int32_t trees) {
    const auto start = std::chrono::steady_clock::now();
    TreeRequest few = request;
    few.forest.nTree = trees;
    (void)AskForest(server, rows, few);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start);
  };
  const std::int32_t all = request.forest.nTree, some = 1 + all / kPart;
  if (!isatty(fileno(stderr)) || all < kPart) return AskForest(server, rows, request, keeps);
  const auto first = measure(1);
  if (first * all < kShort) return AskForest(server, rows, request, keeps);
  // The rows are prepared once, independent of the number of trees.
  const auto each = std::max(measure(some) - first, first / kPart) / (some - 1);
  const Waiting waiting(first + each * (all - 1));
  return AskForest(server, rows, request, keeps);
}

void AddForest(CLI::App& command, const ServerAddress& server) {
  // Size of the bootstrap sample, drawn with replacement. With exactly 1, the server would use all rows
  // without sampling.
  constexpr double kShareOfRows = 0.999;
  // Rows for each additional row in a leaf; limits the size of the model.
  constexpr std::int64_t kRowsOfALeaf = 20'000;
  // In large tables, leaves of three numbers are as accurate as smaller ones, with half the nodes.
  constexpr std::int64_t kManyRows = 10'000;
  struct Options : TreeOptions {
    int trees = 100;
    double seed = 1;
  };
  const auto options = std::make_shared<Options>();
  command.footer(
      "If many numbers are missing at random, a forest is more accurate after 'zolt transform --impute "
      "median'.");
  AddTreeOptions(
      command, *options, "Maximum tree depth, including the root; 100 by default",
      "Minimum number of rows in a leaf; by default 1 for classes and 2 for numbers, and more for large "
      "tables");
  command.add_option("--trees", options->trees, "Number of trees")
      ->check(Between(1, 10'000))
      ->capture_default_str();
  command.add_option("--seed", options->seed, "Random seed")->capture_default_str();
  command.callback([&server, options] {
    TreeRequest request = options->Request(server);
    const std::size_t others = AskColumnInfo(server, options->table).size() - 1;  // than the target
    if (others == 0) throw std::runtime_error("There are no usable inputs in " + options->table + ".");
    request.forest.nTree = options->trees;
    request.forest.seed = options->seed;
    request.forest.bootstrap = kShareOfRows;
    const bool isRegression = request.parameters.treeFlag & QJPLIM_DTREE_PARMS::kRegression;
    const std::size_t inputs = request.inputs.empty() ? others : request.inputs.size();
    // For classes, trying more columns at each node makes the trees more similar, and their votes less
    // accurate. Means need the best splits.
    request.forest.m = static_cast<std::int32_t>(isRegression ? inputs : std::sqrt(inputs));
    const std::int64_t rows = AskNumRows(server, options->With({request.target}));
    if (options->levels == 0) request.parameters.maxLevel = kDeepest;
    if (options->leaf == 0) {
      const std::int32_t least = !isRegression ? 1 : rows < kManyRows ? 2 : 3;
      request.parameters.leafSize = std::max(least, 1 + static_cast<std::int32_t>(rows / kRowsOfALeaf));
    }
    options->CheckAnyHas(server, {request.target});
    const ForestReply reply =
        GrowForest(server, options->With({request.target}), request, options->output.IsWanted());
    if (!reply.made.empty()) options->output.Finish(server, options->Selected(), reply.made);
    // Prints the variable importance before the description.
    for (std::size_t i = reply.tables.size(); i-- > 0;) {
      if (NamedTables::Begin(i > 0 ? "importance" : "description")) Print(reply.tables[i], 1);
    }
  });
}
const Command kForest("forest", "Train a random forest", AddForest, Topic::Models,
                      "forest sales region = price units");

}  // namespace
}  // namespace zolt
