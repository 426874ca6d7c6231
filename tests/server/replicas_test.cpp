// Read replicas of a grid.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "client/changes.h"
#include "client/columns.h"
#include "client/groups.h"
#include "client/models.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/descriptors.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "results/model_tables.h"
#include "server/status_block.h"
#include "tables/columns/row_layout.h"
#include "tests/failure.h"
#include "tests/row_lines.h"
#include "tests/server_program.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ReplicasTest : public testing::Test {
 protected:
  static constexpr int kProcesses = 3;

  explicit ReplicasTest(const std::string& copies = "2", const std::string& log = "none")
      : grid(kProcesses, {"--children", copies, "--log", log}) {}

  // Returns rows with the numbers from `first` on.
  static std::vector<std::byte> Rows(double first, int count) {
    RowWriter rows(Layout());
    for (int i = 0; i < count; ++i) rows.Add(first + i);
    return rows.Take();
  }
  void AddTable(const std::string& name, int count, std::int32_t copies = 0) const {
    QJPLIM_ACTION header = MakeHeader(action::addTable, name);
    header.flags |= upload::plainTexts;
    header.importFlags = copies;
    Connection connection(server);
    connection.Write(header);
    connection.Authenticate();
    connection.Write(ReceiveKeys(connection).Code());
    DescribeTable(connection, *Layout().Columns(), {.recordLength = 8});
    if (count > 0) {
      connection.Write(std::int64_t{8} * count);
      connection.Write(std::span<const std::byte>(Rows(1, count)));
    }
    connection.Write(std::int64_t{0});
    connection.Write(std::int32_t{0});
    connection.Expect();
  }
  void Append(const std::string& name, double first, int count) const {
    TableAppend append(server, name, {.rowLength = 8});
    append.Send(Rows(first, count));
    append.Finish();
  }
  double Sum(const std::string& table) const { return AskSummary(server, {table})[0].sum; }

  // Returns the size of the table in each replica, in bytes, by process.
  std::vector<double> Copies(const std::string& table) const {
    const QJTable rows = AskRows(
        server, {{"_T_TABLEMEMORY", U"Tablename = '" + FromAscii(table) + U"'"}, {U"ChildSMPTableMemory"}});
    const auto numbers = rows.Columns()[0].Numbers();
    return {numbers.begin(), numbers.end()};
  }
  int CountCopies(const std::string& table) const {
    return static_cast<int>(std::ranges::count_if(Copies(table), [](double bytes) { return bytes > 0; }));
  }

  // Returns the process ids of the replicas.
  std::vector<pid_t> Replicas() const {
    std::vector<pid_t> all;
    for (const pid_t member : grid.ProcessIds()) {
      for (const pid_t replica : ServerProgram::ChildrenOf(member)) all.push_back(replica);
    }
    return all;
  }
  // Returns the published figures of the replicas.
  std::vector<RuntimeStatusBlock> Figures() const {
    std::vector<RuntimeStatusBlock> all;
    for (const pid_t replica : Replicas()) {
      for (const auto& file : std::filesystem::directory_iterator("/dev/shm")) {
        if (!file.path().filename().string().ends_with("_" + std::to_string(replica))) continue;
        RuntimeStatusBlock& figures = all.emplace_back();
        std::ifstream(file.path(), std::ios::binary).read(reinterpret_cast<char*>(&figures), sizeof figures);
      }
    }
    return all;
  }
  // Returns the number of requests that they have completed.
  int CompletedRequests() const {
    int sum = 0;
    for (const RuntimeStatusBlock& replica : Figures()) sum += replica.completed;
    return sum;
  }

  const FastPathDisabled together;  // otherwise the General would answer queries on small tables
  ServerProgram grid;
  const ServerAddress server = grid.Address();

 private:
  static RowLayout Layout() {
    RowLayout layout;
    layout.AddNumVar(U"x");
    return layout;
  }
};

TEST_F(ReplicasTest, ReturnCurrentResults) {
  EXPECT_THAT(Replicas(), IsEmpty());  // replicas start with the first table
  AddTable("T", 1000);
  const auto has = [](std::int32_t rank) { return testing::Field(&RuntimeStatusBlock::rank, rank); };
  EXPECT_THAT(Figures(), testing::UnorderedElementsAre(has(0), has(1), has(2)));
  EXPECT_EQ(CountCopies("T"), 2);
  const int before = CompletedRequests();
  EXPECT_EQ(Sum("T"), 500'500);
  EXPECT_EQ(AskNumRows(server, {"T", U"x > 990"}), 10);
  EXPECT_FALSE(Failure([&] { (void)AskNumRows(server, {"T", U"y > 990"}); }).message.empty());
  Text many = U"x in (";  // more than can be forwarded with a connection
  for (int i = 0; i < 3000; ++i) many += FromAscii(std::to_string(i * 2) + " ");
  EXPECT_EQ(AskNumRows(server, {"T", many + U")"}), 500);
  Await([&] { return CompletedRequests() >= before + 4; });

  // Rows must have the same order as in the grid.
  const RowRequest ten{.rows = {"T"}, .first = 500, .count = 10};
  const auto ofChild = AskRows(server, ten);
  (void)AskSortOrder(server, {"T"}, {{U"x"}});  // from now on the grid itself returns rows
  const auto ofGrid = AskRows(server, ten);
  EXPECT_THAT(ofChild.Columns()[0].Numbers(), testing::ElementsAreArray(ofGrid.Columns()[0].Numbers()));

  Append("T", 1001, 10);
  EXPECT_EQ(Sum("T"), 510'555);
  EXPECT_EQ(CountCopies("T"), 2);
  AskAddColumn(server, "T", U"twice", U"twice = 2 * x");
  EXPECT_EQ(AskSummary(server, {"T"})[1].sum, 2 * 510'555);
  EXPECT_EQ(AskDeleteRows(server, {"T", U"x > 1000"}).deleted, 10);
  EXPECT_EQ(Sum("T"), 500'500);
  EXPECT_EQ(AskUpdate(server, {"T", U"x = 1"}, U"x = 2"), 1);
  EXPECT_EQ(Sum("T"), 500'501);
  EXPECT_EQ(CountCopies("T"), 2);

  AskDrop(server, "T");
  AddTable("T", 10);  // the replicas have space for another table of this name
  EXPECT_EQ(CountCopies("T"), 2);
  EXPECT_EQ(Sum("T"), 55);
}

// Validation rows are identified by row number, which counts deleted rows, too.
TEST_F(ReplicasTest, ReserveTheSameRowsForValidation) {
  ModelRequest fit{.response = U"x", .effects = {{U"y"}}};
  fit.parameters.selectTables = model_table::parameterEstimates;
  fit.parameters.validationFraction = 0.3;
  fit.parameters.validationSeed = 1;
  std::vector<std::vector<double>> estimates;
  for (const auto& [name, copies] : {std::pair("T", 2), {"NONE", -1}}) {
    AddTable(name, 1000, copies);
    AskAddColumn(server, name, U"y", U"y = mod(x, 7)");
    EXPECT_EQ(AskDeleteRows(server, {name, U"mod(x, 5) = 2"}).deleted, 200);
    const ModelResult answer = AskFitModel(server, {name}, fit);
    const auto found = Numbers(*answer.Find(U"ParameterEstimates", 0), U"Estimate");
    estimates.emplace_back(found.begin(), found.end());
  }
  EXPECT_THAT(estimates[0], testing::Pointwise(testing::DoubleNear(1e-9), estimates[1]));
}

TEST_F(ReplicasTest, StoreTheRequestedNumberOfCopies) {
  AddTable("NONE", 10, -1);
  AddTable("ONE", 10, 1);
  AddTable("ALL", 10, 100);
  AddTable("EMPTY", 0);
  EXPECT_EQ(CountCopies("NONE"), 0);
  EXPECT_EQ(CountCopies("ONE"), 1);
  EXPECT_EQ(CountCopies("ALL"), kProcesses);
  EXPECT_EQ(CountCopies("EMPTY"), 0);
  Append("EMPTY", 1, 4);  // its first rows
  EXPECT_EQ(CountCopies("EMPTY"), 2);
  EXPECT_EQ(Sum("EMPTY"), 10);
}

TEST_F(ReplicasTest, RunConcurrentClients) {
  const std::string names[] = {"A", "B", "C"};
  for (const std::string& name : names) AddTable(name, 1000);
  constexpr int kClients = 6, kTimes = 8;
  std::vector<std::jthread> clients;
  for (int client = 0; client < kClients; ++client) {
    clients.emplace_back([&, name = names[client % std::size(names)]] {
      for (int i = 0; i < kTimes; ++i) Append(name, 1, 1);
    });
    clients.emplace_back([&] {
      for (int i = 0; i < kTimes; ++i) {
        const std::string made = AskScoredTable(server, {.rows = {"A", U"x > 1"}, .program = U"y = 2 * x"});
        EXPECT_EQ(StatusOfRequest([&] { EXPECT_EQ(Sum(made), 2 * 500'499); }), Status());
      }
    });
  }
  clients.clear();
  for (const std::string& name : names) {
    EXPECT_EQ(Sum(name), 500'500 + 2 * kTimes);
    Await([&] { return CountCopies(name) == 2; });
  }
}

// A grid without replicas, except for tables whose clients request them.
struct RequestedReplicasTest : ReplicasTest {
  RequestedReplicasTest() : ReplicasTest("0") {}
};

TEST_F(RequestedReplicasTest, FollowChangesOfTables) {
  AddTable("OTHER", 10);
  EXPECT_THAT(Replicas(), IsEmpty());
  AddTable("T", 10, 2);
  EXPECT_EQ(CountCopies("T"), 2);
  Append("T", 11, 1);
  EXPECT_EQ(Sum("T"), 66);
  Await([this] { return Copies("T") == std::vector<double>{88, 88, 0}; });
  EXPECT_EQ(CountCopies("OTHER"), 0);
}

TEST_F(ReplicasTest, CopyAllPropertiesOfTables) {
  RowLayout layout;
  layout.AddChrVar(U"kind", 8);
  layout.AddNumVar(U"x");
  RowWriter rows(layout);
  for (int i = 0; i < 600; ++i) rows.Add(i % 3 == 0 ? "a" : "b").Add(i);
  const std::vector<std::byte> all = rows.Take();
  const auto load = [&](const std::string& name, UploadOptions options) {
    options.recordLength = 16;
    TableUpload upload(server, name, *layout.Columns(), options);
    upload.Send(all);
    upload.Finish();
    EXPECT_EQ(CountCopies(name), 2) << name;
  };
  const Text kind(U"kind\0", 5), order(U"-x\0", 3);
  load("PARTED", {.recordLength = 0, .partitionBy = kind, .orderBy = order});
  load("SCATTERED", {.recordLength = 0, .partitionBy = Text(U"x\0", 2)});
  load("LEVELLED", {.recordLength = 0, .withLevels = true});
  load("COMPRESSED", {.recordLength = 0, .compress = true});
  for (const std::string name : {"PARTED", "SCATTERED", "LEVELLED", "COMPRESSED"}) {
    const int before = CompletedRequests();
    const auto groups = AskGroupSummary(server, {.table = name, .by = {.columns = {U"kind"}}});
    ASSERT_EQ(groups.size(), 2) << name;
    EXPECT_EQ(groups[0].columns[0].sum, 59'700) << name;
    EXPECT_EQ(groups[1].columns[0].sum, 120'000) << name;
    EXPECT_EQ(AskColumnInfo(server, name)[0].record.isClass, name == "LEVELLED");
    Await([&] { return CompletedRequests() >= before + 2; });

    const RowRequest some{.rows = {name}, .first = 100, .count = 300};
    const auto ofChild = AskRows(server, some);
    (void)AskSortOrder(server, {name}, {{U"x"}});  // from now on the grid itself returns rows
    const auto ofGrid = AskRows(server, some);
    EXPECT_THAT(ofChild.Columns()[1].Numbers(), testing::ElementsAreArray(ofGrid.Columns()[1].Numbers()))
        << name;
  }

  AskRename(server, AskCompression(server, {"PARTED"}, CompressionMode::Compress).copy, "PACKED");
  const auto groups = AskGroupSummary(server, {.table = "PACKED", .by = {.columns = {U"kind"}}});
  ASSERT_EQ(groups.size(), 2);
  EXPECT_EQ(groups[0].columns[0].sum, 59'700);
  EXPECT_EQ(groups[1].columns[0].sum, 120'000);
}

TEST_F(ReplicasTest, KeepTablesInUse) {
  AddTable("T", 10);
  AskDropWhenIdle(server, "T", std::chrono::seconds(3));
  for (int i = 0; i < 70; ++i) {
    EXPECT_EQ(Sum("T"), 55);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

TEST_F(ReplicasTest, ReturnTablesThatTheGridNeeds) {
  AddTable("T", 1000);
  const auto make = [&] { return AskScoredTable(server, {.rows = {"T"}, .program = U"y = 2 * x"}); };
  const int before = CompletedRequests();
  const std::string renamed = make(), source = make(), dropped = make();
  EXPECT_GE(CompletedRequests(), before + 2);
  EXPECT_EQ(Sum(renamed), 1'001'000);  // while only a replica has it

  AskRename(server, renamed, "KEPT");
  EXPECT_EQ(Sum("KEPT"), 1'001'000);
  EXPECT_EQ(CountCopies("KEPT"), 2);
  EXPECT_EQ(StatusOfRequest([&] { (void)Sum(renamed); }), ZOLT_E_TABLE_NOT_FOUND);

  const std::vector<std::string> sources = {source};
  EXPECT_EQ(AskAppendTables(server, {"KEPT"}, sources), 2000);
  EXPECT_EQ(Sum("KEPT"), 2'002'000);
  EXPECT_EQ(Sum(source), 1'001'000);

  AskDrop(server, dropped);
  EXPECT_EQ(StatusOfRequest([&] { (void)Sum(dropped); }), ZOLT_E_TABLE_NOT_FOUND);

  const std::string groups = AskGroupTable(server, {.table = "T", .by = {{U"x"}}}, {});
  EXPECT_EQ(AskGroupSummary(server, {.table = "T", .by = {.chosen = {groups, 2}}}).size(), 2u);

  AskRename(server, AskCompression(server, {"T"}, CompressionMode::Compress).copy, "PACKED");
  EXPECT_EQ(Sum("PACKED"), 500'500);
  // It is compressed, so there is a copy.
  EXPECT_FALSE(AskCompression(server, {"PACKED"}, CompressionMode::Uncompress).copy.empty());
}

// The grid has the keys of the copies, even if its General is on another machine.
TEST_F(ReplicasTest, GetKeysFromOtherMachines) {
  AddTable("T", 10, kProcesses);
  for (const RuntimeStatusBlock& replica : Figures()) {
    const Descriptor line(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {}, .sin_zero = {}};
    const auto* const end = reinterpret_cast<const sockaddr*>(&address);
    address.sin_addr.s_addr = inet_addr("127.0.0.2");
    ASSERT_EQ(bind(line.Number(), end, sizeof address), 0);
    address.sin_addr.s_addr = inet_addr("127.0.0.1");
    address.sin_port = htons(static_cast<std::uint16_t>(replica.port));
    ASSERT_EQ(connect(line.Number(), end, sizeof address), 0);
    const auto channel = SocketOf(line);
    const QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
    (void)channel->WriteAll(std::as_bytes(std::span(&header, 1)));
    struct {
      ServerHello hello;
      std::int32_t status, length;
    } challenge;
    ASSERT_TRUE(channel->ReadExactly(std::as_writable_bytes(std::span(&challenge, 1))).status.Ok());
    Text store(static_cast<std::size_t>(challenge.length), U' ');
    ASSERT_TRUE(channel->ReadExactly(std::as_writable_bytes(std::span(store))).status.Ok());
    EXPECT_NE(store.find(U"/T."), Text::npos) << ToUtf8(store);
  }
}

TEST_F(ReplicasTest, AcceptOnlyTheirGrid) {
  const QJPLIM_ACTION name = MakeHeader(action::addRankTempTable);
  const auto askAsAdministrator = [&] {
    Connection connection(server);
    connection.Write(name);
    connection.Authenticate();
  };
  EXPECT_EQ(StatusOfRequest(askAsAdministrator), ZOLT_E_INVALID_OPTION);  // there are no replicas yet
  AddTable("T", 10);
  const std::string table = AskScoredTable(server, {.rows = {"T"}, .program = U"y = 2 * x"});
  QJPLIM_ACTION drop = MakeHeader(action::dropTable, table);
  drop.flags |= flag::fromReplica;
  for (const QJPLIM_ACTION& header : {name, drop}) {
    Connection connection(server);
    connection.Write(header);
    connection.AnswerChallenge(ProtectionEntry::kNoKey);
    EXPECT_TRUE(connection.ReadStatus().status.Failed());
  }
  EXPECT_EQ(Sum(table), 110);
}

// A grid and replicas that write logs.
struct LoggedReplicasTest : ReplicasTest {
  LoggedReplicasTest() : ReplicasTest("1", "standard") {}

  // Returns the log entries of the grid.
  std::string Log() const {
    std::string all;
    for (const pid_t member : grid.ProcessIds()) {
      for (const auto& file : std::filesystem::directory_iterator("/tmp")) {
        const std::string end = "." + std::to_string(member) + ".ulbzolt.log";
        std::error_code gone;
        // Older files belong to killed servers whose process ids were reused.
        const bool isItsOwn =
            file.path().string().ends_with(end) && file.last_write_time(gone) >= kProgramBegin && !gone;
        if (isItsOwn) std::getline(std::ifstream(file.path()), all, '\0');
      }
    }
    return all;
  }
};

TEST_F(LoggedReplicasTest, ReportCompletedRequestsToTheGrid) {
  AddTable("T", 10);
  EXPECT_THROW(AskSummary(server, {"T"}, std::array{Text(U"none")}), RequestFailed);
  std::string log;
  Await([&] { return (log = Log()).find("=Summary ") != log.npos && log.ends_with('\n'); });
  EXPECT_THAT(log.substr(log.find("=Summary ")),
              HasSubstr("StatusMsg=Column \"none\" was not found in table \"T\"."));
  const int before = CompletedRequests();
  EXPECT_EQ(AskRows(server, {.rows = {"T"}, .columns = {U"x"}, .first = 3, .count = 2}).Rows(), 2u);
  Await([&] { return (log = Log()).find("=FetchRows ") != log.npos && log.ends_with('\n'); });
  EXPECT_GT(CompletedRequests(), before);
  for (const std::string item : {"VarNames=x", "From=3", "To=4"}) {
    EXPECT_THAT(log.substr(log.find("=FetchRows ")), HasSubstr(item));
  }
}

TEST_F(ReplicasTest, LeaveNothingBehind) {
  AddTable("T", 10);
  std::vector<pid_t> all = grid.ProcessIds();
  for (const pid_t replica : Replicas()) all.push_back(replica);
  EXPECT_EQ(all.size(), 2 * kProcesses);
  grid.Stop();
  EXPECT_THAT(FilesOf(all), IsEmpty());
}

TEST_F(ReplicasTest, EndWhenTheGridIsKilled) {
  AddTable("T", 10);
  std::vector<pid_t> all = grid.ProcessIds();
  for (const pid_t replica : Replicas()) all.push_back(replica);
  for (const pid_t member : grid.ProcessIds()) kill(member, SIGKILL);
  (void)grid.Wait();
  for (const pid_t process : all) Await([process] { return kill(process, 0) != 0; });
  EXPECT_THAT(FilesOf(all), IsEmpty());
}

TEST_F(ReplicasTest, AreReplacedByOthersOrTheGridWhenTheyDie) {
  AddTable("T", 1000);
  const std::string lost = AskScoredTable(server, {.rows = {"T"}, .program = U"y = 2 * x"});
  const std::vector<pid_t> replicas = Replicas();
  for (const pid_t replica : replicas) {
    kill(replica, SIGKILL);
    Await([replica] { return FilesOf({replica}).empty(); });
    EXPECT_EQ(Sum("T"), 500'500);
  }
  EXPECT_THAT(Replicas(), IsEmpty());
  EXPECT_EQ(StatusOfRequest([&] { (void)Sum(lost); }), ZOLT_E_CONNECT_FAILED);
  EXPECT_EQ(StatusOfRequest([&] { AskRename(server, lost, "KEPT"); }), ZOLT_E_CONNECT_FAILED);
  AskDrop(server, lost);
  AddTable("LATER", 10);
  EXPECT_EQ(Sum("LATER"), 55);
  grid.Stop();
}

// The replicas die while they process many queries. Clients may get a failure, but no wrong result.
TEST_F(ReplicasTest, LeaveNoClientWaitingWhenTheyDie) {
  AddTable("T", 1000);
  std::atomic<int> answers = 0;
  std::atomic<bool> isOver = false;
  const auto ask = [&] {
    while (!isOver) {
      try {
        EXPECT_EQ(Sum("T"), 500'500);
        ++answers;
      } catch (const RequestFailed& failure) {
        EXPECT_EQ(failure.reply.status, ZOLT_E_CONNECT_FAILED);
      } catch (const ConnectionLost&) {
      }
    }
  };
  std::vector<std::jthread> clients;
  while (clients.size() < 8) clients.emplace_back(ask);
  const auto awaitMore = [&] { Await([&, enough = answers + 50] { return answers >= enough; }); };
  for (const pid_t replica : Replicas()) {
    awaitMore();
    kill(replica, SIGKILL);
  }
  awaitMore();
  isOver = true;
}

// The grid must get the request that the replica has read already.
TEST_F(ReplicasTest, CanDieDuringARequest) {
  constexpr int kRows = 200'000;
  AddTable("T", kRows);
  ASSERT_EQ(CountCopies("T"), 2);
  std::atomic<bool> areKilled = false;
  const std::jthread killer([&] {
    const std::vector<pid_t> replicas = Replicas();
    const auto isBusy = [](const RuntimeStatusBlock& replica) { return replica.running > 0; };
    Await([&] { return std::ranges::any_of(Figures(), isBusy); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    for (const pid_t replica : replicas) kill(replica, SIGKILL);
    areKilled = true;
  });
  // On a busy machine a request may end before the thread notices it.
  const Selection rows{
      .table = "T", .columns = {U"slow"}, .program = U"slow = x; do i = 1 to 3000; slow = slow + 1; end;"};
  const double sum = kRows * (kRows + 1.) / 2 + 3000. * kRows;
  while (!areKilled) EXPECT_EQ(AskSummary(server, rows, std::array{Text(U"slow")})[0].sum, sum);
}

TEST_F(ReplicasTest, CanDieWhileTheGridFetchesTheirRows) {
  AddTable("T", 5'000'000);
  const std::string made = AskScoredTable(server, {.rows = {"T"}, .program = U"y = 2 * x"});
  std::jthread killer([this] {
    // The transfer takes about four times as long.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    for (const pid_t replica : Replicas()) kill(replica, SIGKILL);
  });
  const Status status = StatusOfRequest([&] { AskRename(server, made, "KEPT"); });
  EXPECT_THAT(status, testing::AnyOf(Status(), ZOLT_E_CONNECT_FAILED));
  killer.join();
  EXPECT_EQ(StatusOfRequest([&] { (void)Sum("KEPT"); }), status.Ok() ? Status() : ZOLT_E_TABLE_NOT_FOUND);
  EXPECT_EQ(Sum("T"), 12'500'002'500'000);
}

TEST_F(ReplicasTest, GetNoCopiesWhenTheyHaveEnded) {
  AddTable("T", 10);
  const pid_t ended = Replicas()[0];
  kill(ended, SIGKILL);
  Await([ended] { return kill(ended, 0) != 0; });
  for (const std::string name : {"A", "B"}) {  // each replica would be used in turn
    AddTable(name, 10);
    EXPECT_EQ(CountCopies(name), 2);
  }
}

TEST_F(ReplicasTest, LeaveNoClientWaitingWhenTheyHang) {
  AddTable("T", 1000);
  const auto stopAll = [this] {
    const std::vector<pid_t> replicas = Replicas();
    for (const pid_t replica : replicas) kill(replica, SIGSTOP);
    return replicas.empty();
  };
  stopAll();
  std::thread asks([this] { EXPECT_EQ(Sum("T"), 500'500); });
  AddTable("LATER", 10);
  asks.join();
  EXPECT_EQ(Sum("LATER"), 55);
  Await(stopAll);  // again, because suspending and continuing the test wakes them
}

}  // namespace
}  // namespace zolt
