// Decision trees and random forests: training, scoring and their programs.
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <random>
#include <set>
#include <sstream>

#include "client/column_field.h"
#include "client/columns.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/trees.h"
#include "request/action_codes.h"
#include "tests/memory_peak.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::SizeIs;
using Parms = QJPLIM_DTREE_PARMS;

class TreesTest : public ServiceTest {
 protected:
  // Trains as for other clients, with bins of equal width, unless missing values are separated. zolt::AskTree
  // trains as for our own client.
  static bool TrainsForOthers(const TreeRequest& request) {
    return request.model.empty() && !(request.parameters.treeFlag & Parms::kSeparateMissing);
  }
  static TreeReply AskTree(const ServerAddress& server, Selection rows, const TreeRequest& request) {
    rows.asOtherClient = TrainsForOthers(request);
    return zolt::AskTree(server, rows, request);
  }
  static ForestReply AskForest(const ServerAddress& server, Selection rows, const TreeRequest& request,
                               bool asTable = false) {
    rows.asOtherClient = TrainsForOthers(request);
    return zolt::AskForest(server, rows, request, asTable);
  }

  static Text ProgramOf(const QJTable& table) {
    Text program;
    for (std::size_t i = 0; i < table.Rows(); ++i) {
      program += FromUtf8(table.Columns()[0].TextAt(i)) + U'\n';
    }
    return program;
  }

  void AddWeather() const {
    std::vector<Column> columns{{U"outlook", {}}, {U"windy", {}}, {U"play", {}}};
    const char* const days[] = {"sunny no no",     "sunny yes no", "overcast no yes",  "rainy no yes",
                                "rainy no yes",    "rainy yes no", "overcast yes yes", "sunny no no",
                                "sunny no yes",    "rainy no yes", "sunny yes yes",    "overcast yes yes",
                                "overcast no yes", "rainy yes no"};
    for (const std::string day : days) {
      std::istringstream words(day);
      for (Column& column : columns) words >> column.texts.emplace_back();
    }
    AddTable("WEATHER", columns);
  }

  // Adds rows whose number depends on their town, and returns a request for a forest.
  TreeRequest AddTowns(unsigned rows, unsigned towns) const {
    std::vector<Column> columns{{U"town", {}, {}}, {U"x", {}}, {U"y", {}}};
    std::minstd_rand random(1);
    for (unsigned i = 0; i < rows; ++i) {
      const unsigned town = random() % towns;
      columns[0].texts.push_back("town " + std::to_string(town));
      columns[1].values.push_back(random() % 1000);
      columns[2].values.push_back(100 * (town % 2) + columns[1].values.back());
    }
    AddTable("T", columns);
    TreeRequest request{.target = U"y", .inputs = {U"town", U"x"}};
    request.parameters.treeFlag = Parms::kRegression | Parms::kTryAll | Parms::kByGain;
    request.parameters.bins = 255;
    request.parameters.maxLevel = 100;
    request.forest.nTree = 20;
    request.forest.m = 2;
    request.forest.seed = 1;
    return request;
  }

  static TreeRequest Growing(TextView target, std::uint32_t flags = 0) {
    TreeRequest request{.target = Text(target)};
    request.parameters.treeFlag = Parms::kGrow | flags;
    request.parameters.pruneThreshold = kMissing;
    request.parameters.confidence = 0.25;
    return request;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, TreesTest, kProcesses);

TEST_P(TreesTest, SplitsWeatherByOutlook) {
  AddWeather();
  TreeRequest request = Growing(U"play");
  request.parameters.maxBranches = 3;
  const TreeReply tree = AskTree(address, {"WEATHER"}, request);
  ASSERT_FALSE(tree.nodes.empty());
  const ReceivedNode& root = tree.nodes[0];
  EXPECT_EQ(FieldText(root.record.splitName), U"outlook");
  EXPECT_EQ(root.record.children, 3);
  EXPECT_NEAR(root.record.gain, 0.15643, 1e-5);
  EXPECT_EQ(root.record.rows, 14);
  EXPECT_EQ(root.predicted.substr(0, 3), "yes");
  EXPECT_THAT(root.shares, ElementsAre(9.0 / 14, 5.0 / 14));

  request.parameters.treeFlag |= Parms::kTryAll;
  const ReceivedNode other = AskTree(address, {"WEATHER"}, request).nodes[0];
  EXPECT_EQ(other.record.children, 2);
  EXPECT_NEAR(other.record.gain, 0.26184, 1e-5);
}

// Other clients get the texts of branches in the width of their column.
TEST_P(TreesTest, PackVeryLongLevelsForOurClient) {
  constexpr std::size_t kWidth = 5000;
  const std::vector<std::string> levels{"a", "b", "c", std::string(kWidth, 'z')};
  std::vector<std::string> texts;
  std::vector<double> numbers;
  for (std::size_t i = 0; i < 400; ++i) {
    texts.push_back(levels[i % 4]);
    numbers.push_back(static_cast<double>(i % 4 * 100 + i % 7));
  }
  AddTable("T", {{U"level", {}, texts}, {U"y", numbers}});
  const auto branchesOf = [](const TreeReply& tree) {
    std::vector<std::string> found;
    for (const ReceivedNode& node : tree.nodes) {
      if (node.record.parentID == 0) found.insert(found.end(), node.texts.begin(), node.texts.end());
    }
    std::ranges::sort(found);
    return found;
  };
  TreeRequest request = Growing(U"y", Parms::kRegression);
  const std::vector<std::string> padded = branchesOf(AskTree(address, {"T"}, request));
  EXPECT_THAT(padded, testing::Each(SizeIs(kWidth)));
  EXPECT_THAT(padded, SizeIs(4));
  EXPECT_EQ(branchesOf(zolt::AskTree(address, {"T"}, request)), levels);
  request.parameters.treeFlag |= Parms::kPackTexts;
  EXPECT_EQ(branchesOf(zolt::AskTree(address, {"T"}, request)), levels);
  EXPECT_EQ(branchesOf(AskTree(address, {"T"}, request)), padded);

  // The leaves of scored rows.
  request.parameters.treeFlag |= Parms::kAsTable;
  const std::string scored = zolt::AskTree(address, {"T"}, request).scored;
  EXPECT_EQ(AskNumRows(address, {scored}), 400);
  AskDrop(address, scored);
}

// Returns the best split of levels by their means, found by exhaustive search.
double BestBetween(const std::map<std::string, std::vector<double>>& levels, std::size_t most) {
  std::vector<const std::vector<double>*> values;
  for (const auto& [level, numbers] : levels) values.push_back(&numbers);
  double best = 0;
  std::vector<std::size_t> branch(values.size());
  for (;;) {
    std::vector<double> sums(most), counts(most);
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < values.size(); ++i) {
      for (const double number : *values[i]) {
        sums[branch[i]] += number, ++counts[branch[i]];
        sum += number, ++count;
      }
    }
    double between = -sum * sum / count;
    for (std::size_t i = 0; i < most; ++i) between += counts[i] > 0 ? sums[i] * sums[i] / counts[i] : 0;
    best = std::max(best, between);
    std::size_t i = 0;
    while (i < branch.size() && ++branch[i] == most) branch[i++] = 0;
    if (i == branch.size()) return best;
  }
}

TEST_P(TreesTest, FindsTheBestGroupingOfLevelsForNumbers) {
  std::mt19937 random(4);
  std::map<std::string, std::vector<double>> levels;
  std::vector<std::string> texts;
  std::vector<double> numbers;
  for (int i = 0; i < 400; ++i) {
    const int level = static_cast<int>(random() % 8);
    texts.push_back("level " + std::to_string(level));
    numbers.push_back(1e6 + level * 7 % 5 + static_cast<double>(random() % 1000) / 100);
    levels[texts.back()].push_back(numbers.back() - 1e6);
  }
  AddTable("T", {{U"level", {}, texts}, {U"y", numbers}});
  for (const std::int32_t branches : {2, 3}) {
    TreeRequest request = Growing(U"y", Parms::kRegression);
    request.parameters.maxBranches = branches;
    const ReceivedNode root = AskTree(address, {"T"}, request).nodes[0];
    const double best = BestBetween(levels, static_cast<std::size_t>(branches));
    EXPECT_NEAR(root.record.gain, best, 1e-7 * best);
    EXPECT_EQ(root.record.children, branches);
  }
}

TEST_P(TreesTest, ReportsGainsOfBranches) {
  std::mt19937 random(8);
  std::vector<std::string> texts;
  std::vector<double> numbers;
  for (int i = 0; i < 2000; ++i) {
    const unsigned level = random() % 40;  // too many for an exhaustive search
    texts.push_back("level " + std::to_string(level));
    numbers.push_back(static_cast<double>(level * 7 % 40 + random() % 20));
  }
  AddTable("T", {{U"level", {}, texts}, {U"y", numbers}});
  TreeRequest request = Growing(U"y", Parms::kRegression);
  request.parameters.maxBranches = 5;
  request.parameters.maxLevel = 2;
  const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
  ASSERT_THAT(nodes, SizeIs(6));
  double explained = 0;
  for (std::size_t i = 1; i < nodes.size(); ++i) {
    const double distance = nodes[i].record.mean - nodes[0].record.mean;
    explained += nodes[i].record.rows * distance * distance;
  }
  EXPECT_NEAR(nodes[0].record.gain, explained, 1e-9 * explained);
}

TEST_P(TreesTest, PrunesSplitsOnNoise) {
  std::mt19937 random(5);
  std::vector<double> x, noise, y;
  for (int i = 0; i < 2000; ++i) {
    x.push_back(static_cast<double>(random() % 1000));
    noise.push_back(static_cast<double>(random() % 1000));
    y.push_back((x.back() < 500) != (random() % 10 == 0));
  }
  AddTable("T", {{U"x", x}, {U"noise", noise}, {U"y", y}});
  TreeRequest request = Growing(U"y", Parms::kTables);
  request.inputs = {U"x", U"noise"};
  request.parameters.bins = 8;
  request.parameters.multiVar = 1;
  const std::size_t whole = AskTree(address, {"T"}, request).nodes.size();
  request.parameters.pruneTree = 1;
  const TreeReply pruned = AskTree(address, {"T"}, request);
  EXPECT_GT(whole, 7U);
  EXPECT_LE(pruned.nodes.size(), 5U);
  EXPECT_EQ(FieldText(pruned.nodes[0].record.splitName), U"x");
  // A bin boundary.
  EXPECT_NEAR(std::min(pruned.nodes[1].upper.back(), pruned.nodes[2].upper.back()), 500, 1);
  ASSERT_THAT(pruned.tables, SizeIs(2));
  EXPECT_EQ(pruned.tables[1].Columns()[1].TextAt(0), "x");
  EXPECT_GT(Numbers(pruned.tables[1], U"Importance")[0], 100 * Numbers(pruned.tables[1], U"Importance")[1]);
}

// Data that are difficult for trees: missing values, ties, unusual texts and new levels.
struct Flowers {
  std::vector<std::string> colour, kind;
  std::vector<double> size, weight;

  explicit Flowers(unsigned seed, std::size_t count, bool hasNewLevels) {
    std::mt19937 random(seed);
    const std::vector<std::string> colours{"red", "it's blue", "", "100%", "green"};
    for (std::size_t i = 0; i < count; ++i) {
      colour.push_back(hasNewLevels && random() % 9 == 0 ? "new" : colours[random() % colours.size()]);
      size.push_back(random() % 11 ? static_cast<double>(random() % 100) / 4 : kMissing);
      weight.push_back(static_cast<double>(random() % 50) - (hasNewLevels ? 20 : 0));
      const bool isBig = size.back() > 12, isPale = colour.back() == "red" || colour.back().empty();
      kind.push_back(random() % 15 == 0   ? "odd \"one\""
                     : isBig != isPale    ? "rose"
                     : weight.back() > 25 ? "lily"
                                          : "tulip");
    }
  }
};

// Returns the leaf of a row, using only the data in the received nodes.
std::int32_t Descend(const std::vector<ReceivedNode>& nodes, const std::map<Text, std::string>& texts,
                     const std::map<Text, double>& numbers) {
  std::int32_t at = 0;
  for (;;) {
    const ReceivedNode& node = nodes[static_cast<std::size_t>(at)];
    if (node.children.empty()) return at;
    const Text name(FieldText(node.record.splitName));
    std::int32_t next = -1, largest = node.children[0], lowest = -1, highest = -1;
    double low = 1e300, high = -1e300;
    for (const std::int32_t child : node.children) {
      const ReceivedNode& there = nodes[static_cast<std::size_t>(child)];
      if (there.record.rows > nodes[static_cast<std::size_t>(largest)].record.rows) largest = child;
      for (std::size_t i = 0; i < there.levels.size(); ++i) {
        if (node.record.splitKind == 1) {
          const std::string_view text = there.texts[i];
          if (text.substr(0, text.find_last_not_of(' ') + 1) == texts.at(name)) next = child;
          continue;
        }
        const double x = IsMissing(numbers.at(name)) ? -1e200 : numbers.at(name);
        if (x >= there.lower[i] && x < there.upper[i]) next = child;
        if (there.lower[i] < low) low = there.lower[i], lowest = child;
        if (there.upper[i] > high) high = there.upper[i], highest = child;
      }
    }
    if (next < 0 && node.record.splitKind != 1) {
      const double x = IsMissing(numbers.at(name)) ? -1e200 : numbers.at(name);
      next = x < low ? lowest : x >= high ? highest : -1;
    }
    at = next < 0 ? largest : next;
  }
}

TEST_P(TreesTest, CountsTheRowsOfLeaves) {
  const Flowers flowers(5, 2000, false);
  AddTable("T", {{U"colour", {}, flowers.colour},
                 {U"flower", {}, flowers.kind},
                 {U"size", flowers.size},
                 {U"weight", flowers.weight}});
  TreeRequest request = Growing(U"flower");
  request.parameters.multiVar = 1;
  // The last case has so many counters that rows are sorted by node.
  for (const auto& [bins, hasNodeBins] : {std::pair(5, 0), std::pair(5, 1), std::pair(150, 1)}) {
    request.parameters.bins = bins;
    request.parameters.perNodeBins = hasNodeBins;
    const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
    ASSERT_GT(nodes.size(), 10U);
    std::vector<std::int32_t> rows(nodes.size());
    for (std::size_t i = 0; i < flowers.size.size(); ++i) {
      ++rows[static_cast<std::size_t>(Descend(nodes, {{U"colour", flowers.colour[i]}},
                                              {{U"size", flowers.size[i]}, {U"weight", flowers.weight[i]}}))];
    }
    for (std::size_t i = 0; i < nodes.size(); ++i) {
      if (!nodes[i].children.empty()) continue;
      EXPECT_EQ(nodes[i].record.rows, rows[i]) << hasNodeBins << ' ' << i;
    }
  }
}

// With this many levels, a node only counts those of its rows.
TEST_P(TreesTest, FindsFewLevelsAmongMany) {
  std::mt19937 random(7);
  std::vector<std::string> codes;
  std::vector<double> x, y;
  for (unsigned i = 0; i < 2400; ++i) {
    const unsigned code = i % 1200;
    codes.push_back("code " + std::to_string(code));
    x.push_back(static_cast<double>(random() % 100));
    y.push_back(static_cast<double>(code % 3 + (x.back() < 50 ? 0 : 4) + random() % 2));
  }
  AddTable("T", {{U"code", {}, codes}, {U"x", x}, {U"y", y}});
  for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{Parms::kRegression}}) {
    TreeRequest request = Growing(U"y", flags);
    request.inputs = {U"code", U"x"};
    request.parameters.bins = 10;
    request.parameters.multiVar = 1;
    const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
    ASSERT_GT(nodes.size(), 10U);
    std::vector<double> rows(nodes.size()), sums(nodes.size());
    for (std::size_t i = 0; i < x.size(); ++i) {
      const auto leaf = static_cast<std::size_t>(Descend(nodes, {{U"code", codes[i]}}, {{U"x", x[i]}}));
      ++rows[leaf], sums[leaf] += y[i];
    }
    for (std::size_t i = 0; i < nodes.size(); ++i) {
      if (!nodes[i].children.empty()) continue;
      EXPECT_EQ(nodes[i].record.rows, rows[i]) << flags << ' ' << i;
      EXPECT_NEAR(nodes[i].record.mean, sums[i] / rows[i], 1e-9) << flags << ' ' << i;
    }
  }
}

// Repeated steps of 0.2 from -1.8 yield 0 or a tiny number, depending on the order of operations.
TEST_P(TreesTest, HasNoGapsBetweenBins) {
  std::vector<double> x, y;
  for (int i = -9; i <= 11; ++i) x.push_back(i / 5.0), y.push_back(i < 0 ? 0 : i == 0 ? 5 : 9);
  AddTable("T", {{U"x", x}, {U"y", y}});
  TreeRequest request = Growing(U"y", Parms::kRegression);
  request.parameters.bins = 20;
  request.parameters.maxBranches = 3;
  const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
  ASSERT_THAT(nodes, SizeIs(4));
  std::vector<double> rows(nodes.size());
  for (const double value : x) ++rows[static_cast<std::size_t>(Descend(nodes, {}, {{U"x", value}}))];
  for (std::size_t i = 1; i < nodes.size(); ++i) EXPECT_EQ(nodes[i].record.rows, rows[i]) << i;
}

// Rounding errors around the mean of equal numbers must not count as differences. Small numbers must work as
// well as large ones.
TEST_P(TreesTest, SplitsEndWhereAllNumbersAreEqual) {
  std::mt19937 random(3);
  std::vector<double> group, noise;
  for (int i = 0; i < 3000; ++i) {
    group.push_back(static_cast<double>(random() % 3));
    noise.push_back(static_cast<double>(random() % 100));
  }
  for (const double unit : {1.0, 1e-12}) {
    std::vector<double> y;
    for (const double i : group) y.push_back(unit * (i == 0 ? 100.1 : i == 1 ? 250.7 : 1033.3));
    AddTable("T", {{U"group", group}, {U"noise", noise}, {U"y", y}});
    TreeRequest request = Growing(U"y", Parms::kRegression);
    request.parameters.multiVar = 1;
    request.parameters.bins = 8;
    for (const std::int32_t pruning : {0, 1}) {
      request.parameters.pruneTree = pruning;
      EXPECT_THAT(AskTree(address, {"T"}, request).nodes, SizeIs(5)) << unit << ' ' << pruning;
    }
    AskDrop(address, "T");
  }
}

TEST_P(TreesTest, SavedTreesAndProgramsMatchTheirNodes) {
  const Flowers known(1, 900, false), other(2, 700, true);
  const auto add = [&](const std::string& name, const Flowers& flowers) {
    AddTable(name, {{U"the colour", {}, flowers.colour},
                    {U"flower", {}, flowers.kind},
                    {U"size", flowers.size},
                    {U"my weight", flowers.weight}});
  };
  add("KNOWN", known);
  add("OTHER", other);
  TreeRequest request = Growing(U"flower");
  request.parameters.bins = 10;
  request.parameters.multiVar = 1;
  request.parameters.maxBranches = 3;
  request.scoreCode = QJPLIM_CODEGEN_PARMS{};
  request.scoreCode->formatWidth = 3;  // not enough digits for bin boundaries
  const TreeReply tree = AskTree(address, {"KNOWN"}, request);
  ASSERT_GT(tree.nodes.size(), 10U);
  ASSERT_THAT(tree.tables, SizeIs(1));
  const Text program = ProgramOf(tree.tables[0]);

  request.scoreCode.reset();
  request.parameters.treeFlag |= Parms::kAsTable;
  const TreeReply saved = AskTree(address, {"KNOWN"}, request);
  const QJTable numbers = AskRows(address, {.rows = {saved.model}, .columns = {U"_NodeID_"}});
  std::vector<double> inOrder(tree.nodes.size());
  std::iota(inOrder.begin(), inOrder.end(), 0);
  EXPECT_THAT(numbers.Columns()[0].Numbers(), testing::ElementsAreArray(inOrder));
  TreeRequest scoring{
      .target = U"flower", .carried = {U"the colour", U"size", U"my weight"}, .model = saved.model};
  scoring.parameters.treeFlag = Parms::kScore | Parms::kAsTable;
  const TreeReply scored = AskTree(address, {"OTHER"}, scoring);
  const auto check = [&](const QJTable& rows, TextView leaf) {
    const auto texts = std::ranges::find(rows.Columns(), U"the colour", &QJTabColumn::Name);
    const auto sizes = Numbers(rows, U"size"), weights = Numbers(rows, U"my weight"),
               leaves = Numbers(rows, leaf);
    ASSERT_EQ(rows.Rows(), other.size.size());
    for (std::size_t i = 0; i < rows.Rows(); ++i) {
      const std::string colour(texts->TextAt(i));
      const double size = sizes[i], weight = weights[i];
      const std::int32_t expected =
          Descend(tree.nodes, {{U"the colour", colour}}, {{U"size", size}, {U"my weight", weight}});
      ASSERT_EQ(leaves[i], expected) << colour << ' ' << size << ' ' << weight;
    }
  };
  check(AskRows(address,
                {.rows = {scored.scored}, .columns = {U"the colour", U"size", U"my weight", U"_DT_Leafid_"}}),
        U"_DT_Leafid_");
  ScoreRequest byProgram{
      .rows = {"OTHER"}, .program = program, .columns = {U"the colour", U"size", U"my weight"}};
  byProgram.variables = {U"_leaf_id_", U"DT_flower"};
  check(Collect(*OpenScores(address, byProgram)), U"_leaf_id_");

  scoring.parameters.treeFlag = Parms::kScore;
  scoring.parameters.rowOutput = 1;
  const TreeReply rows = AskTree(address, {"OTHER"}, scoring);
  EXPECT_EQ(rows.score->nRowsRead, 700);
  EXPECT_EQ(rows.score->nRowsScored, 700);
  const auto right = std::ranges::count(rows.fits, 0);
  EXPECT_NEAR(rows.score->scoreError, 1 - static_cast<double>(right) / 700, 1e-12);
  EXPECT_GT(right, 500);
}

// Skipped rows must not influence bins or classes.
TEST_P(TreesTest, IgnoresIncompleteRows) {
  std::vector<double> x, other, y;
  for (int i = 0; i < 100; ++i) x.push_back(i), other.push_back(i % 3), y.push_back(i >= 50);
  x.push_back(1e9), other.push_back(kMissing), y.push_back(2);
  AddTable("T", {{U"x", x}, {U"other", other}, {U"y", y}});
  TreeRequest request = Growing(U"y", Parms::kSkipMissing);
  request.inputs = {U"x", U"other"};
  const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
  ASSERT_THAT(nodes, SizeIs(3));
  EXPECT_EQ(nodes[0].record.rows, 100);
  EXPECT_THAT(nodes[0].targets, SizeIs(2));
  EXPECT_THAT(nodes[1].shares, testing::Contains(1));
  request.parameters.treeFlag |= Parms::kRegression;
  request.nominal = {U"y"};
  EXPECT_THAT(AskTree(address, {"T"}, request).nodes, SizeIs(3));
}

TEST_P(TreesTest, ExcludesSkippedRowsFromErrors) {
  const std::vector<double> x{1, 2, 3, 4, 5, 6, 7, 8};
  AddTable("T", {{U"x", x}, {U"y", {0, 0, 0, 0, 1, 1, 1, 1}}});
  AddTable("OTHER", {{U"x", {1, 2, 7, 8, kMissing, kMissing}}, {U"y", {1, 0, 1, 1, 0, 1}}});
  for (const bool isNumber : {false, true}) {
    TreeRequest request = Growing(
        U"y", Parms::kAsTable | Parms::kDontScore | (isNumber ? std::uint32_t{Parms::kRegression} : 0));
    request.inputs = {U"x"};
    TreeRequest scoring{.target = U"y", .model = AskTree(address, {"T"}, request).model};
    scoring.parameters.treeFlag = Parms::kScore | Parms::kSkipMissing;
    const TreeReply scored = AskTree(address, {"OTHER"}, scoring);
    EXPECT_EQ(scored.score->nRowsScored, 6);
    EXPECT_NEAR(scored.score->scoreError, isNumber ? 0.5 : 0.25, 1e-12);  // one of four is wrong, by 1
  }
}

TEST_P(TreesTest, DistinguishesLeadingBlanks) {
  AddTable("T", {{U"x", {}, {"a", " a", "a", " a"}}, {U"y", {}, {"b", " b", "b", " b"}}});
  const TreeRequest request = Growing(U"y", Parms::kAsTable);
  const TreeReply tree = AskTree(address, {"T"}, request);
  EXPECT_EQ(tree.score->scoreError, 0);
  EXPECT_EQ(AskNumRows(address, {tree.scored, U"_TargetName_ = ' b'"}), 2);
}

TEST_P(TreesTest, SummariesMatchTheScoredTable) {
  const std::vector<double> x{1, 2, 3, 4, 5, 6, 7, 8};
  AddTable("T", {{U"x", x}, {U"y", {0, 0, 0, 0, 1, 1, 1, 1}}});
  AddTable("OTHER", {{U"x", x},
                     {U"y", {1, 0, 0, kMissing, 1, 1, 1, 1}},  // the first is wrong
                     {U"c", {kMissing, 1, 1, kMissing, 1, 1, 1, 1}}});
  TreeRequest request = Growing(U"y", Parms::kAsTable | Parms::kDontScore);
  request.inputs = {U"x"};
  TreeRequest scoring{.target = U"y", .carried = {U"c"}, .model = AskTree(address, {"T"}, request).model};
  struct Case {
    std::uint32_t flags;
    int rows;
  };
  for (const auto& [flags, rows] : {Case{Parms::kSkipMissing, 6}, Case{Parms::kKeepTarget, 8},
                                    Case{Parms::kSkipMissing | Parms::kKeepTarget, 6}}) {
    scoring.parameters.treeFlag = Parms::kScore | Parms::kAsTable | flags;
    const TreeReply scored = AskTree(address, {"OTHER"}, scoring);
    EXPECT_EQ(AskNumRows(address, {scored.scored}), rows) << flags;
    EXPECT_EQ(scored.score->nRowsScored, rows) << flags;
    EXPECT_EQ(scored.score->scoreError, 0) << flags;
  }
  request.parameters.treeFlag = 0;
  request.forest.nTree = 3;
  scoring.model = AskForest(address, {"T"}, request, true).made;
  scoring.parameters.treeFlag = Parms::kSkipMissing;
  scoring.forest.flags = RandomForestOptions::kScore | RandomForestOptions::kKeepTarget;
  // Rows that keep their target may lack other values.
  EXPECT_EQ(AskNumRows(address, {AskForest(address, {"OTHER"}, scoring, true).made}), 7);
  EXPECT_THAT(Numbers(AskForest(address, {"OTHER"}, scoring).tables[0], U"Value"), ElementsAre(8, 7, 0));
}

TEST_P(TreesTest, ForestsHaveNoTablesOfSingleTrees) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {0, 0, 1, 1}}});
  const auto replySize = [&](std::uint32_t flags) {
    Connection connection = Ask(MakeHeader(action::randomForest, "T"));
    connection.Authenticate();
    Parms parameters{};
    FillField(parameters.targetVarName, U"y");
    parameters.treeFlag = flags;
    RandomForestOptions forest{};
    forest.seed = 1;
    connection.Write(parameters);
    connection.Write(forest);
    std::size_t size = 0;
    for (; !connection.HasEnded(); ++size) (void)connection.Read<char>();
    return size;
  };
  EXPECT_EQ(replySize(Parms::kGrow | Parms::kTables), replySize(Parms::kGrow) + sizeof(std::int32_t));
}

TEST_P(TreesTest, ReturnsClassProbabilitiesToOurClientOnly) {
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6}}, {U"y", {}, {"a", "b", "a", "b", "a", "b"}}});
  TreeRequest request = Growing(U"y", Parms::kAsTable | Parms::kDontScore);
  request.inputs = {U"x"};
  TreeRequest tree{.target = U"y", .model = AskTree(address, {"T"}, request).model};
  tree.parameters.treeFlag = Parms::kScore | Parms::kAsTable;
  request.parameters.treeFlag = 0;
  request.forest.nTree = 3;
  TreeRequest forest{.target = U"y", .model = AskForest(address, {"T"}, request, true).made};
  forest.forest.flags = RandomForestOptions::kScore;
  const Relay others = ForOtherClients(address);
  const auto columns = [&](const std::string& table) { return AskColumnInfo(address, table).size(); };
  const std::size_t shares = 2;
  EXPECT_EQ(columns(AskTree(address, {"T"}, tree).scored),
            columns(AskTree(others.address, {"T"}, tree).scored) + shares);
  EXPECT_EQ(columns(AskForest(address, {"T"}, forest, true).made),
            columns(AskForest(others.address, {"T"}, forest, true).made) + shares);
}

TEST_P(TreesTest, KnownLevelsKeepTheirBranchAmongManyNewOnes) {
  std::vector<std::string> known, other;
  std::vector<double> y, truth;
  const auto add = [](unsigned level, std::vector<std::string>& texts, std::vector<double>& values) {
    texts.push_back("known " + std::to_string(level));
    values.push_back(level % 3 == 0);
  };
  for (unsigned i = 0; i < 3000; ++i) add(i % 1000, known, y);
  std::mt19937 random(12);
  for (int i = 0; i < 60'000; ++i) {
    if (random() % 20 == 0) {
      add(random() % 1000, other, truth);
    } else {
      other.push_back("new " + std::to_string(i));
      truth.push_back(0);  // the majority class
    }
  }
  AddTable("T", {{U"level", {}, known}, {U"y", y}});
  AddTable("OTHER", {{U"level", {}, other}, {U"y", truth}});
  const TreeRequest request = Growing(U"y", Parms::kAsTable | Parms::kDontScore);
  TreeRequest scoring{.target = U"y", .model = AskTree(address, {"T"}, request).model};
  scoring.parameters.treeFlag = Parms::kScore;
  const TreeReply scored = AskTree(address, {"OTHER"}, scoring);
  EXPECT_EQ(scored.score->nRowsScored, 60'000);
  EXPECT_EQ(scored.score->scoreError, 0);
}

// Predictions of a saved tree or forest and of its program, whose variables could clash with these column
// names.
TEST_P(TreesTest, ProgramsMatchThePredictionsOfForestsAndNumbers) {
  std::mt19937 random(9);
  std::vector<double> a, b, onEdges, y;
  for (int i = 0; i < 1500; ++i) {
    a.push_back(random() % 12 ? static_cast<double>(random() % 400) / 4 : kMissing);
    b.push_back(static_cast<double>(random() % 7));
    onEdges.push_back((static_cast<double>(random() % 25) - 2) / 10);
    y.push_back(IsMissing(a.back()) ? 50 : a.back() + 10 * b.back() + static_cast<double>(random() % 9));
    y.back() += 40 * onEdges.back();
  }
  AddTable("T", {{U"_numval_", a}, {U"_I_", b}, {U"on edges", onEdges}, {U"y", y}});
  struct Kind {
    std::uint32_t flags;
    std::int32_t targetBins;
    TextView ofTree, ofForest;      // in the program
    TextView saved, savedOfForest;  // in the table
  };
  const Kind kinds[] = {
      {Parms::kRegression, 0, U"DT_y", U"RF_y", U"_TargetMean_", U"_Vote_"},
      {0, 6, U"DT_y_lowerbd", U"RF_y_lowerbd", U"_TargetLowerbd_", U"_TargetLowerbd_"},
      {Parms::kRegression | Parms::kSeparateMissing, 0, U"DT_y", U"RF_y", U"_TargetMean_", U"_Vote_"}};
  const auto compare = [&](const Text& program, TextView variable, const std::string& table,
                           TextView column) {
    const QJTable scored = AskRows(address, {.rows = {table}});
    const QJTable computed =
        Collect(*OpenScores(address, {.rows = {"T"}, .program = program, .variables = {Text(variable)}}));
    const auto expected = Numbers(scored, column), found = Numbers(computed, variable);
    ASSERT_EQ(found.size(), expected.size());
    for (std::size_t i = 0; i < found.size(); ++i) ASSERT_NEAR(found[i], expected[i], 1e-9) << i;
  };
  for (const Kind& kind : kinds) {
    TreeRequest request{.target = U"y", .inputs = {U"_numval_", U"_I_", U"on edges"}, .nominal = {U"_I_"}};
    request.parameters.treeFlag = Parms::kGrow | kind.flags;
    request.parameters.targetVarBins = kind.targetBins;
    request.parameters.bins = 12;
    request.parameters.multiVar = 1;
    request.parameters.pruneThreshold = kMissing;
    request.scoreCode = QJPLIM_CODEGEN_PARMS{};
    const Text program = ProgramOf(AskTree(address, {"T"}, request).tables[0]);
    request.scoreCode.reset();
    request.parameters.treeFlag |= Parms::kAsTable;
    compare(program, kind.ofTree, AskTree(address, {"T"}, request).scored, kind.saved);

    request.parameters.treeFlag = kind.flags;
    request.scoreCode = QJPLIM_CODEGEN_PARMS{};
    request.forest.nTree = 4;
    request.forest.seed = 5;
    const ForestReply forest = AskForest(address, {"T"}, request, true);
    ASSERT_THAT(forest.tables, SizeIs(3));
    TreeRequest scoring{.target = U"y", .model = forest.made};
    scoring.parameters.treeFlag = kind.flags;
    scoring.forest.flags = RandomForestOptions::kScore;
    compare(ProgramOf(forest.tables[2]), kind.ofForest, AskForest(address, {"T"}, scoring, true).made,
            kind.savedOfForest);
  }
}

TEST_P(TreesTest, SavedForestsIncludeGainsOfLeaves) {
  Column a{U"a", {}}, b{U"b", {}}, y{U"y", {}};
  for (int i = 0; i < 40; ++i) {
    a.values.push_back(i % 2);
    b.values.push_back(i / 2 % 2);
    y.values.push_back(i % 2 + i / 2 % 2 + i % 5 > 2);
  }
  AddTable("T", {a, b, y});
  TreeRequest request{.target = U"y", .inputs = {U"a", U"b"}};
  request.forest.m = 2;
  request.parameters.maxLevel = 2;
  request.parameters.pruneThreshold = kMissing;
  request.forest.nTree = 1;
  request.forest.flags = RandomForestOptions::kAllRows;
  const std::string forest = AskForest(address, {"T"}, request, true).made;
  EXPECT_GT(AskNumRows(address, {forest, U"_NodeType_ = 'LEAF' and _Gain_ > 0"}), 0);
}

// Timestamps are this large, and their squares have no digits left for small differences.
TEST_P(TreesTest, ComputesVariancesOfLargeNumbers) {
  std::mt19937 random(6);
  Column x{U"x", {}}, y{U"y", {}};
  for (int i = 0; i < 300; ++i) {
    x.values.push_back(static_cast<double>(random() % 100));
    y.values.push_back(2e9 + x.values.back() + static_cast<double>(random() % 9));
  }
  AddTable("T", {x, y});
  TreeRequest request{.target = U"y", .inputs = {U"x"}};
  request.parameters.treeFlag = Parms::kRegression;
  request.parameters.bins = 10;
  request.parameters.maxLevel = 2;
  request.forest.nTree = 3;
  request.forest.seed = 1;
  request.scoreCode = QJPLIM_CODEGEN_PARMS{};
  const ForestReply forest = AskForest(address, {"T"}, request, true);
  TreeRequest scoring{.target = U"y", .model = forest.made};
  scoring.parameters.treeFlag = Parms::kRegression;
  scoring.forest.flags = RandomForestOptions::kScore | RandomForestOptions::kTreeColumns;
  const QJTable rows = AskRows(address, {.rows = {AskForest(address, {"T"}, scoring, true).made}});
  const std::vector<double> trees[] = {Numbers(rows, U"_Tree0_"), Numbers(rows, U"_Tree1_"),
                                       Numbers(rows, U"_Tree2_")};
  const auto spreads = Numbers(rows, U"_Vote_Std_");
  const Text program = ProgramOf(forest.tables.back());
  const auto computed =
      Numbers(Collect(*OpenScores(address, {.rows = {"T"}, .program = program, .variables = {U"RF_y_std"}})),
              U"RF_y_std");
  ASSERT_THAT(spreads, SizeIs(300));
  ASSERT_THAT(computed, SizeIs(300));
  for (std::size_t i = 0; i < spreads.size(); ++i) {
    double sum = 0, squares = 0;
    for (const auto& answers : trees) {
      const double rest = answers[i] - 2e9;
      sum += rest, squares += rest * rest;
    }
    EXPECT_NEAR(spreads[i], std::sqrt(squares / 3 - sum * sum / 9), 1e-4);
    EXPECT_NEAR(computed[i], spreads[i], 1e-5);
  }
}

TEST_P(TreesTest, ForestsTruncateLongNamesConsistently) {
  const Text name = U"a_target_with_31_letters_in_all", cut = U"RF_a_target_with_31_letters_in_";
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {name, {0, 0, 1, 1}}});
  TreeRequest request{.target = name, .inputs = {U"x"}};
  request.forest.nTree = 1;
  request.scoreCode = QJPLIM_CODEGEN_PARMS{};
  const ForestReply forest = AskForest(address, {"T"}, request, true);
  EXPECT_NE(ProgramOf(forest.tables[2]).find(cut + U" = "), Text::npos);
  TreeRequest scoring{.target = name, .model = forest.made};
  scoring.forest.flags = RandomForestOptions::kScore;
  const QJTable scored = AskRows(address, {.rows = {AskForest(address, {"T"}, scoring, true).made}});
  EXPECT_EQ(scored.Columns()[0].Name(), cut);
}

// The prediction of an earlier forest may be an input.
TEST_P(TreesTest, ProgramsKeepTheirInputs) {
  AddTable("T", {{U"RF_y", {1, 2, 3, 4}}, {U"y", {0, 0, 1, 1}}});
  TreeRequest request{.target = U"y", .inputs = {U"RF_y"}};
  request.parameters.treeFlag = Parms::kRegression;
  request.parameters.targetVarBins = 1;
  request.parameters.pruneThreshold = kMissing;
  request.forest.nTree = 1;
  request.forest.flags = RandomForestOptions::kAllRows;
  request.scoreCode = QJPLIM_CODEGEN_PARMS{};
  const Text program = ProgramOf(AskForest(address, {"T"}, request, true).tables.back());
  std::vector<double> scores =
      Numbers(Collect(*OpenScores(address, {.rows = {"T"}, .program = program, .variables = {U"RF_y_2"}})),
              U"RF_y_2");
  std::ranges::sort(scores);
  EXPECT_THAT(scores, ElementsAre(0, 0, 1, 1));
}

TEST_P(TreesTest, SendsNoReplyWithoutAnythingToDo) {
  AddTable("T", {{U"x", {1, 2, 3}}});
  Connection connection(address);
  connection.Write(MakeHeader(action::decisionTree, "T"));
  connection.Authenticate();
  Parms parameters{};
  FillColumn(parameters.targetVarName, U"x");
  parameters.nVarNames = 1;
  parameters.varNamesLength = 2;
  connection.Write(parameters);
  connection.WriteText({U"x\0", 2});
  EXPECT_THROW(connection.Read<char>(), ConnectionLost);
}

TEST_P(TreesTest, RefusesInvalidTrees) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {0, 0, 1, 1}}});
  TreeRequest request = Growing(U"y");
  request.inputs = {U"x"};
  const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
  ASSERT_THAT(nodes, SizeIs(3));
  const auto score = [&](auto change) {
    std::vector<ReceivedNode> sent = nodes;
    change(sent);
    TreeRequest scoring{.target = U"y", .nodes = sent};
    scoring.parameters.treeFlag = Parms::kScore;
    scoring.parameters.rowOutput = 1;
    return AskTree(address, {"T"}, scoring);
  };
  EXPECT_THAT(score([](auto&) {}).fits, ElementsAre(0, 0, 0, 0));
  const auto fail = [&](auto change) { return Failure([&] { score(change); }).status; };
  EXPECT_EQ(fail([](auto& sent) { sent[1].children = {0}, sent[1].record.children = 1; }),
            ZOLT_E_DTREE_DAMAGED);
  EXPECT_EQ(fail([](auto& sent) { sent[0].children = {1, 1}; }), ZOLT_E_DTREE_DAMAGED);
  EXPECT_EQ(fail([](auto& sent) { sent[0].children = {1, 77}; }), ZOLT_E_DTREE_DAMAGED);
  EXPECT_EQ(fail([](auto& sent) { sent[2].record.predictedLevel = 9; }), ZOLT_E_DTREE_DAMAGED);
  EXPECT_EQ(fail([](auto& sent) { FillField(sent[0].record.splitName, U"q"); }), ZOLT_E_VAR_NOT_FOUND);
  const auto predictIntervals = [](auto& sent) {
    sent[1].targets.clear(), sent[1].record.targetTextsLength = 0;
    sent[1].targetLower = sent[1].targetUpper = {0, 1}, sent[1].record.targetBins = 2;
  };
  EXPECT_EQ(fail(predictIntervals), ZOLT_E_DTREE_DAMAGED);
  AddTable("OTHER", {{U"x", {1}}});
  TreeRequest noModel{.target = U"y", .model = "OTHER"};
  noModel.parameters.treeFlag = Parms::kScore;
  EXPECT_EQ(Failure([&] { AskTree(address, {"T"}, noModel); }).status, ZOLT_E_MODEL_TABLE_LAYOUT);
  ExpectService();
}

TEST_P(TreesTest, RefusesInvalidSavedTrees) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {0, 0, 1, 1}}});
  TreeRequest request = Growing(U"y", Parms::kAsTable | Parms::kDontScore);
  request.inputs = {U"x"};
  const QJTable saved = AskRows(address, {.rows = {AskTree(address, {"T"}, request).model}});
  // `value` replaces the last node's value.
  const auto score = [&](const Text& name, double value) {
    std::vector<Column> columns;
    for (const QJTabColumn& column : saved.Columns()) {
      if (column.IsNumeric()) {
        columns.push_back({column.Name(), {column.Numbers().begin(), column.Numbers().end()}});
        if (column.Name() == name) columns.back().values.back() = value;
        continue;
      }
      columns.push_back({column.Name(), {}});
      for (std::size_t i = 0; i < saved.Rows(); ++i) columns.back().texts.emplace_back(column.TextAt(i));
    }
    AddTable("CHANGED", columns);
    TreeRequest scoring{.target = U"y", .model = "CHANGED"};
    scoring.parameters.treeFlag = Parms::kScore;
    const Status status =
        StatusOfRequest([&] { EXPECT_EQ(AskTree(address, {"T"}, scoring).score->scoreError, 0); });
    AskDrop(address, "CHANGED");
    return status;
  };
  EXPECT_TRUE(score(U"", 0).Ok());
  struct Change {
    std::string name;
    double value;
  };
  for (const auto& [name, value] : std::vector<Change>{{"_NumBranches_", -1},
                                                       {"_NumBranches_", 2},
                                                       {"_NumClassLevel_", 0},
                                                       {"_NumChild_", -1},
                                                       {"_VarType_", -1},
                                                       {"_TargetLevel_", kMissing},
                                                       {"_BL0_", -1},
                                                       {"_NameL0_", 999},
                                                       {"_MaxLevelNameL_", 0},
                                                       {"_Parent_", -2},
                                                       {"_Gain_", -0.5},
                                                       {"_NumObs_", -1},
                                                       {"_NodeID_", 0x7FFFFFFF}}) {
    EXPECT_EQ(score(FromAscii(name), value), ZOLT_E_MODEL_TABLE_LAYOUT) << name << ' ' << value;
  }
}

TEST_P(TreesTest, ForestsAreReproducibleAndBetterThanATree) {
  const auto add = [&](const std::string& table, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<Column> columns;
    for (const TextView name : {U"a", U"b", U"c", U"d", U"y"}) columns.push_back({name, {}});
    for (int i = 0; i < 4000; ++i) {
      double sum = 0;
      for (std::size_t column = 0; column < 4; ++column) {
        columns[column].values.push_back(static_cast<double>(random() % 1000));
        sum += columns[column].values.back();
      }
      columns[4].values.push_back(sum > 2000);
    }
    AddTable(table, columns);
  };
  add("T", 6);
  add("OTHER", 7);
  TreeRequest request{.target = U"y", .inputs = {U"a", U"b", U"c", U"d"}};
  request.parameters.bins = 16;
  request.parameters.maxLevel = 7;
  request.parameters.pruneThreshold = kMissing;
  request.forest.nTree = 40;
  request.forest.seed = 17;
  request.forest.flags = RandomForestOptions::kTreeInfo;
  const ForestReply forest = AskForest(address, {"T"}, request, true);
  ASSERT_THAT(forest.tables, SizeIs(3));
  const auto values = Numbers(forest.tables[0], U"Value");
  ASSERT_THAT(values, SizeIs(13));
  EXPECT_EQ(values[3], 40);
  EXPECT_LT(values[12], 0.13);
  const auto errors = Numbers(forest.tables[2], U"CumOOBErr");
  EXPECT_EQ(errors, Numbers(AskForest(address, {"T"}, request).tables[2], U"CumOOBErr"));
  request.forest.seed = 18;
  EXPECT_NE(errors, Numbers(AskForest(address, {"T"}, request).tables[2], U"CumOOBErr"));
  // Other clients get the same trees for the next seed, except for the last one.
  for (const bool areOurs : {false, true}) {
    const auto leavesOf = [&](double seed) {
      request.forest.seed = seed;
      const Selection rows{.table = "T", .asOtherClient = !areOurs};
      return Numbers(zolt::AskForest(address, rows, request).tables[2], U"NumLeaves");
    };
    const auto first = leavesOf(17), next = leavesOf(18);
    EXPECT_EQ(std::equal(first.begin() + 1, first.end(), next.begin()), !areOurs);
  }

  TreeRequest scoring{.target = U"y", .carried = {U"a", U"y"}, .model = forest.made};
  scoring.forest.flags = RandomForestOptions::kScore | RandomForestOptions::kTreeColumns;
  const Selection ofOther{.table = "T", .asOtherClient = true};  // whose votes aren't split
  const ForestReply report = zolt::AskForest(address, ofOther, scoring);
  const auto counts = Numbers(report.tables[0], U"Value");
  EXPECT_EQ(counts[1], 4000);
  TreeRequest single = Growing(U"y", Parms::kAsTable | Parms::kDontScore);
  single.inputs = request.inputs;
  single.parameters.bins = 16;
  single.parameters.maxLevel = 7;
  single.parameters.multiVar = 1;
  const std::string tree = AskTree(address, {"T"}, single).model;
  TreeRequest byTree{.target = U"y", .model = tree};
  byTree.parameters.treeFlag = Parms::kScore;
  const double alone = AskTree(address, {"OTHER"}, byTree).score->scoreError;
  EXPECT_LT(Numbers(AskForest(address, {"OTHER"}, scoring).tables[0], U"Value")[3], 0.75 * alone);
  const std::string scored = zolt::AskForest(address, ofOther, scoring, true).made;
  EXPECT_EQ(AskNumRows(address, {scored, U"_Status_ = 1"}), counts[2]);
  const QJTable rows = AskRows(address, {.rows = {scored}});
  for (std::size_t i = 0; i < rows.Rows(); i += 97) {
    double votes = 0;
    for (int number = 0; number < 40; ++number)
      votes += Numbers(rows, U"_Tree" + FromAscii(std::to_string(number)) + U'_')[i];
    EXPECT_EQ(Numbers(rows, U"_TargetLevel_")[i], votes > 20);
    EXPECT_EQ(Numbers(rows, U"_Vote_")[i], std::max(votes, 40 - votes));
  }
}

// A target that isn't declared numeric has a class for each of its values.
TEST_P(TreesTest, ForestsReportTheirErrorWithManyClasses) {
  Column x{U"x", {}}, y{U"y", {}};
  for (int i = 0; i < 20'000; ++i) {
    x.values.push_back(i);
    y.values.push_back(i % 2 == 0 ? 0 : i);
  }
  AddTable("T", {x, y});
  TreeRequest request{.target = U"y", .inputs = {U"x"}};
  request.parameters.pruneThreshold = kMissing;
  request.forest.nTree = 12;
  request.forest.seed = 1;
  request.forest.flags = RandomForestOptions::kTreeInfo;
  const auto errors = Numbers(AskForest(address, {"T"}, request).tables.back(), U"CumOOBErr");
  ASSERT_THAT(errors, SizeIs(12));
  EXPECT_NEAR(errors.back(), 0.5, 0.02);  // 0 is the best prediction everywhere
}

TEST_P(TreesTest, HandlesInvalidTargetIntervals) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {0, 0, 9, 9}}});
  TreeRequest request = Growing(U"y");
  request.inputs = {U"x"};
  request.parameters.targetVarBins = 3;
  TreeRequest scoring{.target = U"y", .nodes = AskTree(address, {"T"}, request).nodes};
  scoring.parameters.treeFlag = Parms::kScore;
  scoring.parameters.rowOutput = 1;
  const TreeReply scored = AskTree(address, {"T"}, scoring);
  EXPECT_THAT(scored.fits, ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(scored.lower, testing::UnorderedElementsAre(0, 0, 6, 6));
  EXPECT_THAT(scored.upper, testing::UnorderedElementsAre(3, 3, 9, 9));
  for (ReceivedNode& node : scoring.nodes) node.targetUpper = {-1e-9, -1e-9, -1e-9};
  EXPECT_THAT(AskTree(address, {"T"}, scoring).fits, SizeIs(4));
  for (ReceivedNode& node : scoring.nodes) node.targetLower = node.targetUpper = {kMissing, 3, kMissing};
  EXPECT_THAT(AskTree(address, {"T"}, scoring).fits, SizeIs(4));
}

TEST_P(TreesTest, HandlesTreesWithOnlyARoot) {
  AddTable("T", {{U"level", {}, {"a", "a", "a"}}, {U"x", {1, 2, 3}}, {U"y", {4, 4, 4}}});
  AddTable("OTHER", {{U"level", {}, {"a", "b", "a", "a"}}, {U"x", {1, 2, 3, 9}}, {U"y", {4, 4, 4, 6}}});
  for (const TextView target : {U"level", U"y"}) {
    const bool isNumber = target == U"y";
    TreeRequest request = Growing(target, isNumber ? std::uint32_t{Parms::kRegression} : 0);
    const std::vector<ReceivedNode> nodes = AskTree(address, {"T"}, request).nodes;
    ASSERT_THAT(nodes, SizeIs(1));
    request.parameters.treeFlag |= Parms::kAsTable | Parms::kDontScore;
    TreeRequest scoring{
        .target = Text(target), .carried = {U"x"}, .model = AskTree(address, {"T"}, request).model};
    scoring.parameters.treeFlag = Parms::kScore | Parms::kAsTable;
    const TreeReply scored = AskTree(address, {"OTHER"}, scoring);
    EXPECT_NEAR(scored.score->scoreError, isNumber ? 1 : 0.25, 1e-12);
    EXPECT_EQ(scored.score->depth, 1);
    EXPECT_EQ(AskNumRows(address, {scored.scored, isNumber ? U"_TargetMean_ = 4" : U"_TargetName_ = 'a'"}),
              4);
    EXPECT_EQ(AskNumRows(address, {scored.scored, U"_DT_Leafid_ = 0 and _NumNodes_ = 1 and _NodeList0_ = 0"}),
              4);

    request.parameters.treeFlag = isNumber ? std::uint32_t{Parms::kRegression} : 0;
    request.forest.nTree = 3;
    scoring.model = AskForest(address, {"T"}, request, true).made;
    scoring.parameters.treeFlag = 0;
    scoring.forest.flags = RandomForestOptions::kScore;
    const std::string made = AskForest(address, {"OTHER"}, scoring, true).made;
    EXPECT_EQ(AskNumRows(address, {made, isNumber ? U"_Vote_ = 4" : U"RF_level = 'a' and _Vote_ = 3"}), 4);
  }
}

// No number is below the edge of the lowest range.
TEST_P(TreesTest, PredictsFromTheLowestNumber) {
  constexpr double kLowest = -std::numeric_limits<double>::max();
  AddTable("T", {{U"x", {kLowest, kLowest, 1, 1}}, {U"y", {0, 0, 9, 9}}});
  TreeRequest request = Growing(U"y", Parms::kRegression | Parms::kAsTable | Parms::kDontScore);
  request.inputs = {U"x"};
  TreeRequest scoring{.target = U"y", .model = zolt::AskTree(address, {"T"}, request).model};
  scoring.parameters.treeFlag = Parms::kScore | Parms::kAsTable;
  const std::string scored = AskTree(address, {"T"}, scoring).scored;
  EXPECT_EQ(AskNumRows(address, {scored, U"_TargetMean_ = 0"}), 2);
  EXPECT_EQ(AskNumRows(address, {scored, U"_TargetMean_ = 9"}), 2);
}

TEST_P(TreesTest, HandlesEmptyTables) {
  AddTable("T",
           {{U"level", {}, {"a", "b"}}, {U"x", {1, 2}}, {U"y", {4, 5}}, {U"none", {kMissing, kMissing}}});
  struct Kind {
    TextView target;
    std::uint32_t flags;
    std::int32_t bins;
  };
  for (const auto& [target, flags, bins] :
       {Kind{U"level", 0, 0}, {U"y", 0, 0}, {U"y", 0, 4}, {U"y", Parms::kRegression, 0}}) {
    TreeRequest request = Growing(target, flags | Parms::kTables);
    request.parameters.targetVarBins = bins;
    request.scoreCode = QJPLIM_CODEGEN_PARMS{};
    const TreeReply tree = AskTree(address, {"T", U"x > 2"}, request);
    ASSERT_THAT(tree.nodes, SizeIs(1));
    EXPECT_EQ(tree.nodes[0].record.rows, 0);
    EXPECT_THAT(tree.tables, SizeIs(3));
    request.parameters.treeFlag = flags;
    request.forest.nTree = 2;
    EXPECT_THAT(AskForest(address, {"T", U"x > 2"}, request, true).tables, SizeIs(3));
    // Each row has a missing value, but all are scored.
    request.parameters.treeFlag =
        Parms::kGrow | Parms::kSkipMissing | Parms::kAsTable | Parms::kProbabilities | flags;
    EXPECT_EQ(AskTree(address, {"T"}, request).score->nRowsRead, 2);

    // A saved or returned tree has no information either.
    request.parameters.treeFlag = Parms::kGrow | Parms::kAsTable | Parms::kDontScore | flags;
    TreeRequest scoring{.target = Text(target), .model = AskTree(address, {"T", U"x > 2"}, request).model};
    scoring.parameters.treeFlag = Parms::kScore | Parms::kAsTable;
    const auto score = [&] { return AskRows(address, {.rows = {AskTree(address, {"T"}, scoring).scored}}); };
    const QJTable scored = score();
    ASSERT_EQ(scored.Rows(), 2u);
    EXPECT_EQ(scored.Columns()[0].Name(), bins > 0                      ? U"_TargetLowerbd_"
                                          : flags == Parms::kRegression ? U"_TargetMean_"
                                                                        : U"_TargetName_");
    scoring.model.clear();
    scoring.nodes = tree.nodes;
    EXPECT_EQ(RowLines(score()), RowLines(scored));

    request.parameters.treeFlag = flags;
    scoring = {.target = Text(target), .model = AskForest(address, {"T", U"x > 2"}, request, true).made};
    scoring.forest.flags = RandomForestOptions::kScore;
    const QJTable voted = AskRows(address, {.rows = {AskForest(address, {"T"}, scoring, true).made}});
    ASSERT_EQ(voted.Rows(), 2u);
    EXPECT_EQ(voted.Columns()[0].Name(), bins > 0                      ? U"_TargetLowerbd_"
                                         : flags == Parms::kRegression ? U"_Vote_Min_"
                                                                       : U"RF_" + Text(target));
  }
}

// Each row has a unique value, which shows whether a tree was trained with it. With the same seed, trees for
// another target are trained with the same rows.
TEST_P(TreesTest, EstimatesErrorsFromOutOfBagRows) {
  constexpr std::size_t kRows = 60, kTrees = 7;
  std::mt19937 random(11);
  Column x{U"x", {}}, y{U"y", {}}, c{U"c", {}};
  for (std::size_t i = 0; i < kRows; ++i) {
    x.values.push_back(static_cast<double>(i));
    y.values.push_back(static_cast<double>(i));
    c.values.push_back(static_cast<double>(i / 4 % 2 == 0 || random() % 4 == 0));
  }
  std::ranges::shuffle(y.values, random);
  AddTable("T", {x, y, c});
  std::vector<std::vector<bool>> knows(kTrees, std::vector<bool>(kRows));
  for (const auto& [target, areOurs] :
       std::vector<std::pair<TextView, bool>>{{U"y", false}, {U"c", false}, {U"y", true}, {U"c", true}}) {
    const bool isNumber = target == U"y";
    TreeRequest request{.target = Text(target), .inputs = {U"x"}};
    request.parameters.treeFlag = isNumber ? std::uint32_t{Parms::kRegression} : 0;
    request.parameters.bins = kRows;
    request.parameters.maxLevel = kRows;
    request.parameters.pruneThreshold = kMissing;
    request.forest.nTree = kTrees;
    request.forest.seed = 3;
    request.forest.flags = RandomForestOptions::kTreeInfo;
    const ForestReply forest =
        zolt::AskForest(address, {.table = "T", .asOtherClient = !areOurs}, request, true);
    TreeRequest scoring{.target = Text(target), .carried = {U"x"}, .model = forest.made};
    scoring.forest.flags = RandomForestOptions::kScore | RandomForestOptions::kTreeColumns;
    const QJTable scored = AskRows(address, {.rows = {AskForest(address, {"T"}, scoring, true).made}});
    const std::vector<double> rows = Numbers(scored, U"x");
    ASSERT_THAT(rows, SizeIs(kRows));

    // Mean squared errors, or rates of correct predictions.
    std::vector<double> sums(kRows), counts(kRows), found;
    for (std::size_t tree = 0; tree < kTrees; ++tree) {
      const auto answers = Numbers(scored, U"_Tree" + FromAscii(std::to_string(tree)) + U'_');
      double sum = 0;
      for (std::size_t i = 0; i < kRows; ++i) {
        const auto row = static_cast<std::size_t>(rows[i]);
        if (isNumber) knows[tree][row] = std::abs(answers[i] - y.values[row]) < 1e-6;
        if (!knows[tree][row]) sums[row] += answers[i], ++counts[row];
        if (counts[row] == 0) continue;
        const double mean = sums[row] / counts[row];
        sum +=
            isNumber ? (mean - y.values[row]) * (mean - y.values[row]) : (mean > 0.5) == (c.values[row] == 1);
      }
      found.push_back(sum /
                      static_cast<double>(kRows - static_cast<std::size_t>(std::ranges::count(counts, 0))));
    }
    const auto errors = Numbers(forest.tables[2], U"CumOOBErr");
    ASSERT_THAT(errors, SizeIs(kTrees));
    for (std::size_t tree = 0; tree < kTrees; ++tree) {
      EXPECT_NEAR(errors[tree], isNumber ? std::sqrt(found[tree]) : 1 - found[tree], 1e-6) << tree;
    }
  }
}

TEST_P(TreesTest, ScoringIsIndependentOfTheDistribution) {
  const Flowers flowers(3, 3000, false);
  std::vector<double> id(flowers.size.size());
  std::iota(id.begin(), id.end(), 0);
  const ServerProgram alone;
  std::map<double, double> leaves[2];
  for (std::map<double, double>& ofServer : leaves) {
    const ServerAddress server = &ofServer == leaves ? address : alone.Address();
    Upload(server, "T",
           TestRows({{U"colour", {}, flowers.colour},
                     {U"flower", {}, flowers.kind},
                     {U"size", flowers.size},
                     {U"weight", flowers.weight},
                     {U"id", id}}));
    TreeRequest request = Growing(U"flower", Parms::kAsTable);
    request.inputs = {U"colour", U"size", U"weight"};
    request.carried = {U"id"};
    request.parameters.bins = 20;
    request.parameters.multiVar = 1;
    const QJTable scored = AskRows(server, {.rows = {AskTree(server, {"T"}, request).scored}});
    const auto ids = Numbers(scored, U"id"), found = Numbers(scored, U"_DT_Leafid_");
    for (std::size_t i = 0; i < ids.size(); ++i) ofServer[ids[i]] = found[i];
  }
  EXPECT_THAT(leaves[0], SizeIs(3000));
  EXPECT_EQ(leaves[0], leaves[1]);
}

// There are so many counters that each process evaluates some of the columns, or some trees of a forest.
TEST_P(TreesTest, TrainingIsIndependentOfTheDistribution) {
  std::mt19937 random(4);
  std::vector<Column> columns{{U"y", {}}, {U"code", {}, {}}};
  for (const TextView name : {U"a", U"b", U"c", U"d", U"e", U"f", U"g", U"h", U"i", U"j", U"k", U"l"}) {
    columns.push_back({name, {}});
  }
  TreeRequest request{.target = U"y", .nominal = {U"a", U"b"}};
  for (int row = 0; row < 3000; ++row) {
    double sum = 0;
    for (std::size_t i = 2; i < columns.size(); ++i) {
      columns[i].values.push_back(static_cast<double>(random() % (i < 4 ? 30 : 500)));
      if (i % 3 == 0) sum += columns[i].values.back() / 100;
    }
    const std::uint32_t code = random() % 1300;
    columns[1].texts.push_back(std::to_string(code));
    columns[0].values.push_back(std::floor(sum / 3) + code % 2);
  }
  AddTable("T", columns);
  const ServerProgram alone;
  Upload(alone.Address(), "T", TestRows(columns));
  request.parameters.bins = 20;
  request.parameters.multiVar = 1;
  request.parameters.maxLevel = 6;
  request.forest.flags = RandomForestOptions::kTreeInfo;
  request.forest.nTree = 4;
  request.forest.seed = 3;
  for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{Parms::kRegression}}) {
    for (std::int32_t hasNodeBins = flags == 0; hasNodeBins >= 0; --hasNodeBins) {
      std::vector<std::vector<double>> found;
      for (const ServerAddress& server : {address, alone.Address()}) {
        std::vector<double>& numbers = found.emplace_back();
        request.parameters.perNodeBins = hasNodeBins;
        request.parameters.treeFlag = Parms::kGrow | flags;
        for (const ReceivedNode& node : AskTree(server, {"T"}, request).nodes) {
          numbers.insert(numbers.end(), {node.record.gain, node.record.mean, double(node.record.rows),
                                         double(node.record.splitVariable)});
          for (const auto* const list : {&node.lower, &node.upper, &node.shares}) {
            numbers.insert(numbers.end(), list->begin(), list->end());
          }
          numbers.insert(numbers.end(), node.levels.begin(), node.levels.end());
        }
        request.parameters.treeFlag = flags;
        for (const QJTable& table : AskForest(server, {"T"}, request).tables) {
          for (const QJTabColumn& column : table.Columns()) {
            numbers.insert(numbers.end(), column.Numbers().begin(), column.Numbers().end());
          }
        }
      }
      ASSERT_EQ(found[0].size(), found[1].size());
      EXPECT_GT(found[0].size(), 1000);
      for (std::size_t i = 0; i < found[0].size(); ++i) {
        ASSERT_NEAR(found[0][i], found[1][i], 1e-9 * std::abs(found[1][i])) << flags << ' ' << i;
      }
    }
  }
}

// Includes duplicate rows, enough for their draws to be split into several steps.
TEST_P(TreesTest, ForestsAreTheSameOnAnyNumberOfProcesses) {
  std::mt19937 random(13);
  Column a{U"a", {}}, b{U"b", {}}, y{U"y", {}};
  for (int i = 0; i < 70'000; ++i) {
    a.values.push_back(static_cast<double>(random() % 20));
    b.values.push_back(static_cast<double>(random() % 1000));
    y.values.push_back(std::floor(a.values.back() / 4 + b.values.back() / 250) + random() % 2);
  }
  const ServerProgram alone;
  for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{Parms::kRegression}}) {
    std::vector<double> found[2];
    for (std::vector<double>& ofServer : found) {
      const ServerAddress server = &ofServer == found ? address : alone.Address();
      if (flags == 0) Upload(server, "T", TestRows({a, b, y}));
      TreeRequest request{.target = U"y", .inputs = {U"a", U"b"}, .nominal = {U"a"}};
      request.parameters.treeFlag = flags;
      request.parameters.bins = 10;
      request.forest.nTree = 3;
      request.forest.seed = 21;
      request.forest.flags = RandomForestOptions::kTreeInfo;
      for (const QJTable& table : AskForest(server, {"T"}, request).tables) {
        for (const QJTabColumn& column : table.Columns()) {
          ofServer.insert(ofServer.end(), column.Numbers().begin(), column.Numbers().end());
        }
      }
    }
    ASSERT_EQ(found[0].size(), found[1].size());
    for (std::size_t i = 0; i < found[0].size(); ++i) {
      EXPECT_NEAR(found[0][i], found[1][i], 1e-12 * std::abs(found[1][i])) << flags << ' ' << i;
    }
  }
}

// Columns with differently shaped distributions, and a class that depends on some of them.
struct ShapedNumbers {
  std::vector<TestColumn> columns{
      {U"equal", {}}, {U"skewed", {}}, {U"whole", {}}, {U"often", {}}, {U"far", {}}};
  TestColumn target{U"class", {}, {}};

  explicit ShapedNumbers(std::size_t rows) {
    std::mt19937 random(17);
    std::uniform_real_distribution<double> share;
    for (std::size_t i = 0; i < rows; ++i) {
      const double u = share(random);
      columns[0].values.push_back(u);
      columns[1].values.push_back(std::exp(20 * share(random)));
      columns[2].values.push_back(static_cast<double>(random() % 90));
      columns[3].values.push_back(share(random) < 0.7 ? 0 : share(random));  // mostly the same value
      columns[4].values.push_back(i == 5 ? 5e8 : 1 + share(random));         // with one outlier
      const int level = (columns[1].values[i] > 1e5) + 2 * (columns[3].values[i] > 0);
      target.texts.push_back(std::to_string(random() % 3 == 0 ? random() % 4 : static_cast<unsigned>(level)));
    }
  }
};

double EntropyOf(const std::map<std::string, double>& classes, double rows) {
  double bits = 0;
  for (const auto& [level, count] : classes) bits -= count / rows * std::log2(count / rows);
  return bits;
}

// Returns the information gain of the best cut of a column.
double BestCut(const TestColumn& column, const TestColumn& target, std::vector<std::size_t> rows) {
  std::ranges::sort(rows, {}, [&](std::size_t row) { return column.values[row]; });
  std::map<std::string, double> below, above;
  for (const std::size_t row : rows) ++above[target.texts[row]];
  const auto all = static_cast<double>(rows.size());
  const double before = EntropyOf(above, all);
  double best = 0;
  for (std::size_t i = 1; i < rows.size(); ++i) {
    const std::string& level = target.texts[rows[i - 1]];
    ++below[level];
    if (--above[level] == 0) above.erase(level);
    if (column.values[rows[i]] == column.values[rows[i - 1]]) continue;
    const auto count = static_cast<double>(i);
    best = std::max(
        best,
        before - (count * EntropyOf(below, count) + (all - count) * EntropyOf(above, all - count)) / all);
  }
  return best;
}

// With as many bins as values, each node must find the best of all cuts. The tree has so many nodes that most
// of their bins are empty.
TEST_P(TreesTest, OurClientGetsTheBestCuts) {
  ShapedNumbers numbers(900);
  std::vector<Column> columns = numbers.columns;
  // Missing values, which count as the lowest ones, tell the class of some rows.
  for (std::size_t i = 0; i < numbers.target.texts.size(); i += 2) {
    if (numbers.target.texts[i] != "0") continue;
    columns[3].values[i] = kMissing;
    numbers.columns[3].values[i] = std::numeric_limits<double>::lowest();
  }
  columns.push_back(numbers.target);
  AddTable("T", columns);
  TreeRequest request = Growing(U"class", Parms::kTryAll | Parms::kByGain | Parms::kSeparateMissing);
  request.parameters.bins = 1000;
  request.parameters.multiVar = 1;
  request.parameters.maxLevel = 40;
  const std::vector<ReceivedNode> nodes = zolt::AskTree(address, {"T"}, request).nodes;
  EXPECT_GT(nodes.size(), 300);
  std::vector<std::vector<std::size_t>> rows(nodes.size());
  rows[0].resize(numbers.target.texts.size());
  std::iota(rows[0].begin(), rows[0].end(), 0);
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const QJPLIM_DTREE_SUMMARY& record = nodes[i].record;
    ASSERT_EQ(std::ssize(rows[i]), record.rows);
    double best = 0;
    for (const Column& column : numbers.columns) {
      best = std::max(best, BestCut(column, numbers.target, rows[i]));
    }
    ASSERT_NEAR(record.gain, best, 1e-9) << i;
    if (nodes[i].children.empty()) continue;
    ASSERT_THAT(nodes[i].children, SizeIs(2));
    auto low = static_cast<std::size_t>(nodes[i].children[0]), high = low + 1;
    if (nodes[low].lower[0] > nodes[high].lower[0]) std::swap(low, high);
    ASSERT_THAT(nodes[low].lower, SizeIs(1));
    EXPECT_EQ(nodes[low].upper[0], nodes[high].lower[0]);
    const auto column = std::ranges::find(numbers.columns, FieldText(record.splitName), &Column::name);
    for (const std::size_t row : rows[i]) {
      rows[column->values[row] < nodes[high].lower[0] ? low : high].push_back(row);
    }
  }
}

// Clients that don't know the interval of missing values would print its limits.
TEST_P(TreesTest, SeparatesMissingNumbersIfAsked) {
  Column x{U"x", {}}, y{U"y", {}, {}};
  for (int i = 0; i < 60; ++i) {
    x.values.push_back(i % 3 == 0 ? kMissing : i % 3);
    y.texts.push_back(i % 3 == 0 ? "left" : "stayed");
  }
  AddTable("T", {x, y});
  TreeRequest request = Growing(U"y", Parms::kTryAll | Parms::kByGain);
  request.parameters.bins = 20;
  const std::vector<ReceivedNode> before = zolt::AskTree(address, {"T"}, request).nodes;
  ASSERT_THAT(before, SizeIs(3));
  EXPECT_EQ(std::min(before[1].lower[0], before[2].lower[0]), 1);
  request.parameters.treeFlag |= Parms::kSeparateMissing;
  const std::vector<ReceivedNode> nodes = zolt::AskTree(address, {"T"}, request).nodes;
  ASSERT_THAT(nodes, SizeIs(3));
  EXPECT_EQ(std::max(nodes[1].record.rows, nodes[2].record.rows), 40);
  EXPECT_EQ(nodes[1].shares[0] + nodes[2].shares[0], 2);
}

// Few bins must suffice for columns with mostly equal values or an outlier.
TEST_P(TreesTest, OurClientGetsGoodCutsOfSkewedColumns) {
  const ShapedNumbers numbers(20'000);
  std::vector<Column> columns = numbers.columns;
  columns.push_back(numbers.target);
  AddTable("T", columns);
  TreeRequest request = Growing(U"class", Parms::kTryAll | Parms::kByGain);
  request.inputs = {U"skewed", U"often"};
  request.parameters.bins = 20;
  request.parameters.maxLevel = 3;
  request.parameters.multiVar = 1;
  const auto wrong = [](const TreeReply& tree) {
    double sum = 0;
    for (const ReceivedNode& node : tree.nodes) {
      if (node.children.empty()) sum += node.record.rows * (1 - *std::ranges::max_element(node.shares));
    }
    return sum / tree.nodes[0].record.rows;
  };
  const TreeReply ours = zolt::AskTree(address, {"T"}, request);
  EXPECT_LT(wrong(ours), 0.27);  // a quarter of the classes is random
  EXPECT_GT(wrong(AskTree(address, {"T"}, request)), 0.35);
}

// The processes count and evaluate deep trees together.
TEST_P(TreesTest, OurForestsAreTheSameOnAnyNumberOfProcesses) {
  const ShapedNumbers numbers(20'000);
  std::vector<Column> columns = numbers.columns;
  columns.push_back(numbers.target);
  for (const auto& [name, texts] : {std::pair{U"shop", 40}, {U"street", 1200}}) {
    Column& column = columns.emplace_back(Column{name, {}});
    int i = 0;
    for (const double value : numbers.columns[0].values) {
      column.texts.push_back("text " + std::to_string(static_cast<int>(texts * value) + ++i % (texts / 2)));
    }
  }
  const ServerProgram alone;
  std::vector<double> found[2];
  for (std::vector<double>& ofServer : found) {
    const ServerAddress server = &ofServer == found ? address : alone.Address();
    Upload(server, "T", TestRows(columns));
    for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{Parms::kRegression}}) {
      TreeRequest request{.target = flags == 0 ? U"class" : U"equal"};
      request.parameters.treeFlag = flags | Parms::kTryAll | Parms::kByGain;
      request.parameters.bins = 255;
      request.parameters.maxLevel = 30;
      request.forest.nTree = 3;
      request.forest.seed = 21;
      request.forest.flags = RandomForestOptions::kTreeInfo;
      for (const QJTable& table : zolt::AskForest(server, {"T"}, request).tables) {
        for (const QJTabColumn& column : table.Columns()) {
          ofServer.insert(ofServer.end(), column.Numbers().begin(), column.Numbers().end());
        }
      }
    }
  }
  ASSERT_EQ(found[0].size(), found[1].size());
  for (std::size_t i = 0; i < found[0].size(); ++i) {
    EXPECT_NEAR(found[0][i], found[1][i], 1e-9 * std::abs(found[1][i])) << i;
  }
}

void ExpectSame(const QJTable& found, const QJTable& expected) {
  ASSERT_EQ(found.Rows(), expected.Rows());
  ASSERT_EQ(found.Columns().size(), expected.Columns().size());
  for (std::size_t column = 0; column < found.Columns().size(); ++column) {
    const QJTabColumn &mine = found.Columns()[column], &other = expected.Columns()[column];
    ASSERT_EQ(mine.Name(), other.Name());
    for (std::size_t row = 0; row < found.Rows(); ++row) {
      if (!mine.IsNumeric()) {
        ASSERT_EQ(mine.TextAt(row), other.TextAt(row)) << ToUtf8(mine.Name()) << ' ' << row;
      } else if (!IsMissing(mine.Numbers()[row]) || !IsMissing(other.Numbers()[row])) {
        const double number = other.Numbers()[row];
        ASSERT_NEAR(mine.Numbers()[row], number, 1e-9 * std::max(std::abs(number), 1.0))
            << ToUtf8(mine.Name()) << ' ' << row;
      }
    }
  }
}

// Each process grows and saves some of the trees, unless there are too few.
TEST_P(TreesTest, SavedForestsAreTheSameOnAnyNumberOfProcesses) {
  const ShapedNumbers numbers(2000);
  std::vector<Column> columns = numbers.columns;
  columns.push_back(numbers.target);
  Column id{U"id", {}}, street{U"street", {}, {}};
  for (int i = 0; i < 2000; ++i) {
    id.values.push_back(i);
    street.texts.push_back("street " + std::to_string(i * 7 % 300));
  }
  columns.push_back(id);
  columns.push_back(street);
  AddTable("T", columns);
  const ServerProgram alone;
  Upload(alone.Address(), "T", TestRows(columns));
  struct Case {
    TextView target;
    std::int32_t trees;
    Text where{};
    bool isOurs = true, isWeighted = false, usesAllRows = false;
  };
  for (const Case& each : {Case{U"class", 9},
                           {U"class", 3, U"id >= 500", true, true},
                           {U"class", 5, {}, false},
                           {U"equal", 9, {}, false},
                           {U"equal", 9},
                           {U"equal", 5, {}, true, false, true},
                           {U"equal", 1},
                           {U"class", 6, U"id < 3"},
                           {U"equal", 6, U"id = 1999"},
                           {U"equal", 2, U"id < 0"}}) {
    SCOPED_TRACE(ToUtf8(each.target) + ' ' + std::to_string(each.trees) + ' ' + ToUtf8(each.where));
    const bool isNumber = each.target == U"equal";
    TreeRequest request{.target = Text(each.target), .inputs = {U"skewed", U"whole", U"often", U"street"}};
    request.parameters.treeFlag =
        Parms::kTryAll | Parms::kByGain | (isNumber ? std::uint32_t{Parms::kRegression} : 0);
    request.parameters.bins = 255;
    request.parameters.maxLevel = 100;
    request.forest.nTree = each.trees;
    request.forest.seed = 5;
    request.forest.flags = RandomForestOptions::kTreeInfo;
    if (each.usesAllRows) request.forest.flags |= RandomForestOptions::kAllRows;
    if (each.isWeighted) request.weights = {{"1", 3}, {"2", 2}};
    std::vector<QJTable> found[2];
    for (std::vector<QJTable>& tables : found) {
      const ServerAddress& server = &tables == found ? address : alone.Address();
      const Selection rows{.table = "T", .where = each.where, .asOtherClient = !each.isOurs};
      const ForestReply forest = zolt::AskForest(server, rows, request, true);
      tables = forest.tables;
      tables.push_back(AskRows(server, {.rows = {forest.made}, .order = {{U"_TreeID_"}, {U"_NodeID_"}}}));
    }
    ASSERT_EQ(found[0].size(), found[1].size());
    for (std::size_t i = 0; i < found[0].size(); ++i) ExpectSame(found[0][i], found[1][i]);
  }
}

// Each value of the input has rows with different targets.
TEST_P(TreesTest, ForestsKeepLeavesThatNoColumnCanSplit) {
  constexpr int kLeaves = 64;
  Column x{U"x", {}}, y{U"y", {}};
  for (int i = 0; i < 4 * kLeaves; ++i) {
    x.values.push_back(i % kLeaves);
    y.values.push_back(10 * (i % kLeaves) + i / kLeaves);
  }
  AddTable("T", {x, y});
  TreeRequest request{.target = U"y"};
  request.parameters.treeFlag = Parms::kRegression | Parms::kTryAll | Parms::kByGain;
  request.parameters.bins = 255;
  request.parameters.maxLevel = 100;
  request.forest.nTree = 2;
  request.forest.flags = RandomForestOptions::kAllRows | RandomForestOptions::kTreeInfo;
  const QJTable trees = zolt::AskForest(address, {"T"}, request).tables.back();
  EXPECT_THAT(Numbers(trees, U"NumLeaves"), ElementsAre(kLeaves, kLeaves));
}

TEST_P(TreesTest, AcceptsAnySeed) {
  std::vector<Column> columns{{U"a", {}}, {U"b", {}}, {U"c", {}}, {U"d", {}}, {U"y", {}}};
  std::mt19937 random(2);
  for (int i = 0; i < 300; ++i) {
    for (Column& column : columns) column.values.push_back(static_cast<double>(random() % 8));
  }
  AddTable("T", columns);
  TreeRequest request{.target = U"y", .inputs = {U"a", U"b", U"c", U"d"}, .nominal = {U"a"}};
  request.forest.nTree = 4;
  for (const double seed : {-2.0, 0.0, kMissing, 1.0, 17.0, 1e300}) {
    request.forest.seed = seed;
    const std::vector<QJTable> tables = AskForest(address, {"T"}, request).tables;
    ASSERT_THAT(tables, SizeIs(2));
    ASSERT_EQ(tables[0].Columns()[1].TextAt(6), "Random seed");
    EXPECT_EQ(Numbers(tables[0], U"Value")[6], seed > 0 ? seed : 0);  // no valid seed given
  }
}

// Rows to be scored may lack the target column.
TEST_P(TreesTest, ScoresRowsWithoutTheTarget) {
  std::vector<Column> columns{{U"a", {}}, {U"b", {}}, {U"kind", {}, {}}, {U"y", {}}};
  for (int i = 0; i < 200; ++i) {
    columns[0].values.push_back(i % 17);
    columns[1].values.push_back(i % 5);
    columns[2].texts.push_back(i % 17 > 8 ? "high" : i % 5 > 2 ? "middle" : "low");
    columns[3].values.push_back(i % 17 + 3 * (i % 5));
  }
  AddTable("T", columns);
  AddTable("NEW", {columns[0], columns[1]});
  for (const TextView target : {U"kind", U"y"}) {
    const bool isNumber = target == U"y";
    const std::uint32_t kind = isNumber ? Parms::kRegression : 0U;
    TreeRequest request = Growing(target, Parms::kAsTable | Parms::kDontScore | kind);
    request.inputs = {U"a", U"b"};
    TreeRequest scoring{
        .target = {}, .carried = {U"a", U"b"}, .model = AskTree(address, {"T"}, request).model};
    scoring.parameters.treeFlag = Parms::kScore | Parms::kAsTable;
    const auto rows = [&](const std::string& made, TextView column) {
      const QJTable all = AskRows(address, {{made}, {Text(column)}, 0, 200, {{U"a"}, {U"b"}}});
      std::vector<std::string> found;
      for (std::size_t i = 0; i < all.Rows(); ++i) {
        found.push_back(isNumber ? std::to_string(all.Columns()[0].Numbers()[i])
                                 : std::string(all.Columns()[0].TextAt(i)));
      }
      return found;
    };
    const TextView ofTree = isNumber ? U"_TargetMean_" : U"_TargetName_";
    const TreeReply known = AskTree(address, {"T"}, scoring), fresh = AskTree(address, {"NEW"}, scoring);
    EXPECT_EQ(rows(fresh.scored, ofTree), rows(known.scored, ofTree));
    EXPECT_EQ(fresh.score->scoreError, -1);
    EXPECT_EQ(fresh.score->nRowsScored, isNumber ? 0 : 200);

    request.parameters.treeFlag = kind;
    request.forest.nTree = 5;
    scoring.model = AskForest(address, {"T"}, request, true).made;
    scoring.parameters.treeFlag = 0;
    scoring.forest.flags = RandomForestOptions::kScore;
    const TextView ofForest = isNumber ? U"_Vote_" : U"RF_kind";
    EXPECT_EQ(rows(AskForest(address, {"NEW"}, scoring, true).made, ofForest),
              rows(AskForest(address, {"T"}, scoring, true).made, ofForest));
  }
}

// The best division separates a and b from c and d, which doesn't follow the shares of x, the most frequent
// class.
TEST_P(TreesTest, ForestsOfOtherClientsTryAllDivisionsOfTexts) {
  std::vector<Column> columns{{U"text", {}}, {U"class", {}}};
  const std::pair<const char*, std::string> rows[] = {
      {"a", "xxxxyyyyy"}, {"b", "xxyyyyyyy"}, {"c", "xxxzzzzzz"}, {"d", "xxxxxzzzz"}};
  for (const auto& [text, classes] : rows) {
    for (const char each : classes) {
      columns[0].texts.emplace_back(text);
      columns[1].texts.emplace_back(1, each);
    }
  }
  AddTable("T", columns);
  TreeRequest request{.target = U"class"};
  request.parameters.treeFlag = Parms::kTryAll | Parms::kByGain;
  request.parameters.maxLevel = 2;
  request.forest.nTree = 1;
  request.forest.flags = RandomForestOptions::kAllRows;
  const std::string forest = AskForest(address, {"T"}, request, true).made;
  const auto entropy = [](std::vector<double> counts) {
    double sum = 0, bits = 0;
    for (const double count : counts) sum += count;
    for (const double count : counts) bits -= count * std::log2(count / sum);
    return bits;
  };
  const double best = (entropy({14, 12, 10}) - entropy({6, 12}) - entropy({8, 10})) / 36;
  EXPECT_THAT(Numbers(AskRows(address, {.rows = {forest, U"_NodeID_ = 0"}}), U"_Gain_"),
              ElementsAre(testing::DoubleNear(best, 1e-12)));
}

// The target depends on the text alone, also if that is missing, or on x alone. New rows show whether the
// trees distinguish both from chance.
TEST_P(TreesTest, OurClientCanUseColumnsWithManyTexts) {
  constexpr int kRows = 3000;
  struct Case {
    unsigned texts;
    bool dependsOnText, isNumber, isForest;
    double mostErrors;  // share of new rows, or the root mean squared error of a tree for numbers
  };
  for (const auto& [texts, dependsOnText, isNumber, isForest, mostErrors] :
       {Case{600, true, false, true, 0.05}, Case{900, true, true, true, 0.02},
        Case{600, true, false, false, 0.05}, Case{1100, true, false, false, 0.1},
        Case{1100, true, true, false, 0.2}, Case{1100, false, false, true, 0.01},
        Case{1100, false, true, false, 0.05}}) {
    SCOPED_TRACE(std::to_string(texts) + ' ' + std::to_string(dependsOnText) + std::to_string(isNumber) +
                 std::to_string(isForest));
    for (const char* const table : {"T", "NEW"}) {
      std::mt19937 random(*table);
      std::vector<Column> columns{{U"shop", {}, {}}, {U"x", {}}, {U"other", {}}, {U"y", {}}};
      for (int i = 0; i < kRows; ++i) {
        const unsigned shop = random() % texts;
        columns[0].texts.push_back(shop == 0 ? "" : "shop " + std::to_string(shop));
        columns[1].values.push_back(random() % 1000);
        columns[2].values.push_back(random() % 1000);
        const bool isHigh = dependsOnText ? shop % 2 == 0 : columns[1].values.back() >= 500;
        columns[3].values.push_back(isHigh);
      }
      AddTable(table, columns);
    }
    TreeRequest request{.target = U"y", .inputs = {U"shop", U"x", U"other"}};
    request.parameters.treeFlag =
        Parms::kTryAll | Parms::kByGain | (isNumber ? std::uint32_t{Parms::kRegression} : 0);
    request.parameters.bins = 255;
    request.parameters.multiVar = 1;
    request.parameters.maxLevel = isForest ? 100 : 6;
    request.parameters.pruneThreshold = kMissing;
    request.forest.nTree = 20;
    request.forest.m = isNumber ? 3 : 1;
    request.forest.seed = 1;
    TreeRequest scoring{.target = U"y"};
    double errors;
    if (isForest) {
      scoring.model = zolt::AskForest(address, {"T"}, request, true).made;
      scoring.carried = {U"y"};
      scoring.forest.flags = RandomForestOptions::kScore;
      const std::string scored = zolt::AskForest(address, {"NEW"}, scoring, true).made;
      const Text wrong = isNumber ? U"abs(_Vote_ - y) > 0.5" : U"_Status_ = 1";
      errors = static_cast<double>(AskNumRows(address, {scored, wrong})) / kRows;
    } else {
      request.parameters.treeFlag |= Parms::kGrow | Parms::kAsTable | Parms::kDontScore;
      scoring.model = zolt::AskTree(address, {"T"}, request).model;
      scoring.parameters.treeFlag = Parms::kScore;
      errors = zolt::AskTree(address, {"NEW"}, scoring).score->scoreError;
    }
    EXPECT_LT(errors, mostErrors);
    AskDrop(address, "T");
    AskDrop(address, "NEW");
  }
}

// Each text value has five columns in the table of a forest, but most nodes use few of them.
TEST_P(TreesTest, ForestsWithManyTextsNeedLittleMemory) {
  const TreeRequest request = AddTowns(3200, 200);
  const std::vector<pid_t> processes = ProcessIds();
  const std::vector<MemoryPeak> peaks(processes.begin(), processes.end());
  const std::string model = zolt::AskForest(address, {"T"}, request, true).made;
  TreeRequest scoring{.target = U"y", .carried = {U"y"}, .model = model};
  scoring.forest.flags = RandomForestOptions::kScore;
  const std::string scored = zolt::AskForest(address, {"T"}, scoring, true).made;
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), std::int64_t{100} << 20);
  const std::int64_t plain = AskNumRows(address, {model}) * AskTable(address, model).info.columns * 8;
  EXPECT_GT(plain, std::int64_t{150} << 20);
  EXPECT_LT(AskNumRows(address, {scored, U"abs(_Vote_ - y) > 100"}), 100);
}

TEST_P(TreesTest, OutOfBagErrorsWithManyTextsNeedLittleMemory) {
  TreeRequest request = AddTowns(5000, 3000);
  request.parameters.treeFlag = Parms::kRegression | Parms::kByGain;
  const std::vector<pid_t> processes = ProcessIds();
  const std::vector<MemoryPeak> peaks(processes.begin(), processes.end());
  const QJTable errors = zolt::AskForest(address, {"T"}, request).tables.front();
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), std::int64_t{100} << 20);
  EXPECT_LT(Numbers(errors, U"Value").back(), 100);
}

// Separate counts for many parts of the rows would need more memory than the rows.
TEST_P(TreesTest, TreesOfFewRowsNeedLittleMemory) {
  TreeRequest request{.target = U"y"};
  for (int i = 0; i < 300; ++i) request.inputs.push_back(U"x" + FromAscii(std::to_string(i)));
  std::vector<Column> columns{{U"y", {}}};
  for (const Text& name : request.inputs) columns.push_back({name, {}});
  std::minstd_rand random(1);
  for (int row = 0; row < 1000; ++row) {
    for (Column& column : columns) column.values.push_back(random() % 1000 / 8.);
    columns[0].values.back() += columns[1].values.back();
  }
  AddTable("T", columns);
  request.parameters.treeFlag = Parms::kGrow | Parms::kRegression | Parms::kByGain;
  request.parameters.bins = 255;
  request.parameters.maxLevel = 6;
  const std::vector<pid_t> processes = ProcessIds();
  const std::vector<MemoryPeak> peaks(processes.begin(), processes.end());
  EXPECT_GT(zolt::AskTree(address, {"T"}, request).nodes.size(), 20);
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), std::int64_t{50} << 20);
}

// Other clients can exclude missing values: then the trees from the first one that needs such a value on have
// no prediction.
TEST_P(TreesTest, ForestsStopAtMissingValues) {
  std::vector<Column> columns{{U"a", {}}, {U"b", {}}, {U"y", {}}};
  for (int i = 0; i < 64; ++i) {
    columns[0].values.push_back(i % 8);
    columns[1].values.push_back(i / 8);
    columns[2].values.push_back(i % 8 > 3 && i / 8 > 3);
  }
  AddTable("T", columns);
  AddTable("NEW", {{U"a", {1, kMissing, 1}}, {U"b", {1, 1, kMissing}}, {U"y", {0, 0, 0}}});
  TreeRequest request{.target = U"y", .inputs = {U"a", U"b"}};
  request.parameters.maxLevel = 2;  // a single split, by a random column
  request.forest.nTree = 12;
  request.forest.m = 1;
  request.forest.seed = 5;
  TreeRequest scoring{.target = U"y", .model = AskForest(address, {"T"}, request, true).made};
  scoring.parameters.treeFlag = Parms::kSkipMissing;
  scoring.forest.flags = RandomForestOptions::kScore | RandomForestOptions::kTreeColumns;
  const QJTable rows = AskRows(address, {.rows = {AskForest(address, {"NEW"}, scoring, true).made}});
  std::vector<int> predictions;
  for (std::size_t row = 0; row < 3; ++row) {
    int count = 0;
    for (const TextView prefix : {U"_Tree", U"_Leaf"}) {
      for (int tree = 0; tree < 12; ++tree) {
        const Text name = Text(prefix) + FromAscii(std::to_string(tree)) + U'_';
        const bool isThere = !IsMissing(Numbers(rows, name)[row]);
        if (prefix == U"_Tree") count += isThere;
        EXPECT_EQ(isThere, tree < count) << row << ' ' << tree;
      }
    }
    predictions.push_back(count);
  }
  // The first tree is split by one of the columns.
  EXPECT_EQ(predictions[0], 12);
  EXPECT_EQ(std::min(predictions[1], predictions[2]), 0);
  EXPECT_THAT(std::max(predictions[1], predictions[2]), testing::AllOf(testing::Gt(0), testing::Lt(12)));
}

// A result for all rows must not be mistaken for that of a group.
TEST_P(TreesTest, RefusesGroups) {
  AddWeather();
  Selection rows{"WEATHER"};
  rows.by.columns = {U"windy"};
  const TreeRequest request = Growing(U"play");
  EXPECT_EQ(StatusOfRequest([&] { AskTree(address, rows, request); }), ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(StatusOfRequest([&] { AskForest(address, rows, request); }), ZOLT_E_INVALID_OPTION);
}

}  // namespace
}  // namespace zolt
