#include "client/trees.h"

#include <condition_variable>
#include <cstdio>
#include <map>
#include <set>
#include <thread>

#include "client/columns.h"
#include "client/groups.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/model_words.h"
#include "programs/commands/predictions.h"
#include "programs/commands/progress.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct TreeOptions : TableRows {
  std::vector<std::string> model, classes;
  std::string target;  // of the model
  int levels = 6, branches = 2, bins = 20, leaf = 1;
  bool isNumber = false;
  KeptModel kept;

  TreeWish Wish(const ServerAddress& server) const;
};

// Numbers with few values are classes, such as 0 and 1, unless people say something else.
bool HasManyNumbers(const ServerAddress& server, const TreeOptions& options) {
  constexpr int kFew = 10;
  const Text target = Decode(options.target);
  const auto isTarget = [&](const Text& name) { return IsSameName(name, target); };
  if (std::ranges::any_of(Decode(options.classes), isTarget)) return false;
  for (const ColumnInfo& column : AskColumnInfo(server, options.table)) {
    const bool isNumber = column.record.type == QJPLIM_COLINFO::kNumeric;
    if (!isNumber && isTarget(Text(FieldText(column.record.name)))) return false;
  }
  const std::vector<Text> columns{target};  // says so, too, when the table has no such column
  const auto groups = AskDistinct(server, options.Selected(), columns, {}, kFew + 1);
  return !groups.empty() && groups[0].columns.at(0).distinct > kFew;
}

TreeWish TreeOptions::Wish(const ServerAddress& server) const {
  TreeWish wish{
      .target = Decode(target), .inputs = ReadModel(model).Inputs("tree"), .nominal = Decode(classes)};
  wish.parameters.maxLevel = levels;
  wish.parameters.maxBranches = branches;
  wish.parameters.bins = bins;
  wish.parameters.leafSize = leaf;
  wish.parameters.multiVar = 1;
  wish.parameters.confidence = 0.25;
  wish.parameters.pruneThreshold = kMissing;
  // Branches of neighbouring numbers, chosen by what they tell alone: such trees are wrong about fewer new
  // rows.
  wish.parameters.treeFlag = QJPLIM_DTREE_PARMS::kTryAll | QJPLIM_DTREE_PARMS::kByGain;
  if (HasManyNumbers(server, *this) || isNumber) wish.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kRegression;
  return wish;
}

void AddTreeOptions(CLI::App& command, TreeOptions& options) {
  const auto number = [&](const char* name, int& value, int least, int most, const char* text) {
    command.add_option(name, value, text)
        ->check(CLI::Range(least, most).description(""))
        ->capture_default_str();
  };
  AddRows(command, options);
  command
      .add_option(
          "columns", options.model,
          "region = price units; without inputs all other columns. Missing numbers go with the lowest")
      ->required();
  AddList(command, "--class", options.classes, "Columns of numbers that stand for classes, as texts do");
  command.add_flag("--number", options.isNumber, "The target is a number, though it has few values");
  number("--depth", options.levels, 2, 100, "At most");
  number("--branches", options.branches, 2, 100, "Of a node, at most");
  number("--bins", options.bins, 2, 1000, "Of columns with numbers");
  number("--leaf", options.leaf, 1, 1'000'000'000, "Fewest rows of a branch");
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

// What leads from the parent to a node.
std::string Condition(const ReceivedNode& node, const ReceivedNode& parent, const DateColumns& dates,
                      const ShortTexts& shown = {}) {
  const TextView column = FieldText(parent.record.splitName);
  const std::string name = Encode(column);
  if (parent.record.splitKind == 1) {
    std::string values;
    for (const std::string& text : node.texts) {
      const auto its = shown.find(Trimmed(text));
      values += (values.empty() ? "" : ", ") + (its == shown.end() ? Trimmed(text) : its->second);
    }
    return name + " in (" + values + ')';
  }
  std::string ranges;
  for (std::size_t i = 0; i < node.lower.size(); ++i) {
    const auto text = [&](double value) {
      const int digits = DigitsOfLimit(value, node.upper[i] - node.lower[i]);
      return dates.Has(column) ? dates.Show(column, value) : ReadableNumber(value, digits);
    };
    const bool isNext = i > 0 && node.levels[i] == node.levels[i - 1] + 1;
    if (isNext)
      ranges.resize(ranges.rfind(" to "));
    else
      ranges += (i > 0 ? ", " : "") + text(node.lower[i]);
    ranges += " to " + text(node.upper[i]);
  }
  return name + ' ' + ranges;
}

// Nodes below each other, each with those under it. Programs get them as a table.
class TreePicture {
 public:
  TreePicture(const std::vector<ReceivedNode>& itsNodes, const DateColumns& itsDates)
      : nodes(itsNodes), dates(itsDates) {}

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
    std::string condition = "all";
    if (!isRoot) {
      const ReceivedNode& parent = nodes[static_cast<std::size_t>(record.parentID)];
      condition = Condition(node, parent, dates);
      const bool isLong = TextTable::IsForPeople() && WidthOf(condition) > OutputWidth() / 2;
      if (isLong) condition = Condition(node, parent, dates, shortTexts);
    }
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
  TextTable table{{{"Node", kNumbers},
                   {"Parent", kNumbers},
                   {"Condition"},
                   {"Rows", kNumbers},
                   {"Predicted"},
                   {"Share", kNumbers}}};
};

void AddTree(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TreeOptions>();
  AddTreeOptions(command, *options);
  command.callback([&server, options] {
    options->target = Encode(ReadModel(options->model).target);
    using Tree = QJPLIM_DTREE_PARMS;
    TreeWish wish = options->Wish(server);
    wish.parameters.pruneTree = 1;
    wish.parameters.treeFlag |= Tree::kGrow;
    const Selection known = options->With({wish.target});
    const std::vector<ReceivedNode> nodes = AskTree(server, known, wish).nodes;
    if (options->kept.IsWanted()) options->CheckAnyHas(server, {wish.target});
    TreePicture(nodes, DateColumns(server, options->table)).Print();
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
    options->target = Encode(ReadModel(options->model).target);
    TreeWish wish = options->Wish(server);
    wish.forest.nTree = options->trees;
    wish.forest.seed = options->seed;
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
