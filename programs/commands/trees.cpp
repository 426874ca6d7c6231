#include "client/trees.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <map>
#include <set>
#include <thread>

#include "client/columns.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/model_columns.h"
#include "programs/commands/model_words.h"
#include "programs/commands/predictions.h"
#include "programs/commands/progress.h"
#include "programs/commands/text_table.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr int kDeepest = 100;

struct TreeOptions : TableRows {
  std::vector<std::string> model, classes;
  int levels = 0, branches = 2, bins = 255, leaf = 0;
  bool isNumber = false;
  KeptModel kept;

  TreeWish Wish(const ServerAddress& server) const;

 private:
  bool IsNumber(const Text& target, const TargetValues& values) const;
};

// Numbers with few values are classes, unless people say something else.
bool TreeOptions::IsNumber(const Text& target, const TargetValues& values) const {
  const auto isTarget = [&](const Text& name) { return IsSameName(name, target); };
  if (isNumber || values.areTexts) return isNumber;
  if (std::ranges::any_of(Decode(classes), isTarget)) return false;
  if (!values.MayBeClasses()) return true;
  if (values.distinct == 0) return false;
  PrintNote("The values of " + WithoutControls(Encode(target)) +
            " are treated as classes. With --number they are numbers.");
  return false;
}

// So many classes need some levels to be told apart at all.
std::int32_t UsualLevels(std::int64_t classes) {
  const auto needed = static_cast<std::int32_t>(
      std::bit_width(static_cast<std::uint64_t>(std::max<std::int64_t>(classes, 2) - 1)));
  return 4 + 2 * needed;
}

TreeWish TreeOptions::Wish(const ServerAddress& server) const {
  const ModelWords words = ReadModel(model);
  TreeWish wish{.target = words.target, .inputs = words.Inputs("tree"), .nominal = Decode(classes)};
  const TargetValues values = AskTargetValues(server, *this, wish.target);
  const bool isRegression = IsNumber(wish.target, values);
  if (wish.inputs.empty()) wish.inputs = ChooseInputs(server, *this, wish.target);
  wish.parameters.maxLevel = levels > 0 ? levels : UsualLevels(isRegression ? 0 : values.distinct);
  wish.parameters.maxBranches = branches;
  wish.parameters.bins = bins;
  wish.parameters.leafSize = leaf;
  wish.parameters.multiVar = 1;
  wish.parameters.confidence = 0.25;
  wish.parameters.pruneThreshold = kMissing;
  // Branches of neighbouring numbers, chosen by what they tell alone: such trees are wrong about fewer new
  // rows.
  wish.parameters.treeFlag = QJPLIM_DTREE_PARMS::kTryAll | QJPLIM_DTREE_PARMS::kByGain;
  if (isRegression) wish.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kRegression;
  return wish;
}

// Values that are 0 follow from the data, as the help tells.
void AddTreeOptions(CLI::App& command, TreeOptions& options, const char* depth, const char* leaf) {
  const auto number = [&](const char* name, int& value, int least, int most, const char* text) {
    CLI::Option* const option =
        command.add_option(name, value, text)->check(CLI::Range(least, most).description(""));
    if (value > 0) option->capture_default_str();
  };
  AddRows(command, options);
  command
      .add_option(
          "columns", options.model,
          "region = price units; without inputs all other columns. Missing numbers go with the lowest")
      ->required();
  AddList(command, "--class", options.classes, "Columns of numbers that stand for classes, as texts do");
  command.add_flag("--number", options.isNumber, "The target is a number, though it has few values");
  number("--depth", options.levels, 2, kDeepest, depth);
  number("--branches", options.branches, 2, 100, "Maximum number of branches of a node");
  number("--bins", options.bins, 2, 1000,
         "Number of intervals with about as many rows each between which columns of numbers can be split");
  number("--leaf", options.leaf, 1, 1'000'000'000, leaf);
  options.kept.AddTo(command);
}

std::string PercentOf(double share) {
  char text[16];
  std::snprintf(text, sizeof text, "%.1f%%", 100 * share);
  return text;
}

// Texts by which nodes branch, and how they are written in narrow terminals.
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

// What leads to the nodes of a tree.
class Conditions {
 public:
  Conditions(const ServerAddress& itsServer, Selection itsRows, const std::vector<ReceivedNode>& itsNodes,
             const DateColumns& itsDates)
      : server(itsServer), rows(std::move(itsRows)), nodes(itsNodes), dates(itsDates) {}

  // From its parent.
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

  // Nodes above may have narrowed the range, and taken missing values away, which go with the lowest.
  std::string RangeOf(const ReceivedNode& node, const ReceivedNode& parent) {
    const TextView column = FieldText(parent.record.splitName);
    double lower = node.lower.front(), upper = node.upper.back();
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
    // Limits lie between values, and half a day has no date.
    const bool areDates = dates.Has(column);
    if (areDates) lower = std::ceil(lower), upper = std::floor(upper);
    const auto text = [&](double value) {
      return areDates ? dates.Show(column, value)
                      : ReadableNumber(value, DigitsOfLimit(value, upper - lower));
    };
    mayMiss = mayMiss && HasMissing(Text(column));
    return ' ' + text(lower) + " to " + text(upper) + (mayMiss ? " or missing" : "");
  }

  bool HasMissing(const Text& column) {
    const auto [known, isNew] = hasMissing.try_emplace(column);
    if (isNew) {
      Selection missing = rows;
      if (!missing.where.empty()) missing.where = U"(" + missing.where + U") and ";
      missing.where += U"missing(" + GenerateNLiteral(column) + U")";
      known->second = AskNumRows(server, missing) > 0;
    }
    return known->second;
  }

  const ServerAddress& server;
  const Selection rows;
  const std::vector<ReceivedNode>& nodes;
  const DateColumns& dates;
  std::map<Text, bool> hasMissing;  // by column
};

// Nodes below each other, each with those under it. Programs get them as a table.
class TreePicture {
 public:
  TreePicture(const ServerAddress& server, const Selection& rows, const std::vector<ReceivedNode>& itsNodes,
              const DateColumns& itsDates)
      : nodes(itsNodes), dates(itsDates), conditions(server, rows, nodes, dates) {}

  void Print() {
    const bool hasRows = !nodes.empty() && nodes[0].record.rows > 0;
    if (!hasRows && TextTable::IsForPeople()) return PrintRemark("No rows");
    if (hasRows) PrintNode(0);
    if (!TextTable::IsForPeople()) table.Print();
  }

 private:
  // Leaves name it in place of what splits others, and the last node is one.
  TextView Target() const { return FieldText(nodes.back().record.splitName); }

  // What is too long for the terminal is shortened. Where little room is left the prediction stands below.
  static void PrintLine(std::size_t level, const std::string& condition, const std::string& rows,
                        const std::string& prediction, const std::string& share) {
    constexpr std::size_t kLeast = 20;
    const std::size_t room = OutputWidth(), indentation = std::min(2 * level, room / 4);
    const std::string indent(indentation, ' ');
    const std::size_t others = indentation + WidthOf(": " + rows + share);
    const std::string answer =
        rows + Shorten(prediction, std::max(room - std::min(others, room), kLeast / 2)) + share;
    const std::size_t taken = indentation + WidthOf(": " + answer);
    const bool isBelow = taken + std::min(WidthOf(condition), kLeast) > room;
    const std::string shown = Shorten(condition, room - (isBelow ? indentation + 1 : taken));
    std::puts((indent + shown + (isBelow ? ":\n  " + indent : ": ") + answer).c_str());
  }

  void PrintNode(std::int32_t number) {
    const ReceivedNode& node = nodes[static_cast<std::size_t>(number)];
    const QJPLIM_DTREE_SUMMARY& record = node.record;
    const bool isRoot = record.parentID < 0, isMean = node.targets.empty();
    std::string condition = isRoot ? "all" : conditions.Of(node);
    const bool isLong = !isRoot && TextTable::IsForPeople() && WidthOf(condition) > OutputWidth() / 2;
    if (isLong) condition = conditions.Of(node, shortTexts);
    const std::string prediction =
        isMean ? dates.Show(Target(), record.predictedLow) : Trimmed(node.predicted);
    if (TextTable::IsForPeople()) {
      PrintLine(static_cast<std::size_t>(record.level), WithoutControls(condition),
                CountText(record.rows, "row") + (isMean ? ", mean " : ", "), WithoutControls(prediction),
                isMean ? "" : ' ' + PercentOf(node.shares.front()));
    } else {
      table.AddRow({std::to_string(number), isRoot ? "" : std::to_string(record.parentID), condition,
                    std::to_string(record.rows), prediction, isMean ? "" : NumberText(node.shares.front())});
    }
    for (const std::int32_t child : node.children) PrintNode(child);
  }

  const std::vector<ReceivedNode>& nodes;
  const DateColumns& dates;
  const ShortTexts shortTexts = ShortTextsOf(nodes);
  Conditions conditions;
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
  AddTreeOptions(command, *options, "Maximum tree depth; by default 6, and more for more than two classes",
                 "Minimum number of rows of a branch");
  command.callback([&server, options] {
    using Tree = QJPLIM_DTREE_PARMS;
    TreeWish wish = options->Wish(server);
    wish.parameters.pruneTree = 1;
    wish.parameters.treeFlag |= Tree::kGrow;
    const Selection known = options->With({wish.target});
    const std::vector<ReceivedNode> nodes = AskTree(server, known, wish).nodes;
    if (options->kept.IsWanted()) options->CheckAnyHas(server, {wish.target});
    TreePicture(server, known, nodes, DateColumns(server, options->table)).Print();
    if (!options->kept.IsWanted()) return;
    // The server tells of a tree or keeps it, one at a time.
    wish.parameters.treeFlag |= Tree::kAsTable | Tree::kDontScore;
    options->kept.Finish(server, options->Selected(), AskTree(server, known, wish).model);
  });
}
const Command kTree("tree", "Grow a tree that tells a column from others", AddTree, Topic::Patterns,
                    "tree sales region = price units --model guess");

// Shows on terminals how much of the expected time is over.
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

// The server says nothing before all trees have grown: a few of them tell how long that takes.
ForestReply GrowForest(const ServerAddress& server, const Selection& rows, const TreeWish& wish, bool keeps) {
  constexpr std::int32_t kPart = 20;
  constexpr std::chrono::duration<double> kShort{2};
  const auto measure = [&](std::int32_t trees) {
    const auto start = std::chrono::steady_clock::now();
    TreeWish few = wish;
    few.forest.nTree = trees;
    (void)AskForest(server, rows, few);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start);
  };
  const std::int32_t all = wish.forest.nTree, some = 1 + all / kPart;
  if (!isatty(fileno(stderr)) || all < kPart) return AskForest(server, rows, wish, keeps);
  const auto first = measure(1);
  if (first * all < kShort) return AskForest(server, rows, wish, keeps);
  // Rows are prepared once, however many trees there are.
  const auto each = std::max(measure(some) - first, first / kPart) / (some - 1);
  const Waiting waiting(first + each * (all - 1));
  return AskForest(server, rows, wish, keeps);
}

void AddForest(CLI::App& command, const ServerAddress& server) {
  // Drawn with replacement for each tree. With 1 each tree would have all rows once.
  constexpr double kShareOfRows = 0.999;
  constexpr std::int64_t kRowsOfALeaf = 20'000;  // for one more: trees that know each row take much memory
  struct Options : TreeOptions {
    int trees = 100;
    double seed = 1;
  };
  const auto options = std::make_shared<Options>();
  AddTreeOptions(command, *options, "Maximum tree depth; by default trees grow as long as rows differ",
                 "Minimum number of rows of a branch; by default 1, and more for tables with many rows");
  command.add_option("--trees", options->trees)
      ->check(CLI::Range(1, 10'000).description(""))
      ->capture_default_str();
  command.add_option("--seed", options->seed, "The same one gives the same forest")->capture_default_str();
  command.callback([&server, options] {
    TreeWish wish = options->Wish(server);
    wish.forest.nTree = options->trees;
    wish.forest.seed = options->seed;
    wish.forest.bootstrap = kShareOfRows;
    const std::int64_t rows = AskNumRows(server, options->With({wish.target}));
    if (options->levels == 0) wish.parameters.maxLevel = kDeepest;
    if (options->leaf == 0) wish.parameters.leafSize = 1 + static_cast<std::int32_t>(rows / kRowsOfALeaf);
    options->CheckAnyHas(server, {wish.target});
    const ForestReply reply =
        GrowForest(server, options->With({wish.target}), wish, options->kept.IsWanted());
    // What the inputs tell comes before the description.
    for (std::size_t i = reply.tables.size(); i-- > 0;) {
      if (NamedTables::Begin(i > 0 ? "importance" : "description")) Print(reply.tables[i], 1);
    }
    if (!reply.made.empty()) options->kept.Finish(server, options->Selected(), reply.made);
  });
}
const Command kForest("forest", "Grow many trees that vote on a column", AddForest, Topic::Patterns,
                      "forest sales region = price units");

}  // namespace
}  // namespace zolt
