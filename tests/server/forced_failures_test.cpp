// Simulates unexpected failures of one process: the client must get one failure, and the next request must
// work.
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "client/aggregates.h"
#include "client/changes.h"
#include "client/clusters.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/files.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "client/parallel_upload.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/actions/hadoop/install.h"
#include "tests/record_stream.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

// Lets one process fail at a chosen step of a request, and checks that the client gets this
// failure and that the grid still works. The constructor passes the name of a control file to the
// processes. FailEachStep writes a rank, a step and a status code to it, runs the request and
// removes it, until the request succeeds because it has no such step. It then queries OLD, so
// tests must load that table first, and their requests must leave its rows as they were. Many
// tests finally count the tables in each process to find remains of failed requests. The last test
// lowers memory limits instead.
class ForcedFailures : public GridTest {
 protected:
  static constexpr int kRows = 10;

  ForcedFailures() {
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_FORCE_FAILURE", FromAscii(file)).Ok());
    layout.AddNumVar(U"x");
    Start();
  }
  ~ForcedFailures() override { std::remove(file.c_str()); }

  void Load(const std::string& name) {
    // The rows have 8 bytes, so this works only while x is the sole column of the layout.
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < kRows; ++row) upload.Send(RowWriter(layout).Add(row + 0.0).Take());
    upload.Finish();
  }

  // Lets each process fail at each step in turn, until the request has no more steps.
  template <typename Request>
  void FailEachStep(Status forced, Request request) {
    for (int rank = 0; rank <= kWorkers; ++rank) {
      // The upper limit only stops the loop if a request never succeeds.
      for (int step = 1; step < 100; ++step) {
        SCOPED_TRACE("process " + std::to_string(rank) + ", step " + std::to_string(step));
        // The temporary stream is destroyed at the end of this statement, which writes and closes
        // the file before the request starts.
        std::ofstream(file) << rank << ' ' << step << ' ' << forced.Code();
        const bool isDone = !Fails(request, forced);
        // Must happen before the summary below, which would otherwise be made to fail itself.
        std::remove(file.c_str());
        const QJPLIM_VARINFO x = AskSummary(address, {"OLD"}, std::array{Text(U"x")}).at(0);
        EXPECT_EQ(x.n, kRows);
        // The rows have the values 0 to 9 with the sum 45. Another sum or count would mean that
        // the failed request changed OLD in some process.
        EXPECT_EQ(x.sum, 45);
        if (isDone || HasFatalFailure()) {
          // A success at the first step would mean that this process has no step where the request
          // can fail, and that nothing was tested.
          EXPECT_GT(step, 1);
          break;
        }
      }
    }
  }

  template <typename Request>
  bool Fails(Request request, Status forced) {
    try {
      request();
    } catch (const RequestFailed& failed) {
      // Other kinds of exceptions aren't caught here, so they end the test.
      EXPECT_EQ(failed.reply.status, forced);
      return true;
    }
    return false;
  }

  // Drops a copy, which no longer exists if a process failed after the client got its name.
  void DropCopy(const std::string& copy, Status forced) {
    try {
      AskDrop(address, copy);
    } catch (const RequestFailed& failed) {
      // Reports the missing copy as the forced failure, so that Fails counts the step as failed
      // and FailEachStep goes on to the next one.
      throw failed.reply.status == ZOLT_E_TABLE_NOT_FOUND ? RequestFailed({.status = forced, .message = {}})
                                                          : failed;
    }
  }

  const std::string file = testing::TempDir() + "force_failure_" + std::to_string(getpid());
  RowLayout layout;
};

TEST_F(ForcedFailures, EndARequestInAllProcesses) {
  Load("OLD");
  const auto compute = [&] { AskNumRows(address, {"OLD", U"y > 3", {U"y"}, U"y = x * 2;"}); };
  const auto addColumn = [&] {
    AskAddColumn(address, "OLD", U"z", U"z = x + 1");
    AskRemoveColumn(address, "OLD", U"z");
  };
  const auto load = [&] {
    // Uses the same name each time, so a failed upload must not leave the name occupied for the
    // next step.
    Load("NEW");
    AskDrop(address, "NEW");
  };
  const auto pack = [&](Status forced) {
    DropCopy(AskCompression(address, {"OLD"}, CompressionMode::Compress).copy, forced);
  };
  // The same steps are repeated with different codes, since the client must receive the code that
  // was forced and not a general one.
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_WHERE_INVALID, ZOLT_E_CLIENT_IO}) {
    FailEachStep(forced, [&] { AskSummary(address, {"OLD", U"x > 3"}); });
    FailEachStep(forced, [&] { AskTable(address, "OLD"); });
    FailEachStep(forced, compute);
    FailEachStep(forced, addColumn);
    FailEachStep(forced, load);
    FailEachStep(forced, [&] { pack(forced); });
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    const auto tables = Process(rank).Data<LoadedTables>().list.All();
    ASSERT_EQ(tables.size(), 1u);
    // The column z was added and removed many times, and no trace of it may be left.
    EXPECT_EQ(tables[0]->computed, nullptr);
  }
}

// No partial file or table may remain, in a folder or in Hadoop.
TEST_F(ForcedFailures, LeaveFilesUnchanged) {
  const std::string folder = file + "_files", home = folder + "/home";
  InstallHadoopHelper(folder);
  std::filesystem::create_directories(home);
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_DIR", FromAscii(folder)).Ok());
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.HADOOP_HOME", FromAscii(home)).Ok());
  char machine[256];
  gethostname(machine, sizeof machine);  // as the helper names it
  // All processes run on this machine, so the list of hosts has its name once for each of the
  // kWorkers + 1 processes.
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) Process(rank).hosts.assign(kWorkers + 1, machine);
  Load("OLD");
  for (const bool isInHadoop : {false, true}) {
    if (!isInHadoop) {
      // With this prefix, the files are directly in the home folder. In the second round, the
      // prefix is removed and the files are listed in the folder "names" of the helper.
      EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(home)).Ok());
    } else {
      host->RemoveNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX");
    }
    const std::string files = isInHadoop ? home + "/names" : home;
    const auto save = [&](bool csv) {
      (void)AskSave(address, {"OLD"}, {.path = "t.all", .replace = true, .csv = csv});
    };
    const auto load = [&] { AskDrop(address, AskLoad(address, "t.all")); };
    // Creates the file first, so that it is included in the count below. Later calls replace it
    // and must not change the number of files.
    save(false);
    const auto count = [&] {
      return std::distance(std::filesystem::directory_iterator(files), std::filesystem::directory_iterator());
    };
    const auto before = count();
    for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_CLIENT_IO}) {
      FailEachStep(forced, [&] {
        save(false);
        // Reached only if the save succeeds, which is after failures at all earlier steps. Partial
        // files of any of them would still be counted here.
        EXPECT_EQ(count(), before);
      });
      FailEachStep(forced, load);
    }
    FailEachStep(ZOLT_E_NO_MEMORY, [&] { save(true); });
    // The CSV file is the one additional file. Failed attempts to write it must leave no others.
    EXPECT_EQ(count(), before + 1);
  }
  // Rows without headers, one of which extends over two blocks.
  const std::string rows(kRows * sizeof(double), ' ');
  std::ofstream(home + "/names/t.all.ulbhdat") << "first\nsecond\n";
  // The 80 bytes of the ten rows are split into 68 and 12. As 68 = 8 * 8 + 4, the ninth row has
  // four bytes in each block, and the tenth is entirely in the second.
  std::ofstream(home + "/blocks/current/first") << rows.substr(12);
  std::ofstream(home + "/blocks/current/second") << rows.substr(rows.size() - 12);
  FailEachStep(ZOLT_E_NO_MEMORY, [&] { AskDrop(address, AskLoad(address, "t.all")); });
  std::filesystem::remove_all(folder);
}

// Requests with other code paths and replies.
TEST_F(ForcedFailures, EndRequestsOfEveryKind) {
  Load("OLD");
  // Sends a header and any further parts as they are, for requests that are made without a client
  // function here. A failure must show up in Expect, as nothing is read after it.
  const auto ask = [&](QJPLIM_ACTION header, const auto&... words) {
    Connection connection(address);
    connection.Write(header);
    (connection.Write(words), ...);
    connection.Authenticate();
    connection.Expect();
  };
  const auto loadPartitions = [&] {
    TableUpload upload(address, "NEW", *layout.Columns(),
                       {.recordLength = 8, .partitionBy = Text(U"x\0", 2), .orderBy = Text(U"x\0", 2)});
    for (int row = 0; row < kRows; ++row) upload.Send(RowWriter(layout).Add(row % 3 + 0.0).Take());
    upload.Finish();
    AskDrop(address, "NEW");
  };
  QJPLIM_ACTION withLog = MakeHeader(action::distributionInfo, "OLD");
  withLog.flags |= flag::computedColumns;
  withLog.flags2 |= flag2::debugTable;
  // The length counts the three characters "y=1", which are sent separately after this structure.
  QJPLIM_COMPUTEDCOL_PARMS column{.name = {U'y'}, .expressionLength = 3, .expression = {}};
  QJPLIM_ACTION lifetime = MakeHeader(action::setTableLifetime, "OLD");
  lifetime.value1 = 0;
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_CLIENT_IO}) {
    FailEachStep(forced, loadPartitions);
    FailEachStep(forced, [&] { ask(MakeHeader(action::partitionInfo, "OLD")); });
    FailEachStep(forced, [&] { ask(withLog, column, std::array{U'y', U'=', U'1'}); });
    FailEachStep(forced, [&] { ask(lifetime); });

    // FailEachStep ends with one success for each process, and each success uses up one copy, so
    // there must be kWorkers + 1 of them.
    std::vector<std::string> copies;
    for (int rank = 0; rank <= kWorkers; ++rank) {
      copies.push_back(AskCompression(address, {"OLD"}, CompressionMode::Compress).copy);
    }
    FailEachStep(forced, [&] {
      AskRename(address, copies.back(), "KEPT");
      // Happens only after a successful rename. If it fails, the next step needs the same copy
      // under its old name.
      copies.pop_back();
      AskDrop(address, "KEPT");
    });
  }
  constexpr std::size_t kLogs = 2 * (kWorkers + 1);  // for successful requests
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    // The requests with a log succeed once for each process and each of the two codes, and each
    // success leaves a table. Failed ones must leave none, so only OLD is added to these.
    EXPECT_EQ(Process(rank).Data<LoadedTables>().list.All().size(), 1 + kLogs);
  }
}

TEST_F(ForcedFailures, EndRequestsThatDeriveTables) {
  Load("OLD");
  Load("MORE");
  Selection byKey{"OLD"}, looksUp{"OLD"};
  byKey.by.columns = {U"x"};
  // The program looks up values in MORE, so the selection has to name this table as well.
  looksUp.furtherTables = {"MORE"};
  const Text program = U"y = lookup('MORE', 'x', 'x', x);";
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_CLIENT_IO}) {
    FailEachStep(forced, [&] { DropCopy(AskPartition(address, {"OLD"}), forced); });
    FailEachStep(forced, [&] { DropCopy(AskPartition(address, byKey), forced); });
    FailEachStep(forced,
                 [&] { DropCopy(AskDerive(address, {.rows = looksUp, .program = program}), forced); });
    FailEachStep(forced,
                 [&] { DropCopy(AskDerive(address, {.rows = {"OLD"}, .secondTable = "MORE"}), forced); });
    FailEachStep(forced, [&] { DropCopy(AskJoin(address, {"OLD"}, {{"MORE", U"x"}}), forced); });
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    // Only OLD and MORE may remain: the copies from successful rounds are dropped, and those from
    // failed rounds must not exist.
    EXPECT_EQ(Process(rank).Data<LoadedTables>().list.All().size(), 2u);
  }
}

// The processes of the other grid must get the reason, directly or from each other.
TEST_F(ForcedFailures, EndUploadsFromOtherGrids) {
  Load("OLD");
  const auto uploadInParallel = [&] {
    // Each process of the sending grid has an entry of its own, so they can store their reasons
    // without a lock.
    std::array<std::exception_ptr, kWorkers + 1> reasons;
    RunInGrid(kWorkers + 1, [&](Communicator& world) {
      const auto sendRow = [&](const SendRows& send) { send(RowWriter(layout).Add(world.Rank()).Take()); };
      try {
        UploadInParallel(world, address, "NEW", {*layout.Columns(), {.recordLength = 8}, sendRow});
      } catch (const RequestFailed&) {
        // Only failures with a status are kept. Another process may just see that its work was
        // interrupted, which is accepted as long as one of them knows the reason.
        reasons[static_cast<std::size_t>(world.Rank())] = std::current_exception();
      } catch (const std::exception&) {
      }
    });
    for (const std::exception_ptr& reason : reasons) {
      // Passes the first known reason to Fails. If the upload failed but no process learned why,
      // the drop below doesn't find NEW, and its status differs from the forced one.
      if (reason) std::rethrow_exception(reason);
    }
    AskDrop(address, "NEW");
  };
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_CLIENT_IO}) FailEachStep(forced, uploadInParallel);
}

TEST_F(ForcedFailures, EndTheSearchForLevels) {
  Load("OLD");
  qjVar classColumn = NumericColumn(U"x");
  classColumn.measure = 1;
  RowLayout classes;
  classes.AddVar(std::move(classColumn));
  const auto load = [&] {
    // The search for levels is part of this upload, so the first series of failures below hits it
    // there. The second series hits the request for frequencies.
    TableUpload upload(address, "NEW", *classes.Columns(), {.recordLength = 8, .withLevels = true});
    for (int row = 0; row < kRows; ++row) upload.Send(RowWriter(classes).Add(row % 3 + 0.0).Take());
    upload.Finish();
  };
  const Text x[] = {U"x"};
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_CLIENT_IO}) {
    FailEachStep(forced, [&] {
      load();
      // Ends the forced failure before the table is dropped, so that only the upload is affected
      // and NEW is gone before the next step.
      std::remove(file.c_str());
      AskDrop(address, "NEW");
    });
    load();
    FailEachStep(forced, [&] {
      // The values are 0, 1 and 2. The condition leaves only 1 and 2, but the level without rows
      // is still listed.
      EXPECT_EQ(AskFrequencies(address, {"NEW", U"x > 0"}, x).at(0).levels.size(), 3u);
    });
    AskDrop(address, "NEW");
  }
}

TEST_F(ForcedFailures, EndGroupingRequests) {
  Load("OLD");
  const Text x[] = {U"x"};
  const Selection byText{.table = "OLD", .by = {{U"x", U"x"}, {U"4.0"}}};
  // This table is kept for the selection below, and is the second one in the count at the end.
  const std::string listed = AskGroupTable(address, {.table = "OLD", .by = {{U"x"}}}, {});
  const Selection chosen{.table = "OLD", .by = {.chosen = {listed, 2}}};
  const Status forced = ZOLT_E_NO_MEMORY;
  FailEachStep(forced, [&] { AskGroupSummary(address, byText); });
  FailEachStep(forced, [&] {
    AskGroupSummary(address, {.table = "OLD", .by = {.columns = {U"x"}, .mergeLimit = 2}});
  });
  FailEachStep(forced, [&] { DropCopy(AskSummaryTable(address, byText), forced); });
  FailEachStep(forced, [&] { DropCopy(AskGroupTable(address, byText, {}), forced); });
  FailEachStep(forced, [&] { AskGroups(address, byText, {.most = 2}); });
  FailEachStep(forced, [&] { AskTop(address, {"OLD"}, {}); });
  FailEachStep(forced, [&] { EXPECT_EQ(AskGroupSummary(address, chosen).size(), 2u); });
  FailEachStep(forced, [&] { EXPECT_EQ(AskDistinct(address, chosen).size(), 2u); });
  // Six entries are three for each of the two chosen groups.
  FailEachStep(forced, [&] { EXPECT_EQ(AskPercentiles(address, chosen).size(), 6u); });
  FailEachStep(forced, [&] { EXPECT_EQ(AskFrequencies(address, chosen, x).at(0).levels.size(), 2u); });
  FailEachStep(forced, [&] { EXPECT_EQ(AskCrossTab(address, chosen, {.rows = {U"x"}}).size(), 2u); });
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    EXPECT_EQ(Process(rank).Data<LoadedTables>().list.All().size(), 2u);
  }
}

// Enough groups for sorting. In locale order, those of a table are merged as well.
TEST_F(ForcedFailures, EndRequestsWithManyGroups) {
  constexpr int kMany = 200'000;
  // Must come before the layout gets its second column, as Load sends rows of 8 bytes.
  Load("OLD");
  layout.AddChrVar(U"name", 2);
  RowWriter rows(layout);
  // The names repeat after 50 rows, but x differs in each row, so the two columns together form
  // 200,000 groups.
  for (int row = 0; row < kMany; ++row) rows.Add(row + 0.0).Add(std::to_string(row % 50));
  TableUpload upload(address, "MANY", *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  upload.Send(rows.Take());
  upload.Finish();
  const Selection all{.table = "MANY", .by = {.columns = {U"name", U"x"}, .flags2 = flag2::textsByLocale}};
  const Selection first{.table = "MANY", .by = {.columns = {U"x"}, .most = 3}};
  const Status forced = ZOLT_E_NO_MEMORY;
  FailEachStep(forced, [&] { DropCopy(AskAggregateTable(address, all, {.items = {{U"x"}}}), forced); });
  // The selection is limited to three groups, although x has 200,000 different values.
  FailEachStep(forced, [&] { EXPECT_EQ(AskDistinct(address, first, std::array{Text(U"x")}).size(), 3u); });
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    EXPECT_EQ(Process(rank).Data<LoadedTables>().list.All().size(), 2u);
  }
}

// A client that has received a success status learns about a later failure when the connection is closed.
TEST_F(ForcedFailures, EndRequestsThatReturnRows) {
  Load("OLD");
  Load("MORE");
  // The values run from 0 to 9, so the condition leaves the six rows from 4 to 9. The requests
  // below expect this number.
  const Selection rows{"OLD", U"x > 3"};
  // Stored once for all rounds, so failures of requests that use the order must not remove it.
  const std::int32_t kept = AskSortOrder(address, rows, {{U"x", true}});
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_PROGRAM_FAILED}) {
    // For requests whose reply has begun before the failure. A lost connection carries no status,
    // so it is reported to Fails as the forced one. The requests in fetch don't get this allowance
    // and must receive the status itself.
    const auto orLost = [&](const auto& request) {
      FailEachStep(forced, [&] {
        try {
          request();
        } catch (const ConnectionLost&) {
          throw RequestFailed({.status = forced, .message = {}});
        }
      });
    };
    const auto fetch = [&](RowRequest query) {
      query.rows = rows;
      FailEachStep(forced, [&] { EXPECT_EQ(AskRows(address, query).Rows(), 6u); });
    };
    fetch({});
    fetch({.order = {{U"x", true}}});
    fetch({.storedOrder = kept});
    FailEachStep(forced, [&] { AskSortOrder(address, {"MORE"}, {{U"x"}}); });
    const ScoreRequest program{rows, U"y = x;"};
    orLost([&] { EXPECT_EQ(Collect(*OpenScores(address, program)).Rows(), 6u); });
    FailEachStep(forced, [&] { DropCopy(AskScoredTable(address, program), forced); });
    orLost([&] {
      RecordStream stream(address, {U"x", U"more"}, {U"z"}, U"z = more;", {"OLD"});
      for (const double x : {1., 2., 12.}) {
        stream.Send(1, {x, 7});
        // The result is read before the next record is sent, so the server must answer without
        // waiting for the end of the input. As z repeats the second column, 7 comes back even for
        // 12, which isn't a value in OLD.
        EXPECT_EQ(stream.Read(1), std::vector<double>{7});
      }
      stream.Finish();
    });
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    EXPECT_EQ(Process(rank).Data<LoadedTables>().list.All().size(), 2u);
  }
}

// Changes must take place in all processes or in none.
TEST_F(ForcedFailures, LeaveRowsUnchanged) {
  Load("OLD");
  Load("MORE");
  // MORE now has the values 100 to 109, which can be told from the 0 to 9 of OLD after they have
  // been appended.
  AskUpdate(address, {"MORE"}, U"x = x + 100");
  AskAddColumn(address, "OLD", U"y", U"y = 2 * x");
  const auto append = [&] {
    TableAppend target(address, "OLD", {8});
    for (int row = 0; row < kRows; ++row) target.Send(RowWriter(layout).Add(100 + row).Take());
    target.Finish();
    // The failure may only hit the change itself. If undoing it failed, OLD would keep the new
    // rows and the sum in FailEachStep would be wrong.
    std::remove(file.c_str());
    // New rows have y from 200 to 218, and old ones at most 18. Finding all ten this way also
    // shows that y was computed for the appended rows.
    EXPECT_EQ(AskDeleteRows(address, {"OLD", U"y >= 200"}, DeleteMode::Purge).changed, kRows);
  };
  const auto update = [&] {
    // If only some processes made this change, the sum would be between 45 and 55 instead of the
    // 45 that FailEachStep expects after a failure.
    AskUpdate(address, {"OLD"}, U"x = x + 1");
    std::remove(file.c_str());
    AskUpdate(address, {"OLD"}, U"x = x - 1");
  };
  const auto remove = [&] {
    AskDeleteRows(address, {"OLD", U"x < 5"});
    std::remove(file.c_str());
    // Brings back the rows with x below 5, so that OLD has ten rows again for the next step.
    AskDeleteRows(address, {"OLD"}, DeleteMode::Restore);
  };
  const auto appendTable = [&] {
    AskAppendTables(address, {"OLD"}, std::array<std::string, 1>{"MORE"});
    std::remove(file.c_str());
    // Removes just the rows that came from MORE.
    AskDeleteRows(address, {"OLD", U"x >= 100"}, DeleteMode::Purge);
  };
  for (const Status forced : {ZOLT_E_NO_MEMORY, ZOLT_E_CLIENT_IO}) {
    FailEachStep(forced, append);
    FailEachStep(forced, update);
    FailEachStep(forced, remove);
    FailEachStep(forced, appendTable);
  }
}

// The processes have some of the points each, and agree repeatedly while they merge their results.
TEST_F(ForcedFailures, EndASearchForClusters) {
  Load("OLD");
  RowWriter rows(layout);
  // The integer division adds a gap after each hundred rows: the values 0 to 99 are followed by
  // 110 to 209. Neighbors are 1 apart within a hundred and 11 between them, so a distance of 1
  // gives 2000 / 100 = 20 clusters.
  for (int row = 0; row < 2000; ++row) rows.Add(row + row / 100 * 10.0);
  TableUpload upload(address, "MANY", *layout.Columns(), {.recordLength = 8});
  upload.Send(rows.Take());
  upload.Finish();
  ClusterRequest query{.columns = {U"x"}};
  query.parameters.method = ClusterParms::kDensity;
  query.parameters.clusterEps = 1;
  query.parameters.numSamples = 1;
  FailEachStep(ZOLT_E_NO_MEMORY,
               [&] { EXPECT_EQ(AskClusters(address, {"MANY"}, query).clusters.size(), 20U); });
}

// Any process may fail, during or after a scan.
TEST_F(ForcedFailures, EndRequestsWhenOneProcessLacksMemory) {
  constexpr int kMany = 300'000;
  const std::string exported = file + ".zolt";
  TableUpload upload(address, "MANY", *layout.Columns(), {.recordLength = 8});
  RowWriter rows(layout);
  // All values differ, so grouping by x needs memory for 300,000 groups.
  for (int row = 0; row < kMany; ++row) rows.Add(row + 0.0);
  upload.Send(rows.Take());
  upload.Finish();
  ExportTable(address, "MANY", {}, exported);
  const Selection byValue{.table = "MANY", .by = {{U"x"}}};
  const auto restore = [&] { ImportTable(address, exported, "AGAIN"); };
  const auto list = [&] { AskGroups(address, byValue, {.ranking = {.by = Ranking::Rows}}); };
  const auto keep = [&] { AskDrop(address, AskGroupTable(address, byValue, {})); };
  for (std::size_t full = 0; full <= kWorkers; ++full) {
    // Leaves this one process practically no memory, while the others keep their normal limit.
    Process(full).memoryPercent = 1e-6;
    EXPECT_TRUE(Fails(list, ZOLT_E_MEMORY_LIMIT));
    EXPECT_TRUE(Fails(keep, ZOLT_E_MEMORY_LIMIT));
    EXPECT_EQ(Fails(restore, ZOLT_E_MEMORY_LIMIT), full < kWorkers);  // the coordinator stores no rows
    // Only the last round stores the table, because the process without memory is then the
    // coordinator.
    if (full == kWorkers) AskDrop(address, "AGAIN");
    // Runs while the limit is still in force: a request that needs little memory must work, and
    // MANY must be complete.
    EXPECT_EQ(AskSummary(address, {"MANY"}, std::array{Text(U"x")}).at(0).n, kMany);
    // Lifts the limit before the next round, so that a single process is short of memory at a
    // time.
    Process(full).memoryPercent = 100;
  }
  // The same request succeeds now, so the failures above came from the limit and left nothing that
  // blocks it.
  EXPECT_FALSE(Fails(list, ZOLT_E_MEMORY_LIMIT));
  std::remove(exported.c_str());
}

}  // namespace
}  // namespace zolt
