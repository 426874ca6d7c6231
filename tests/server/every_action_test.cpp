// Requirements for every action: it reveals nothing about rows that a request may not or doesn't want to see,
// it handles empty tables, and clients may disconnect at any time.
#include "tests/server/every_action.h"

#include <map>

#include "client/administration.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/signature.h"
#include "request/source_keys.h"
#include "request/tables.h"
#include "server/actions.h"
#include "tables/columns/row_layout.h"
#include "tests/marked_file.h"

namespace zolt {
namespace {

class EveryActionTest : public EveryActionFixture {
 protected:
  struct Row {
    const char* kind;
    double x, y;
  };
  // Hidden rows come last, so that the others have the same positions without them.
  static constexpr Row kSeen[] = {{"a", 1, 2}, {"a", 2, 1}, {"a", 3, 5}, {"a", 4, 3}, {"a", 5, 9}};
  static constexpr Row kHidden[] = {{"b", 700, 1}, {"b", -1, 800}, {"b", 3, 1}};

  void Load(std::span<const Row> seen, std::span<const Row> hidden, TextView partitionBy = {},
            unsigned access = 0) {
    RowLayout layout;
    layout.AddChrVar(U"kind", 1);
    layout.AddNumVar(U"x");
    layout.AddNumVar(U"y");
    TableUpload upload(address, "T", *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                        .withLevels = true,
                        .partitionBy = Text(partitionBy),
                        .access = access});
    for (const auto& rows : {seen, hidden}) {
      for (const Row& row : rows) upload.Send(RowWriter(layout).Add(row.kind).Add(row.x).Add(row.y).Take());
    }
    upload.Finish();
  }
  // Marks the rows of a kind as deleted in all processes.
  void Delete(char kind) {
    std::vector<std::shared_ptr<ServerTable>> changed;
    std::int64_t left = 0;
    for (std::size_t rank = 0; rank <= captains.size(); ++rank) {
      TableList& tables = Process(rank).Data<LoadedTables>().list;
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

  // Compares the replies for `kSeen` with additional invisible rows and for `kSeen` alone.
  void Compare(const RequestForm& form, TextView partitionBy, const std::function<void()>& hide,
               std::span<const Row> seen = kSeen) {
    std::vector<std::string> answers;
    for (const bool isAlone : {false, true}) {
      Load(seen, isAlone ? std::span<const Row>() : kHidden, partitionBy);
      if (!isAlone) hide();
      std::size_t next = 0;
      for (const SmallestRequest& query : AllSmallestRequests()) {
        const std::string answer = Ask(query, form);
        const bool mayFail =
            query.dependsOnStorage || seen.empty() || (query.needsPartitions && partitionBy.empty());
        EXPECT_TRUE(answer.starts_with(RawBytes(query.begin)) || mayFail) << "action " << query.action;
        EXPECT_EQ(answer.find(RawBytes(kHidden[0].x)), answer.npos) << "action " << query.action;
        if (!isAlone) {
          answers.push_back(answer);
        } else if (!query.dependsOnStorage) {
          EXPECT_TRUE(IsSame(answers[next], answer)) << "action " << query.action;
        }
        ++next;
      }
      AskDrop(address, "T");
    }
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, EveryActionTest, testing::Values(1, 2, 5));

TEST(Actions, HaveCodesOfTheirOwn) {
  std::vector<std::int32_t> codes;
  for (const Action& known : Actions()) codes.push_back(known.code);
  std::ranges::sort(codes);
  EXPECT_EQ(std::ranges::adjacent_find(codes), codes.end());
}

TEST_P(EveryActionTest, HasASmallestRequest) {
  for (const Action& known : Actions()) {
    const bool isAsked = std::ranges::count(AllSmallestRequests(), known.code, &SmallestRequest::action) == 1;
    EXPECT_EQ(isAsked, known.use == TableUse::Read)
        << "Say in tests/server/smallest_FOLDER.cpp what the smallest request for " << known.name << " is.";
  }
}

TEST_P(EveryActionTest, SeesOnePartition) {
  const auto key = [](std::int32_t) { return RawBytes(std::int32_t{1}, 'a'); };
  Compare({.flags2 = flag2::partitionKey, .body = key}, {U"kind\0", 5}, [] {});
}

TEST_P(EveryActionTest, SeesTheRowsOfItsGrant) {
  const auto token = [](std::int32_t action) {
    const std::string made = MakeToken(kSigningKey, {.action = action, .rowFilter = U"kind = 'a'"});
    return RawBytes(static_cast<std::int32_t>(made.size())) + made;
  };
  Compare({.flags = flag::isSigned, .body = token}, {}, [] {});
}

TEST_P(EveryActionTest, BeginsAndEndsPartitionsWithVisibleRows) {
  Load(kSeen, {}, {U"kind\0", 5});
  for (const TextView end : {U"e=__first_in_partition;", U"e=__last_in_partition;"}) {
    const auto body = [end](std::int32_t action) {
      const std::string token = MakeToken(kSigningKey, {.action = action, .rowFilter = U"x > 1 and x < 5"});
      const QJPLIM_COMPUTEDCOL_PARMS column{{U'e'}, static_cast<std::int32_t>(end.size()), {}};
      const std::string program(reinterpret_cast<const char*>(end.data()), end.size() * sizeof(QJChar));
      return RawBytes(static_cast<std::int32_t>(token.size())) + token +
             RawBytes(std::array{U'e', U'>', U'0'}, column) + program;
    };
    const std::string answer = Ask(
        {action::numRows}, {.flags = flag::isSigned | flag::computedColumns, .whereLength = 3, .body = body});
    EXPECT_EQ(answer, RawBytes(std::int32_t{0}, std::array<std::int32_t, 2>{1, 0}));
  }
}

TEST_P(EveryActionTest, SeesNoDeletedRows) {
  Compare({}, {}, [this] { Delete('b'); });
}

TEST_P(EveryActionTest, HandlesEmptyTables) {
  Compare({}, {}, [this] { Delete('b'); }, {});
}

// The General gets a copy of a small table after two queries.
TEST_P(EveryActionTest, HasTheSameResultInTheGeneralAlone) {
  const auto token = [](std::int32_t action) {
    const std::string made = MakeToken(kSigningKey, {.action = action, .rowFilter = U"x > 1", .columns = {}});
    return RawBytes(static_cast<std::int32_t>(made.size())) + made;
  };
  std::int64_t& mostBytes = general->Instance().Data<TableCopies>().mostBytes;
  Load(kSeen, kHidden);
  Delete('b');
  int alone = 0;
  for (const RequestForm& form : {RequestForm(), RequestForm{.flags = flag::isSigned, .body = token}}) {
    for (const SmallestRequest& query : AllSmallestRequests()) {
      mostBytes = 0;
      const std::string answer = Ask(query, form);
      mostBytes = 1000;
      for (int time = 1; time <= 3; ++time) {
        const std::int64_t before = Process(0).connections;
        const std::string next = Ask(query, form);
        alone += Process(0).connections == before;
        // Counts requests.
        const bool counts = query.dependsOnStorage || query.action == action::addSortOrder;
        EXPECT_TRUE(counts || IsSame(next, answer)) << "action " << query.action;
      }
    }
  }
  EXPECT_EQ(alone > 50, GetParam() > 1);
  mostBytes = 0;
}

// Only actions that create rows need much memory.
TEST_P(EveryActionTest, RunsWithoutFreeMemory) {
  Load(kSeen, {}, {U"kind\0", 5});
  for (std::size_t rank = 0; rank <= captains.size(); ++rank) Process(rank).memoryPercent = 1e-6;
  for (const SmallestRequest& query : AllSmallestRequests()) {
    const bool makesRows = query.dependsOnStorage || query.action == action::score;
    EXPECT_TRUE(makesRows || Ask(query, {}).starts_with(RawBytes(query.begin))) << "action " << query.action;
  }
}

// Clients may read on after a failure status, so the data that follows it is fixed, too. In their first step
// requests have no reply yet.
TEST_P(EveryActionTest, SendsFixedDataAfterFailures) {
  using namespace action;
  const std::map<std::int32_t, std::size_t> bytes{
      {correlation, 16}, {regression, 48}, {fetchRows, 0},   {executeExternal, 0}, {partitionTable, 0},
      {deriveTable, 0},  {score, 0},       {optimize, 0},    {fitModel, 0},        {forecast, 0},
      {defineSchema, 0}, {exportTable, 0}, {streamScore, 0}, {txtParse, 0},        {fetchRowsOBY, 0},
      {partDistinct, 0}, {compress, 0},    {uncompress, 0},  {hypergroup, 0},      {graph, 0},
      {hypGrpWhere, 0},  {addSortOrder, 0}};
  constexpr std::size_t kUsual = 4;
  Load(kSeen, {});
  std::ofstream(toFail) << GetParam() - 1 << ' ' << 2 << ' ' << ZOLT_E_NO_MEMORY.Code();
  int failures = 0;
  for (const SmallestRequest& query : AllSmallestRequests()) {
    SCOPED_TRACE("action " + std::to_string(query.action));
    Connection connection(address);
    connection.Write(HeaderFor(query.action, {}));
    if (StatusOfRequest([&] { connection.Authenticate(); }).Failed()) continue;  // refused at once
    connection.Write(std::as_bytes(std::span(query.parameters)));
    const Status said(connection.Read<std::uint32_t>());
    if (said != ZOLT_E_NO_MEMORY) continue;  // it has no such step
    connection.ReadMessage(said);
    std::string rest;
    try {
      for (;;) rest += connection.Read<char>();
    } catch (const ConnectionLost&) {
    }
    const auto its = bytes.find(query.action);
    EXPECT_EQ(rest, std::string(its == bytes.end() ? kUsual : its->second, '\0'));
    ++failures;
  }
  EXPECT_GT(failures, 40);
}

TEST_P(EveryActionTest, ProtectsDerivedTables) {
  constexpr unsigned kPrivate = 0700;
  Load(kSeen, {}, {U"kind\0", 5}, kPrivate);
  const TableList& tables = general->Instance().Data<LoadedTables>().list;
  SharedTable source;
  ASSERT_TRUE(tables.Find("T", source).Ok());
  int made = 0;
  for (const SmallestRequest& query : AllSmallestRequests()) {
    for (const std::uint32_t flags : {0u, flag2::resultAsTable}) {
      (void)Ask(query, {.flags2 = flags});
      for (const SharedTable& table : tables.All()) {
        if (table == source) continue;
        EXPECT_EQ(KeysToRead(*table), source->keys) << "action " << query.action;
        AskDrop(address, table->name);
        ++made;
      }
    }
  }
  EXPECT_GE(made, 20);
}

TEST_P(EveryActionTest, HandlesDisconnectedClients) {
  Load(kSeen, kHidden);
  for (const Action& known : Actions()) {
    Connection(address).Write(HeaderFor(known.code, {}));
    const auto query = std::ranges::find(AllSmallestRequests(), known.code, &SmallestRequest::action);
    if (query == AllSmallestRequests().end()) continue;
    Connection connection(address);
    connection.Write(HeaderFor(known.code, {}));
    if (StatusOfRequest([&] { connection.Authenticate(); }).Failed()) continue;
    connection.Write(std::as_bytes(std::span(query->parameters)));
  }
  EXPECT_EQ(AskTables(address).size(), 1u);
}

}  // namespace
}  // namespace zolt
