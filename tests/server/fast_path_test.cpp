// Queries that the General of a grid answers alone must have the same results as with all processes.
#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <random>
#include <string_view>
#include <thread>

#include "client/changes.h"
#include "client/clusters.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/models.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "client/trees.h"
#include "request/action_codes.h"
#include "request/tables.h"
#include "request/wire.h"
#include "results/model_tables.h"
#include "tables/columns/row_layout.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

// Compares answers that the General computes alone with those for which all processes are asked.
// SetSmall switches between the two ways through the size limit in TableCopies: 0 gives the
// reference result, and a larger limit lets small tables be answered locally. The connection
// counter of process 0 shows which way a request took, since it stays unchanged if the General
// needed no help. LocalTablesTest extends this to result tables that stay with the General until
// other processes need them. Further tests check that changes, drops and concurrent requests don't
// expose outdated copies.
class FastPathTest : public GridTest {
 protected:
  FastPathTest() {
    std::filesystem::create_directories(directory);
    Start({.directory = directory.u32string(), .memoryPercent = 100});
    SetSmall(1000);
    layout.AddNumVar(U"x");
  }
  ~FastPathTest() override {
    // Ends the server before the directory that it was given is deleted.
    general.reset();
    std::filesystem::remove_all(directory);
  }

  void SetSmall(std::int64_t bytes) { general->Instance().Data<TableCopies>().mostBytes = bytes; }
  void Load(const std::string& name, const std::vector<double>& values) {
    // Sends the doubles as they lie in memory, so x must be the only column of the layout when
    // this is called. Tests that add a column to the layout upload their rows themselves.
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = 8});
    upload.Send(std::as_bytes(std::span(values)));
    upload.Finish();
  }
  // Distributes the rows over all processes.
  void Distribute(const std::string& from, const std::string& name) {
    // The partitioned table gets its name from the server, and is then renamed to the one that the
    // test wants.
    AskRename(address, AskPartition(address, {from}), name);
  }
  std::ptrdiff_t CountKeys(std::string_view table) const {
    // Matches by prefix, so callers include the dot: "FEW." doesn't count files of a table whose
    // name merely begins with FEW.
    return std::ranges::count_if(
        std::filesystem::recursive_directory_iterator(directory),
        [&](const auto& file) { return file.path().filename().string().starts_with(table); });
  }

  // The process ID keeps simultaneous runs of the tests apart.
  const std::filesystem::path directory =
      std::filesystem::temp_directory_path() / ("zolt_fast_path_test_" + std::to_string(getpid()));
  RowLayout layout;
};

// Programs that depend on row order restart in each process.
TEST_F(FastPathTest, LeavesOrderDependentProgramsToAllProcesses) {
  Load("FEW", {1, 2, 3, 4, 5, 6});
  Distribute("FEW", "SPREAD");
  Distribute("FEW", "OWN");
  const Relay others = ForOtherClients(address);  // our own client can't create such columns
  // The program adds up x over the rows. One process with all rows in order gets 1, 3, 6, 10, 15,
  // 21 with the sum 56, but two processes with three rows each would get 1, 3, 6 and 4, 9, 15 with
  // the sum 38. A local answer could therefore differ from the expected one.
  AskAddColumn(others.address, "OWN", U"c", U"n + x; c = n;");
  const Selection queries[] = {
      {"OWN"}, {"SPREAD", {}, {U"c"}, U"n + x; c = n;"}, {"SPREAD", U"c > 0", {U"c"}, U"c = __rankid;"}};
  for (const Selection& query : queries) {
    const std::vector<Text> columns{U"c"};
    const auto ask = [&] { return AskSummary(others.address, query, columns).front(); };
    // Gets the reference result from all processes, before copies are permitted again.
    SetSmall(0);
    const QJPLIM_VARINFO expected = ask();
    SetSmall(1000);
    // Asks repeatedly because a copy may exist only after some requests, and the result must be
    // the same before and after that.
    for (int time = 0; time < 4; ++time) {
      const QJPLIM_VARINFO found = ask();
      EXPECT_EQ(found.n, expected.n);
      EXPECT_EQ(found.sum, expected.sum);
    }
  }
}

TEST_F(FastPathTest, CachesSmallUploadedTables) {
  const auto usesAllProcesses = [this](const std::string& table, double sum) {
    // Taken before the query, so that a higher count afterwards means that process 0 was contacted
    // for it.
    const std::int64_t before = Process(0).connections;
    EXPECT_EQ(AskSummary(address, {table}).front().sum, sum);
    return Process(0).connections > before;
  };
  Load("FEW", {1, 2, 3});
  // The first query after the upload is already answered alone, without earlier queries that would
  // cause a copy.
  EXPECT_FALSE(usesAllProcesses("FEW", 6));
  // These are 125 * 8 = 1000 bytes, which equals the limit from the constructor and is already too
  // much. The 24 bytes of FEW are below it.
  Load("MANY", std::vector<double>(125, 1));
  EXPECT_TRUE(usesAllProcesses("MANY", 125));

  TableUpload chosen(address, "CHOSEN", *layout.Columns(), {.recordLength = 8, .where = U"x > 1"});
  const double rows[] = {1, 2, 3};
  chosen.Send(std::as_bytes(std::span(rows)));
  chosen.Finish();
  // The condition drops the first row, so the sum is 2 + 3 = 5. An upload with a condition isn't
  // cached.
  EXPECT_TRUE(usesAllProcesses("CHOSEN", 5));
  (void)AskUpdate(address, {"FEW"}, U"x = 2 * x");
  // The update makes the cached rows outdated, so the new sum 2 + 4 + 6 = 12 has to come from all
  // processes.
  EXPECT_TRUE(usesAllProcesses("FEW", 12));
}

// The other processes take part only if the model is to be stored.
TEST_F(FastPathTest, FitsModelsOfSmallTables) {
  layout.AddNumVar(U"y");
  {
    TableUpload upload(address, "FEW", *layout.Columns(), {.recordLength = 16});
    RowWriter rows(layout);
    // x counts the rows, and y jumps from about 10 to about 30 at x = 20, which gives the tree a
    // clear split and the model a slope.
    for (int i = 0; i < 60; ++i) rows.Add(i).Add(i % 2 + (i < 20 ? 10 : 30));
    upload.Send(rows.Take());
    upload.Finish();
  }
  const auto requests = [this] { return Process(0).connections.load(); };
  const auto sizeOf = [&](const std::string& table) { return AskNumRows(address, {table}); };
  ModelRequest fit{.response = U"y", .effects = {{U"x"}}};
  fit.parameters.selectTables = model_table::parameterEstimates;
  const auto estimate = [&] {
    const ModelResult answer = AskFitModel(address, {"FEW"}, fit);
    // The second estimate is the slope, which the test compares between both ways.
    return Numbers(*answer.Find(U"ParameterEstimates", 0), U"Estimate").at(1);
  };
  TreeRequest tree{.target = U"y", .inputs = {U"x"}};
  tree.parameters.treeFlag = QJPLIM_DTREE_PARMS::kGrow | QJPLIM_DTREE_PARMS::kRegression;
  // Makes all processes compute the reference values first.
  SetSmall(0);
  const double slope = estimate();
  const std::size_t nodes = AskTree(address, {"FEW"}, tree).nodes.size();
  SetSmall(1000);
  (void)AskSummary(address, {"FEW"});
  (void)AskSummary(address, {"FEW"});  // now the General has a copy
  // Read after the two summaries, as these may themselves contact process 0.
  const std::int64_t before = requests();
  // The order of summation can differ between the two ways, so the slopes may differ by rounding.
  // The number of nodes must be equal.
  EXPECT_NEAR(estimate(), slope, 1e-12);
  EXPECT_EQ(AskTree(address, {"FEW"}, tree).nodes.size(), nodes);
  EXPECT_EQ(requests(), before);

  // The flags accumulate: the scored rows are a table that the General can keep alone, while
  // kStore below adds a second table and makes it contact the others.
  fit.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kScore;
  const ModelResult scored = AskFitModel(address, {"FEW"}, fit);
  ASSERT_EQ(scored.temporaryTables.size(), 1u);
  tree.parameters.treeFlag |= QJPLIM_DTREE_PARMS::kAsTable;
  const TreeReply savedTree = AskTree(address, {"FEW"}, tree);
  EXPECT_EQ(requests(), before);
  fit.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kStore;
  EXPECT_EQ(AskFitModel(address, {"FEW"}, fit).temporaryTables.size(), 2u);
  EXPECT_GT(requests(), before);
  // With the limit at 0, tables that were made by the General alone must still be found, with all
  // their rows.
  SetSmall(0);
  EXPECT_EQ(sizeOf(scored.temporaryTables[0]), 60);
  EXPECT_GT(sizeOf(savedTree.model), 0);
}

// Provides FEW with the columns x and y, and a limit of 1 MiB, so that the results made from it
// can stay with the General as well. Its helpers create such results, and show whether process 0
// was contacted and how many tables a process holds.
class LocalTablesTest : public FastPathTest {
 protected:
  LocalTablesTest() {
    layout.AddNumVar(U"y");
    TableUpload upload(address, "FEW", *layout.Columns(), {.recordLength = 16});
    RowWriter rows(layout);
    for (int i = 0; i < 60; ++i) rows.Add(i).Add(i % 2 + (i < 20 ? 10 : 30));
    upload.Send(rows.Take());
    upload.Finish();
    SetSmall(1 << 20);
  }

  // Clusters the rows of FEW, and returns the name of the table with the members of each cluster.
  std::string ClusterMembers(ClusterParms::Method method) {
    ClusterRequest request;
    request.parameters.method = method;
    request.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
    request.parameters.seed = 1;
    request.parameters.clusterEps = request.parameters.groupMaxDistance = 3;
    // Only grouping keeps the distance of 3. It is reset for the other methods, of which the
    // density method has its own distance in clusterEps.
    if (method != ClusterParms::kGroups) request.parameters.groupMaxDistance = 0;
    return AskClusters(address, {"FEW"}, request).members;
  }
  std::int64_t Requests() { return Process(0).connections; }
  std::size_t CountTables(std::size_t rank) { return Process(rank).Data<LoadedTables>().list.All().size(); }
};

TEST_F(LocalTablesTest, MatchTheResultsOfAllProcesses) {
  TreeRequest trees{.target = U"y", .inputs = {U"x"}};
  trees.parameters.treeFlag = QJPLIM_DTREE_PARMS::kGrow | QJPLIM_DTREE_PARMS::kRegression |
                              QJPLIM_DTREE_PARMS::kAsTable | QJPLIM_DTREE_PARMS::kDontScore;
  // Large enough for several compressed blocks in each process.
  TreeRequest forest{.target = U"y", .inputs = {U"x"}};
  forest.parameters.treeFlag =
      QJPLIM_DTREE_PARMS::kRegression | QJPLIM_DTREE_PARMS::kTryAll | QJPLIM_DTREE_PARMS::kByGain;
  forest.parameters.bins = 255;
  forest.parameters.maxLevel = 100;
  forest.forest.nTree = 400;
  forest.forest.m = 1;
  // The same seed for each run makes the forests comparable line by line.
  forest.forest.seed = 1;
  const auto scores = [&] {
    TreeRequest scoring{.target = U"y", .model = AskTree(address, {"FEW"}, trees).model};
    scoring.parameters.treeFlag = QJPLIM_DTREE_PARMS::kScore | QJPLIM_DTREE_PARMS::kAsTable;
    const std::string scored = AskTree(address, {"FEW"}, scoring).scored;
    // The caller learns only the name of the scored table, so the model must be dropped here.
    // Otherwise it would remain in the count at the end of the test.
    AskDrop(address, scoring.model);
    return scored;
  };
  const std::pair<const char*, std::function<std::string()>> ways[] = {
      {"means", [&] { return ClusterMembers(ClusterParms::kMeans); }},
      {"density", [&] { return ClusterMembers(ClusterParms::kDensity); }},
      {"tree", [&] { return AskTree(address, {"FEW"}, trees).model; }},
      {"forest", [&] { return AskForest(address, {"FEW"}, forest, true).made; }},
      {"scores", scores}};
  for (const auto& [name, make] : ways) {
    SCOPED_TRACE(name);
    // The first table of each kind is made by all processes and serves as the reference.
    SetSmall(0);
    const std::string ofAll = make();
    const std::vector<std::string> expected = RowLines(AskRows(address, {{ofAll}}));
    AskDrop(address, ofAll);
    SetSmall(1 << 20);
    const std::int64_t before = Requests();
    // Two equal tables are needed: one is dropped while the General still has it alone, and the
    // other is renamed and read in full.
    const std::string dropped = make(), renamed = make();
    EXPECT_EQ(AskNumRows(address, {dropped}), std::ssize(expected));
    AskDrop(address, dropped);
    EXPECT_EQ(StatusOfRequest([&] { (void)AskNumRows(address, {dropped}); }), ZOLT_E_TABLE_NOT_FOUND);
    // Making both tables, counting rows, dropping one and failing to find it must all have
    // happened without process 0. Reading all rows below is not included, as it may need the
    // others.
    EXPECT_EQ(Requests(), before);
    AskRename(address, renamed, "KEPT");
    EXPECT_EQ(RowLines(AskRows(address, {{"KEPT"}})), expected);
    AskDrop(address, "KEPT");
  }
  // Only FEW may remain, at a worker and at the coordinator. The test waits because a process may
  // release a dropped table a little later.
  Await([&] { return CountTables(0) == 1 && CountTables(kWorkers) == 1; });
}

TEST_F(LocalTablesTest, AreNotUsedForResultsByProcess) {
  const std::int64_t before = Requests();
  (void)ClusterMembers(ClusterParms::kGroups);
  // The results of this method are kept by process, so the General can't produce them alone even
  // though FEW is small.
  EXPECT_GT(Requests(), before);
}

TEST_F(LocalTablesTest, AreDistributedWhenTheyAreMany) {
  // The names are ignored, so no later request asks for these tables and could cause the move.
  for (int i = 0; i < 100; ++i) (void)ClusterMembers(ClusterParms::kMeans);
  Await([&] { return CountTables(0) > 50; });  // without a client waiting for it
}

// A request that has to move tables for memory must succeed, and a table that can't be moved must not hold up
// others.
TEST_F(LocalTablesTest, FailOnlyRequestsThatNeedThemWhenTheyCannotBeMoved) {
  const std::string ofAll = AskPartition(address, {"FEW"});
  const std::string stuck = ClusterMembers(ClusterParms::kMeans),
                    behind = ClusterMembers(ClusterParms::kMeans);
  TableList::Reservation obstacle;
  // Occupies the name in one process, so that moving the table there fails with
  // ZOLT_E_TABLE_EXISTS. The reservation lasts until the end of the test.
  ASSERT_TRUE(Process(1).Data<LoadedTables>().list.Reserve(stuck, obstacle).Ok());
  EXPECT_EQ(StatusOfRequest([&] { (void)AskRows(address, {{stuck}}); }), ZOLT_E_TABLE_EXISTS);
  // The General can still answer this alone, so the failed move must not have cost any rows.
  EXPECT_EQ(AskNumRows(address, {stuck}), 60);
  EXPECT_EQ(AskRows(address, {{behind}}).Rows(), 60);
  // Without this partitioned table, the temporary tables left are the one that is stuck and the
  // one behind it, which makes 2 for the purge.
  AskDrop(address, ofAll);
  Connection purge(address);
  purge.Write(MakeHeader(action::purgeTemptables));
  purge.Authenticate();
  purge.Expect();
  EXPECT_EQ(purge.Read<std::int64_t>(), 2);
  // The purge must also remove the table that could not be moved.
  EXPECT_EQ(StatusOfRequest([&] { (void)AskNumRows(address, {stuck}); }), ZOLT_E_TABLE_NOT_FOUND);
}

// A request to all processes moves the tables that it names to them, at any time.
TEST_F(LocalTablesTest, AreFoundWhileTheyAreMoved) {
  std::vector<std::jthread> clients;
  for (int client = 0; client < 4; ++client) {
    clients.emplace_back([this, client] {
      for (int i = 0; i < 25; ++i) {
        const std::string made = ClusterMembers(ClusterParms::kMeans);
        // The first client reads rows, which needs all processes and so moves its table, while the
        // other three ask for summaries. Either way the 60 rows of FEW must be there.
        EXPECT_EQ(client == 0 ? AskRows(address, {{made}}).Rows() : AskSummary(address, {made}).front().n,
                  60);
        AskDrop(address, made);
      }
    });
  }
  // Destroying the threads joins them, so the counts below are taken when no client is active.
  clients.clear();
  (void)AskRows(address, {{"FEW"}});
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) EXPECT_EQ(CountTables(rank), 1u);
}

TEST_F(FastPathTest, ReservesTheSameRowsForValidation) {
  Load("FEW", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20});
  AskAddColumn(address, "FEW", U"y", U"y = mod(x, 7)");
  // Deletes the rows 2, 7, 12 and 17, so 16 remain. If their numbering differed between the table
  // and a copy, other rows could be reserved with the same seed.
  EXPECT_EQ(AskDeleteRows(address, {"FEW", U"mod(x, 5) = 2"}).deleted, 4);
  ModelRequest fit{.response = U"x", .effects = {{U"y"}}};
  fit.parameters.selectTables = model_table::parameterEstimates;
  fit.parameters.validationFraction = 0.5;
  fit.parameters.validationSeed = 1;
  const auto estimate = [&] {
    const ModelResult answer = AskFitModel(address, {"FEW"}, fit);
    return Numbers(*answer.Find(U"ParameterEstimates", 0), U"Estimate").at(1);
  };
  // Estimated before the summaries below, which lead to a copy. Both estimates must be based on
  // the same reserved rows.
  const double slope = estimate();
  for (int time = 0; time < 3; ++time) (void)AskSummary(address, {"FEW"});  // now the General has a copy
  EXPECT_NEAR(estimate(), slope, 1e-12);
}

TEST_F(FastPathTest, ReleasesTheKeysOfDroppedTables) {
  Load("FEW", {1, 2, 3});
  EXPECT_GT(CountKeys("FEW."), 0);
  for (int time = 0; time < 4; ++time) EXPECT_EQ(AskSummary(address, {"FEW"}).front().sum, 6);
  SharedTable copy;  // the server would release it after some seconds
  {
    InstanceState& server = general->Instance();
    // This reference ends with the block. Only the copy stays in use while the table is dropped,
    // and it must not keep the key files.
    SharedTable table;
    ASSERT_TRUE(server.Data<LoadedTables>().list.Find("FEW", table).Ok());
    bool isWanted;
    copy = server.Data<TableCopies>().Find(table, false, isWanted);
    ASSERT_TRUE(copy);
  }
  AskDrop(address, "FEW");
  Await([&] { return CountKeys("FEW.") == 0; });  // other processes may still be releasing it
}

// All values of a table equal the number of its last change.
TEST_F(FastPathTest, ReturnsTheLatestState) {
  constexpr int kTables = 3, kChanges = 40;
  std::atomic<int> begun[kTables]{}, done[kTables]{};
  const auto name = [](int table) { return "T" + std::to_string(table); };
  const auto check = [&](int table) {
    // The lower bound is read before the query and the upper bound after it. If change 7 is done
    // and 8 has begun, the query may find 7 or 8, but not 6.
    const int from = done[table];
    const QJPLIM_VARINFO found = AskSummary(address, {name(table)}).front();
    // Different values would mean that the query saw a change in some of the rows only.
    EXPECT_EQ(found.min, found.max);
    EXPECT_GE(found.min, from);
    EXPECT_LE(found.max, begun[table]);
  };
  std::atomic<int> changing = kTables;
  // Declared after everything that the threads use, so that they are joined before any of it is
  // destroyed.
  std::vector<std::jthread> clients;
  for (int table = 0; table < kTables; ++table) {
    Load(name(table), {0, 0, 0, 0, 0});
    clients.emplace_back([&, table] {
      for (int change = 1; change <= kChanges; ++change) {
        // Must be set before the change starts, as a query may see the new values before the
        // change returns.
        begun[table] = change;
        // Each fifth change replaces the table by one with as many rows as the number of the
        // change. At most 40 rows of 8 bytes are 320 bytes, which stays below the limit of 1000.
        if (change % 5 == 0) {
          AskDrop(address, name(table));
          Load(name(table), std::vector<double>(static_cast<std::size_t>(change), change));
        } else {
          AskUpdate(address, {name(table)}, U"x = " + FromAscii(std::to_string(change)) + U";");
        }
        done[table] = change;
        // No change of this table is under way here, so both bounds are equal and the query must
        // find precisely this change. The number of queries varies from 0 to 3, so that some
        // changes follow each other directly.
        for (int time = 0; time < change % 4; ++time) check(table);
      }
      --changing;
    });
  }
  for (unsigned client = 0; client < 3; ++client) {
    clients.emplace_back([&, client] {
      std::mt19937 random(client);
      // The readers continue until the last of the changing threads has finished.
      while (changing > 0) {
        try {
          check(static_cast<int>(random() % kTables));
        } catch (const RequestFailed& failed) {  // it is being replaced
          const Status status = failed.reply.status;
          EXPECT_TRUE(status == ZOLT_E_TABLE_NOT_FOUND || status == ZOLT_E_TABLE_IN_CHANGE);
        }
      }
    });
  }
}

}  // namespace
}  // namespace zolt
