// What holds for every action: it tells nothing of rows that a request may not or doesn't want to see, it
// answers about tables without rows, and a client may leave it at any time.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <vector>

#include "actions/derived/wire.h"
#include "actions/distributions/wire.h"
#include "actions/files/wire.h"
#include "actions/groups/wire.h"
#include "actions/models/wire.h"
#include "actions/rows/wire.h"
#include "actions/stats/wire.h"
#include "actions/trees/wire.h"
#include "client/administration.h"
#include "client/tables.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/signature.h"
#include "request/tables.h"
#include "server/actions.h"
#include "tables/columns/row_layout.h"
#include "tests/marked_file.h"
#include "tests/server/grid_fixture.h"

// The smallest parameters leave out most fields.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace zolt {
namespace {

// What follows the request and the proof of its right, in the order of the arguments.
template <typename... Parts>
std::string Says(const Parts&... parts) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&parts), sizeof parts), ...);
  return bytes;
}

struct Smallest {
  std::int32_t action;
  std::string parameters{};
  bool tellsStorage = false;  // how rows are kept, beside what is in them
  std::int32_t begin = 0;     // of the answer: the status, or how far the server is
  bool needsPartitions = false;
};

// The smallest valid request for each action that reads the table of its header: columns `kind`, `x` and `y`.
// The header names x and y as well.
const Smallest kSmallest[] = {
    {action::summary, Says(QJPLIM_SUMMARY_PARMS{})},
    {action::histogram, Says(QJPLIM_HISTOGRAM_PARMS{.var = U"x", .xMin = kMissing, .xMax = kMissing})},
    {action::kernelDensityEstimation,
     Says(QJPLIM_KDE_PARMS{.var = U"x", .lowerBound = kMissing, .upperBound = kMissing})},
    {action::boxPlot, Says(QJPLIM_BOXPLOT_PARMS{.outlierBins = 2})},
    {action::percentiles, Says(QJPLIM_PERCENTILE_PARMS{})},
    {action::frequency, Says(QJPLIM_FREQ_PARMS{.varNameCount = 1, .varNameChars = 5}, U"kind")},
    {action::regression},
    {action::correlation, Says(QJPLIM_CORR_PARMS{})},
    {action::columnInfo},
    {action::groupBy, Says(QJPLIM_GROUPBY_PARMS{.varNameCount = 1, .varNameChars = 2}, U'x', U'\0')},
    {action::topK, Says(QJPLIM_TOPK_PARMS{.k1 = 2, .k2 = 2})},
    {action::distinctCount, Says(QJPLIM_DISTINCT_COUNT_PARMS{})},
    {action::fetchRows, Says(QJPLIM_FETCH_PARMS{.to = 9})},
    {action::fetchRowsOBY, Says(QJPLIM_FETCH_PARMS{.from = 1})},
    // A field and a result, but no records.
    {action::streamScore, Says(std::array{1, 2}, U'x', U'\0', std::array{1, 0, 8, 1, 2}, U'z', U'\0',
                               std::int32_t{4}, std::array{U'z', U'=', U'x', U';'}, std::int32_t{0})},
    {action::scatterPlot, Says(QJPLIM_SCATTERPLOT_PARMS{.yName = U"y", .xName = U"x"})},
    {action::scatterPlotMatrix, Says(QJPLIM_SCATTERMATRIX_PARMS{}, std::int64_t{0})},
    {action::numRows},
    {action::classLevels},
    {action::dimensionInfo, {}, false, static_cast<std::int32_t>(ZOLT_E_REQUEST_81B.Code())},
    {action::regCorr, Says(QJPLIM_REG_CORR_PARMS{.order = 1})},
    {action::addSortOrder, Says(QJPLIM_SORT_PARMS{.nameCount = 1, .nameChars = 2}, U'x', U'\0', '\0'), false,
     1},
    {action::sortOrderInfo},
    {action::crossTab, Says(QJPLIM_CROSSTAB_PARMS{.rowVar = U"x", .colVar = U"y"})},
    {action::mdSummary, Says(QJPLIM_MDSUMMARY_PARMS{})},
    {action::pSpline, Says(QJPLIM_PSPLINE_PARMS{.splines = 2})},
    {action::optimize,
     Says(QJPLIM_OPTIMIZE_PARMS{.optimizeFlags = QJPLIM_OPTIMIZE_PARMS::kEmptyIsFine,
                                .maximumIterations = kMissing,
                                .maximumFunctionCalls = kMissing,
                                .gradientTolerance = kMissing,
                                .programLength = 14},
          std::array{U'_', U'o', U'b', U'j', U'f', U'n', U'c', U'_', U'=', U'-', U'm', U'*', U'm', U';'})},
    {action::assess, Says(QJPLIM_ASSESS_PARMS{.yVarName = U"y"})},
    {action::decisionTree,
     Says(QJPLIM_DTREE_PARMS{.targetVarName = U"y", .treeFlag = QJPLIM_DTREE_PARMS::kGrow})},
    {action::randomForest,
     Says(QJPLIM_DTREE_PARMS{.targetVarName = U"y"},
          RandomForestOptions{.flags = RandomForestOptions::kTreeInfo, .nTree = 3, .seed = 1})},
    {action::score, Says(QJPLIM_SCORE_PARMS{.programChars = 4}, std::array{U'z', U'=', U'x', U';'})},
    {action::realScatterPlot, Says(QJPLIM_SCATTERPLOTREAL_PARMS{})},
    {action::parallelCoord,
     Says(QJPLIM_PARALLELCOORDINATES_PARMS{.varNameCount = 2, .varNameChars = 4}, U'x', U'\0', U'y', U'\0')},
    {action::saveTable, Says(QJPLIM_SAVE_PARMS{.path = U"t", .replace = 1, .fullPath = 1}, FileKeyHead{}),
     true},
    {action::exportTable, Says(std::int32_t{0}, std::int32_t{0}), true},
    {action::partitionInfo, {}, true},
    {action::distributionInfo, {}, true},
    {action::fitModel, Says(QJPLIM_FITMODEL_PARMS{.effectCount = 1, .responseVar = U"y"},
                            QJPLIM_EFFECT_PARMS{.varCount = 1}, std::int32_t{2}, std::int32_t{0})},
    {action::partDistinct, Says(QJPLIM_PART_DISTINCT_PARMS{}), false, 0, true},
    {action::partitionTable, Says(QJPLIM_PARTITION_PARMS{}), true},
    {action::deriveTable, Says(QJPLIM_DERIVE_PARMS{}), true},
    {action::defineSchema, Says(QJPLIM_SCHEMA_PARMS{}), true},
    {action::compress, {}, true},
    {action::uncompress, {}, true},
};

// Whether answers are the same but for the last digits of numbers.
bool IsSame(const std::string& a, const std::string& b) {
  if (a.size() != b.size()) return false;
  const auto isNear = [&](std::size_t place) {
    double x, y;
    std::memcpy(&x, a.data() + place, sizeof x);
    std::memcpy(&y, b.data() + place, sizeof y);
    return std::abs(x - y) <= 1e-12 * std::max(std::abs(x), 1.0) &&
           std::max(std::abs(x), std::abs(y)) > 1e-30;
  };
  for (std::size_t i = 0; i < a.size(); ++i) {
    if (a[i] == b[i]) continue;
    std::size_t number = i < sizeof(double) ? 0 : i - sizeof(double) + 1;
    while (number <= i && (number + sizeof(double) > a.size() || !isNear(number))) ++number;
    if (number > i) return false;
    i = number + sizeof(double) - 1;
  }
  return true;
}

class EveryActionTest : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  struct Row {
    const char* kind;
    double x, y;
  };
  // Hidden ones come last, so that the others lie in the same places without them.
  static constexpr Row kSeen[] = {{"a", 1, 2}, {"a", 2, 1}, {"a", 3, 5}, {"a", 4, 3}, {"a", 5, 9}};
  static constexpr Row kHidden[] = {{"b", 700, 1}, {"b", -1, 800}, {"b", 3, 1}};

  EveryActionTest() {
    std::filesystem::create_directories(folder);
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(folder)).Ok());
    Start({.threads = 2, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1);
  }

  ~EveryActionTest() override { std::filesystem::remove_all(folder); }

  void Load(std::span<const Row> seen, std::span<const Row> hidden, TextView partitionBy = {}) {
    RowLayout layout;
    layout.AddChrVar(U"kind", 1);
    layout.AddNumVar(U"x");
    layout.AddNumVar(U"y");
    TableUpload upload(address, "T", *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                        .withLevels = true,
                        .partitionBy = Text(partitionBy)});
    for (const auto& rows : {seen, hidden}) {
      for (const Row& row : rows) upload.Send(RowWriter(layout).Add(row.kind).Add(row.x).Add(row.y).Take());
    }
    upload.Finish();
  }
  // Marks the rows of a kind in all processes.
  void Delete(char kind) {
    std::vector<std::shared_ptr<ServerTable>> changed;
    std::int64_t left = 0;
    for (std::size_t rank = 0; rank <= captains.size(); ++rank) {
      TableList& tables = Process(rank).Kept<LoadedTables>().list;
      SharedTable table;
      ASSERT_TRUE(tables.Find("T", table).Ok());
      std::string kinds;
      for (const TableFile::Place& place : table->file->Blocks()) {
        const auto* row = reinterpret_cast<const char*>(place.block->stored.data());
        for (std::int64_t i = 0; i < place.block->rows; ++i, row += table->file->RowLength()) kinds += *row;
      }
      auto next = std::make_shared<ServerTable>(*table);
      next->file = MarkRows(*table->file, [&](std::size_t row) {
        return kinds[row] == kind ? RowMark::Deleted : RowMark::Live;
      });
      left += next->file->LocalLiveRows();
      ASSERT_TRUE(tables.Replace(*table, next).Ok());
      changed.push_back(std::move(next));
    }
    for (const auto& table : changed) table->file->liveRows = left;
  }

  // A request for T: how it names its rows, and what follows the header for that.
  struct Way {
    std::uint32_t flags = 0, flags2 = 0;
    std::int32_t whereLength = 0;
    std::function<std::string(std::int32_t action)> body = [](std::int32_t) { return std::string(); };
  };
  static QJPLIM_ACTION HeaderFor(std::int32_t action, const Way& way) {
    QJPLIM_ACTION header = MakeHeader(action, "T");
    header.flags |= way.flags;
    header.flags2 |= way.flags2;
    header.whereLength = way.whereLength;
    const bool isAboutAll = action == action::columnInfo || action == action::classLevels;
    FillField(header.firstColumn, isAboutAll ? U"" : U"x");
    FillField(header.secondColumn, U"y");
    if (action == action::exportTable) header.subAction = transfer::known;
    return header;
  }

  // All that the client gets, and what a file gets.
  std::string Ask(const Smallest& question, const Way& way) {
    std::string answer = AskServer(question, way);
    if (question.action != action::saveTable) return answer;
    std::ifstream file(folder + "/t.ulbhdat", std::ios::binary);
    return answer.append(std::istreambuf_iterator<char>(file), {});
  }
  std::string AskServer(const Smallest& question, const Way& way) {
    Connection connection(address);
    connection.Write(HeaderFor(question.action, way));
    const std::string body = way.body(question.action);
    connection.Write(std::as_bytes(std::span(body)));
    std::string answer;
    try {
      connection.ProveRight();
      connection.Write(std::as_bytes(std::span(question.parameters)));
      for (;;) answer += connection.Read<char>();
    } catch (const RequestFailed& failure) {
      return "refused: " + std::to_string(failure.reply.status.Code());
    } catch (const ConnectionLost&) {
      return answer;
    }
  }

  const std::string folder = testing::TempDir() + "every_action_" + std::to_string(getpid());

  // Asks about `kSeen` beside rows that the request doesn't see, and about `kSeen` alone.
  void Compare(const Way& way, TextView partitionBy, const std::function<void()>& hide,
               std::span<const Row> seen = kSeen) {
    std::vector<std::string> answers;
    for (const bool isAlone : {false, true}) {
      Load(seen, isAlone ? std::span<const Row>() : kHidden, partitionBy);
      if (!isAlone) hide();
      std::size_t next = 0;
      for (const Smallest& question : kSmallest) {
        const std::string answer = Ask(question, way);
        const bool mayFail =
            question.tellsStorage || seen.empty() || (question.needsPartitions && partitionBy.empty());
        EXPECT_TRUE(answer.starts_with(Says(question.begin)) || mayFail) << "action " << question.action;
        EXPECT_EQ(answer.find(Says(kHidden[0].x)), answer.npos) << "action " << question.action;
        if (!isAlone) {
          answers.push_back(answer);
        } else if (!question.tellsStorage) {
          EXPECT_TRUE(IsSame(answers[next], answer)) << "action " << question.action;
        }
        ++next;
      }
      AskDrop(address, "T");
    }
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, EveryActionTest, testing::Values(1, 2, 5));

TEST_P(EveryActionTest, IsAskedHere) {
  for (const Action& known : Actions()) {
    const bool isAsked = std::ranges::count(kSmallest, known.code, &Smallest::action) == 1;
    EXPECT_EQ(isAsked, known.use == TableUse::Read)
        << "Say in kSmallest what the smallest request for " << known.name << " is.";
  }
}

TEST_P(EveryActionTest, SeesOnePartition) {
  const auto key = [](std::int32_t) { return Says(std::int32_t{1}, 'a'); };
  Compare({.flags2 = flag2::partitionKey, .body = key}, {U"kind\0", 5}, [] {});
}

TEST_P(EveryActionTest, SeesTheRowsOfItsGrant) {
  const auto token = [](std::int32_t action) {
    const std::string made = MakeToken(kSigningKey, {.action = action, .rowFilter = U"kind = 'a'"});
    return Says(static_cast<std::int32_t>(made.size())) + made;
  };
  Compare({.flags = flag::isSigned, .body = token}, {}, [] {});
}

TEST_P(EveryActionTest, SeesNoDeletedRows) {
  Compare({}, {}, [this] { Delete('b'); });
}

TEST_P(EveryActionTest, AnswersAboutNoRows) {
  Compare({}, {}, [this] { Delete('b'); }, {});
}

// Only what makes rows needs more than a little.
TEST_P(EveryActionTest, AnswersOnAFullMachine) {
  Load(kSeen, {}, {U"kind\0", 5});
  for (std::size_t rank = 0; rank <= captains.size(); ++rank) Process(rank).memoryPercent = 1e-6;
  for (const Smallest& question : kSmallest) {
    const bool makesRows = question.tellsStorage || question.action == action::score;
    EXPECT_TRUE(makesRows || Ask(question, {}).starts_with(Says(question.begin)))
        << "action " << question.action;
  }
}

TEST_P(EveryActionTest, LetsClientsLeave) {
  Load(kSeen, kHidden);
  for (const Action& known : Actions()) {
    Connection(address).Write(HeaderFor(known.code, {}));
    const auto question = std::ranges::find(kSmallest, known.code, &Smallest::action);
    if (question == std::end(kSmallest)) continue;
    Connection connection(address);
    connection.Write(HeaderFor(known.code, {}));
    connection.ProveRight();
    connection.Write(std::as_bytes(std::span(question->parameters)));
  }
  EXPECT_EQ(AskTables(address).size(), 1u);
}

}  // namespace
}  // namespace zolt
