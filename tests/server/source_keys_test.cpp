// Data derived from tables is accessible only to clients that may read all of these.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "actions/changes/wire.h"
#include "actions/recommender/stored_recommender.h"
#include "client/aggregates.h"
#include "client/changes.h"
#include "client/clusters.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/groups.h"
#include "client/recommender.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "engines/rules/wire.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/saved_files.h"
#include "request/signature.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/users.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/other_user.h"
#include "tests/relay.h"
#include "tests/server/grid_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

class SourceTables : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;
  static constexpr unsigned kPrivate = 0700, kOpen = 0744;

  SourceTables() {
    std::filesystem::create_directories(keys);
    std::filesystem::create_directories(files);
    std::filesystem::permissions(keys, std::filesystem::perms(0755));
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(files.string())).Ok());
  }
  ~SourceTables() override {
    general.reset();
    EXPECT_TRUE(std::filesystem::is_empty(keys));
    std::filesystem::remove_all(keys);
    std::filesystem::remove_all(files);
  }

  void StartGrid(unsigned access = 0) {
    Start({.threads = 2,
           .access = access,
           .directory = keys.u32string(),
           .signingKey = kSigningKey,
           .memoryPercent = 100},
          GetParam() - 1);
  }
  void Load(const std::string& name, unsigned access,
            const TestRows& rows = TestRows({{U"x", {1, 2, 3}}, {U"of", {}, {"a", "a", "b"}}})) {
    TableUpload upload(
        address, name, *rows.Layout().Columns(),
        {.recordLength = static_cast<std::int32_t>(rows.Layout().RowLength()), .access = access});
    upload.Send(rows.Bytes(0, rows.Count()));
    upload.Finish();
  }

  Status Read(const std::string& table) {
    return StatusOfRequest([&] { (void)AskNumRows(address, {table}); });
  }
  template <typename Step>
  Status AsOtherUser(Step step) {
    Status status;
    zolt::AsOtherUser(keys, [&] { status = StatusOfRequest(step); });
    return status;
  }
  Status ReadAsOtherUser(const std::string& table) {
    return AsOtherUser([&] { (void)AskNumRows(address, {table}); });
  }

  const std::filesystem::path keys = testing::TempDir() + "sources_keys_" + std::to_string(getpid());
  const std::filesystem::path files = testing::TempDir() + "sources_files_" + std::to_string(getpid());
};
INSTANTIATE_TEST_SUITE_P(Processes, SourceTables, testing::Values(1, 3));

TEST_P(SourceTables, ProtectDerivedTables) {
  StartGrid();
  Load("OPEN", kOpen);
  Load("SECRET", kPrivate);
  const std::pair<const char*, std::function<std::string(const std::string& table)>> ways[] = {
      {"copy", [&](auto& table) { return AskDerive(address, {.rows = {table}}); }},
      {"partition", [&](auto& table) { return AskPartition(address, {.table = table, .by = {{U"of"}}}); }},
      {"groups", [&](auto& table) { return AskSummaryTable(address, {.table = table, .by = {{U"of"}}}); }},
      {"aggregate",
       [&](auto& table) {
         return AskAggregateTable(address, {.table = table, .by = {{U"of"}}}, {{{U"x"}}});
       }},
      {"rows after those of another table",
       [&](auto& table) { return AskDerive(address, {.rows = {"OPEN"}, .secondTable = table}); }},
      {"rows before those of another table",
       [&](auto& table) { return AskDerive(address, {.rows = {table}, .secondTable = "OPEN"}); }},
      {"join", [&](auto& table) { return AskJoin(address, {"OPEN"}, {{.table = table, .factKey = U"of"}}); }},
      {"view",
       [&](auto& table) { return AskJoin(address, {"OPEN"}, {{.table = table, .factKey = U"of"}}, true); }},
      {"clusters on the fast path",
       [&](auto& table) {
         std::int64_t& mostBytes = general->Instance().Data<TableCopies>().mostBytes;
         mostBytes = 1000;
         ClusterRequest request{.columns = {U"x"}};
         request.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
         const std::string made = AskClusters(address, {table}, request).members;
         mostBytes = 0;
         return made;
       }},
      {"copy of a copy",
       [&](auto& table) {
         RenameTemporary(address, AskDerive(address, {.rows = {table}}), "BETWEEN");
         const std::string made = AskDerive(address, {.rows = {"BETWEEN"}});
         AskDrop(address, "BETWEEN");
         return made;
       }},
  };
  for (const auto& [name, make] : ways) {
    SCOPED_TRACE(name);
    for (const std::string source : {"OPEN", "SECRET"}) {
      RenameTemporary(address, make(source), "MADE");
      EXPECT_EQ(ReadAsOtherUser("MADE"), source == "OPEN" ? Status() : ZOLT_E_NOT_AUTHORIZED);
      EXPECT_EQ(AsOtherUser([&] { AskDrop(address, "MADE"); }), ZOLT_E_NOT_AUTHORIZED);
      EXPECT_EQ(Read("MADE"), Status());
      AskDrop(address, "MADE");
    }
  }
}

TEST_P(SourceTables, ProtectDerivedTablesAfterTheirRemoval) {
  StartGrid();
  Load("OPEN", kOpen);
  Load("SECRET", kPrivate);
  RenameTemporary(address, AskDerive(address, {.rows = {"SECRET"}}), "MADE");
  const std::vector<std::string> sources = {"SECRET"};
  (void)AskAppendTables(address, {"OPEN"}, sources);
  AskDrop(address, "SECRET");
  for (const char* const table : {"MADE", "OPEN"}) {
    EXPECT_EQ(ReadAsOtherUser(table), ZOLT_E_NOT_AUTHORIZED) << table;
    EXPECT_EQ(Read(table), Status()) << table;
  }
}

// Rows are appended after the server has asked a client for the key of a table, but before the client
// answers.
TEST_P(SourceTables, ProtectRowsAppendedDuringARequest) {
  StartGrid();
  Load("SECRET", kPrivate);
  const std::vector<std::string> sources = {"SECRET"};
  for (const std::int32_t action :
       {action::numRows, action::fetchRows, action::summary, action::deleteRows}) {
    Load("OPEN", 0766);
    Connection connection(address);
    connection.Write(MakeHeader(action, "OPEN"));
    Await([&] { return connection.HasAnswer(); });  // the server has asked for the key
    (void)AskAppendTables(address, {"OPEN"}, sources);
    EXPECT_EQ(AsOtherUser([&] { connection.Authenticate(); }), ZOLT_E_TABLE_IN_CHANGE) << action;
    AskDrop(address, "OPEN");
  }
}

// A client that may change a source table, but not read it, can read its rows neither from a temporary table,
// which needs only its name, nor from the result of a change. It may use the tunnel of the table's owner.
TEST_P(SourceTables, AreUnreadableWithTheRightToChange) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  StartGrid();
  Load("OPEN", kOpen);
  const Relay tunnel(geteuid(), address), others = ForOtherClients(address);
  // With 0753, the other user's group may only read, and has the third key, like all others.
  constexpr unsigned kReaders = 0753;
  const std::pair<ServerAddress, unsigned> cases[] = {
      {address, 0722}, {tunnel.address, 0722}, {others.address, 0722}, {address, kReaders}};
  for (const auto& [server, access] : cases) {
    SCOPED_TRACE(access);
    Load("CHANGED", access);
    const std::vector<std::string> sources = {"CHANGED"};
    const auto takeRows = [&] {
      const std::string made = AskDerive(server, {.rows = {"OPEN"}});
      (void)AskAppendTables(server, {made}, sources, append::dropSources);
    };
    const auto update = [&] { (void)AskUpdate(server, {"CHANGED"}, U"x = x + 1; put x;", {}, false); };
    const auto choose = [&] { (void)AskDeleteRows(server, {"CHANGED", U"x = 1"}); };
    const auto remove = [&] { (void)AskDeleteRows(server, {"CHANGED"}); };
    for (const std::function<void()>& change : {std::function<void()>(takeRows), {update}, {choose}}) {
      EXPECT_EQ(AsOtherUser(change), ZOLT_E_NOT_AUTHORIZED);
    }
    EXPECT_EQ(AsOtherUser(remove), access == kReaders ? ZOLT_E_NOT_AUTHORIZED : Status());
    EXPECT_EQ(StatusOfRequest(update), Status());
    EXPECT_EQ(StatusOfRequest(choose), Status());
    EXPECT_EQ(StatusOfRequest(takeRows), Status());
  }
}

// Renaming a table gives it new keys, which the client that renames it knows. So the right to change a table
// mustn't suffice.
TEST_P(SourceTables, StayUnreadableWhenRenamed) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  std::filesystem::permissions(keys, std::filesystem::perms(0777));
  StartGrid(0766);
  Load("CHANGED", 0722);
  Load("READ", 0766);
  const auto take = [&](const std::string& table) {
    return AsOtherUser([&] { AskRename(address, table, "HIS"); });
  };
  EXPECT_EQ(take("CHANGED"), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(Read("CHANGED"), Status());
  EXPECT_EQ(ReadAsOtherUser("CHANGED"), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(take("READ"), Status());
  EXPECT_EQ(ReadAsOtherUser("HIS"), Status());
}

// All users may add tables to this server.
TEST_P(SourceTables, ProtectTheirFiles) {
  if (GetParam() == 1) return;  // a single process saves no tables
  StartGrid(0766);
  Load("OPEN", kOpen);
  Load("SECRET", kPrivate);
  for (const std::string table : {"OPEN", "SECRET"}) {
    const bool isOpen = table == "OPEN";
    (void)AskSave(address, {table}, {.path = table});
    const auto rights = std::filesystem::status(files / (table + ".ulbhdat")).permissions();
    EXPECT_EQ(rights, std::filesystem::perms(isOpen ? 0644 : 0600));
    std::string loaded;
    const auto load = [&] { loaded = AskLoad(address, table); };
    EXPECT_EQ(AsOtherUser(load), isOpen ? Status() : ZOLT_E_NOT_AUTHORIZED);
    if (isOpen) AskDrop(address, loaded);
    load();
    EXPECT_EQ(ReadAsOtherUser(loaded), isOpen ? Status() : ZOLT_E_NOT_AUTHORIZED);
    EXPECT_EQ(Read(loaded), Status());
  }
}

// A client that may load files by a grant alone could find out by clauses what any other file contains.
TEST_P(SourceTables, AllowLoadingFilesNamedByGrants) {
  if (GetParam() == 1) return;
  StartGrid();
  for (const std::string table : {"OPEN", "SECRET"}) {
    Load(table, table == "OPEN" ? kOpen : kPrivate);
    (void)AskSave(address, {table}, {.path = table});
  }
  const auto load = [&](const std::string& path, std::string_view granted) {
    QJPLIM_ACTION header = MakeHeader(action::directZolt, path);
    header.flags |= flag::isSigned;
    const std::string token = MakeToken(kSigningKey, {.action = action::directZolt, .tableName = granted});
    Connection connection(address);
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    return StatusOfRequest([&] { connection.AnswerChallenge(17); });
  };
  EXPECT_EQ(load("SECRET", "SECRET"), Status());
  EXPECT_EQ(load("SECRET", ""), Status());
  EXPECT_EQ(load("SECRET", "OPEN"), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(load("OPEN", "NEW"), Status());
}

TEST_P(SourceTables, RequireTheRightToChangeToReplaceFiles) {
  if (GetParam() == 1) return;
  StartGrid();
  Load("OPEN", kOpen);
  Load("precious", kOpen);
  const auto save = [&](const std::string& table, const std::string& path, bool replace) {
    return [=, this] { (void)AskSave(address, {table}, {.path = path, .replace = replace}); };
  };
  save("precious", "precious", false)();
  EXPECT_EQ(AsOtherUser(save("OPEN", "precious", true)), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(AsOtherUser(save("OPEN", "other", false)), Status());
  std::string made;
  EXPECT_EQ(AsOtherUser([&] { made = AskDerive(address, {.rows = {"OPEN"}}); }), Status());
  EXPECT_EQ(AsOtherUser(save(made, "precious", true)), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(StatusOfRequest(save(made, "precious", true)), Status());

  std::ofstream(files / "unmarked.ulbhdat") << "copied, so it belongs to the server's user";
  EXPECT_EQ(AsOtherUser(save("OPEN", "unmarked", true)), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(StatusOfRequest(save("OPEN", "unmarked", true)), Status());
}

TEST(FilesOfServers, BelongToTheServersUserByDefault) {
  const Descriptor cantBeNamed = OpenFile("/proc/self/status");
  EXPECT_FALSE(cantBeNamed.CanHaveOwner());
  EXPECT_EQ(OwnerOf(cantBeNamed), NameOrNumber(geteuid()));
}

// Clients that may query a recommender may read the tables it was trained on. They can add methods, but no
// ratings.
TEST_P(SourceTables, ProtectTheirRecommenders) {
  StartGrid();
  const TestRows rows({{U"user", {}, {"a", "a", "b", "b"}},
                       {U"item", {}, {"i", "k", "i", "k"}},
                       {U"rate", {1, 2, 3, 3}},
                       {U"salary", {10, 10, 70, 70}}});
  for (const std::string table : {"OPEN", "SECRET"}) {
    SCOPED_TRACE(table);
    Load(table, table == "OPEN" ? kOpen : kPrivate, rows);
    MakeRecommender(address, "R", {});
    AddToRecommender(address, "R", RecommenderSource::Ratings, {table});
    MethodOptions parts;
    parts.rules.maxItems = 2;
    parts.rules.flags = ARMParms::kItemsetTable;
    (void)BuildMethod(address, "R", UsualRecommendParms(MethodKind::Arm), {}, parts);
    const auto recommenders = general->Instance().Data<StoredRecommenders>().All();
    const std::string tableOfMethod = recommenders.at(0)->Now()->methods.at(0)->tables.at(0)->table->name;

    const auto recommend = [&] {
      (void)AskRecommendations(address, "R", UsualRecommendParms(MethodKind::Avg), {{"a"}});
    };
    const auto addRatings = [&] { AddToRecommender(address, "R", RecommenderSource::Ratings, {table}); };
    const Status expected = table == "OPEN" ? Status() : ZOLT_E_NOT_AUTHORIZED;
    EXPECT_EQ(ReadAsOtherUser(tableOfMethod), expected);
    EXPECT_EQ(AsOtherUser(recommend), expected);
    EXPECT_EQ(AsOtherUser(addRatings), ZOLT_E_NOT_AUTHORIZED);
    const auto build = [&] {
      (void)BuildMethod(address, "R", UsualRecommendParms(MethodKind::SlopeOne), {}, {});
    };
    EXPECT_EQ(AsOtherUser(build), expected);
    EXPECT_EQ(AsOtherUser(build), ZOLT_E_NOT_AUTHORIZED);  // in place of an existing one
    EXPECT_EQ(AsOtherUser([&] { AskDrop(address, tableOfMethod); }), ZOLT_E_NOT_AUTHORIZED);
    EXPECT_EQ(Read(tableOfMethod), Status());
    EXPECT_EQ(StatusOfRequest(recommend), Status());
    EXPECT_EQ(StatusOfRequest(addRatings), Status());
    DropRecommender(address, "R");
  }
}

// Clients that may not read the appended rows can get them neither by updating the recommender nor with a
// right that they proved before.
TEST_P(SourceTables, ProtectRecommendersWithAppendedRows) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  std::filesystem::permissions(keys, std::filesystem::perms(0777));
  StartGrid(0766);
  const TestRows rows({{U"user", {}, {"a", "a", "b"}}, {U"item", {}, {"i", "k", "i"}}, {U"rate", {1, 2, 3}}});
  Load("OPEN", kOpen, rows);
  Load("SECRET", kPrivate, rows);
  const auto recommend = [&] {
    (void)AskRecommendations(address, "HIS", UsualRecommendParms(MethodKind::Avg), {{"a"}});
  };
  EXPECT_EQ(AsOtherUser([&] {
              MakeRecommender(address, "HIS", {});
              AddToRecommender(address, "HIS", RecommenderSource::Ratings, {"OPEN"});
              RebuildRecommender(address, "HIS");
            }),
            Status());
  MakeRecommender(address, "HERS", {});
  AddToRecommender(address, "HERS", RecommenderSource::Ratings, {"OPEN"});
  QJPLIM_ACTION header = MakeHeader(action::recommender, "HERS");
  header.subAction = recommender::recommend;
  Connection connection(address);
  connection.Write(header);
  Await([&] { return connection.HasAnswer(); });

  AddToRecommender(address, "HERS", RecommenderSource::Ratings, {"SECRET"});
  EXPECT_EQ(AsOtherUser([&] { connection.Authenticate(); }), ZOLT_E_TABLE_IN_CHANGE);
  const std::vector<std::string> sources = {"SECRET"};
  (void)AskAppendTables(address, {"OPEN"}, sources);
  EXPECT_EQ(AsOtherUser([&] { RebuildRecommender(address, "HIS"); }), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(AsOtherUser(recommend), Status());
  EXPECT_EQ(StatusOfRequest([&] { RebuildRecommender(address, "HERS"); }), Status());
  EXPECT_EQ(AsOtherUser([&] { DropRecommender(address, "HIS"); }), Status());
  DropRecommender(address, "HERS");
}

}  // namespace
}  // namespace zolt
