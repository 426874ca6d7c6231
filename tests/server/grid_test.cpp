// Table actions of a grid with several processes, which are threads of the test program.
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <random>
#include <set>
#include <thread>

#include "actions/files/wire.h"
#include "actions/groups/wire.h"
#include "actions/rows/wire.h"
#include "client/administration.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/rows.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "tables/columns/row_layout.h"
#include "tests/await.h"
#include "tests/other_user.h"
#include "tests/server/concurrent_clients.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr std::uint64_t kSigningKey = 4711;

class GridTablesTest : public GridTest {
 protected:
  GridTablesTest() { Start({.signingKey = kSigningKey, .memoryPercent = 100}); }
  std::vector<SharedTable> Tables(std::size_t rank) { return Process(rank).Data<LoadedTables>().list.All(); }
};

TEST_F(GridTablesTest, DistributesTheRowsOfATable) {
  constexpr int kRows = 100'000;
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < kRows; row += 1000) {
      std::vector<double> values(1000);
      for (int i = 0; i < 1000; ++i) values[static_cast<std::size_t>(i)] = row + i;
      upload.Send(std::as_bytes(std::span(values)));
    }
    upload.Finish();
  }

  std::set<double> found;
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    ASSERT_EQ(Tables(rank).size(), 1u);
    const TableFile& file = *Tables(rank).front()->file;
    EXPECT_EQ(file.liveRows, kRows);
    EXPECT_EQ(file.LocalRows() == 0, rank == kWorkers);
    for (const TableFile::Place& place : file.Blocks()) {
      for (std::int64_t row = 0; row < place.block->rows; ++row) {
        double value;
        std::memcpy(&value, place.block->stored.data() + row * 8, sizeof value);
        found.insert(value);
      }
    }
  }
  EXPECT_EQ(found.size(), std::size_t{kRows});

  AskDrop(address, "rows");
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) EXPECT_TRUE(Tables(rank).empty());
}

// Rows are returned in the order of their upload, also those that were appended, and where other rows were
// purged or filtered out.
TEST_F(GridTablesTest, KeepsRowsInTheirOrder) {
  constexpr int kRows = 300'000;  // more than one chunk
  RowLayout layout;
  layout.AddNumVar(U"x");
  int next = 0;
  const auto rowsOf = [&](int count) {
    RowWriter rows(layout);
    for (int i = 0; i < count; ++i) rows.Add(next++);
    return rows.Take();
  };
  TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
  for (int count = 1; next + count <= kRows; count = count * 3 + 1) upload.Send(rowsOf(count));
  upload.Finish();
  const auto expect = [&](const RowRequest& query, const std::function<bool(int)>& isThere) {
    std::vector<double> expected;
    for (int i = 0; i < next; ++i) {
      if (isThere(i)) expected.push_back(i);
    }
    const auto found = AskRows(address, query);
    EXPECT_TRUE(std::ranges::equal(found.Columns()[0].Numbers(), expected)) << query.rows.table;
  };
  const auto all = [](int) { return true; };
  expect({{"rows"}}, all);

  const auto append = [&](int count) {
    TableAppend rows(address, "rows", {8});
    rows.Send(rowsOf(count));
    rows.Finish();
  };
  for (const int count : {1, 2, 150'000, 3, 200'000, 500'000, 4}) append(count);
  expect({{"rows"}}, all);

  const auto isLeft = [](int i) { return i % 1000 != 7 && i / 50'000 != 1; };
  AskDeleteRows(address, {"rows", U"mod(x, 1000) = 7 or int(x / 50000) = 1"});
  AskDeleteRows(address, {"rows"}, DeleteMode::Purge);
  expect({{"rows"}}, isLeft);
  const auto isSmall = [&](int i) { return isLeft(i) && (i < 400'000 || i % 3 == 0); };
  expect({{AskPartition(address, {"rows", U"x < 400000 or mod(x, 3) = 0"})}}, isSmall);

  // Rows that are equal in the requested order keep their upload order, too.
  AskAddColumn(address, "rows", U"kind", U"kind = int(x / 100000)");
  expect({.rows = {"rows"}, .order = {{U"kind"}}}, isLeft);
}

TEST_F(GridTablesTest, RedistributesRowsEvenlyOrByKeys) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
  RowWriter rows(layout);
  for (int row = 0; row < 1000; ++row) rows.Add(row);
  upload.Send(rows.Take());
  upload.Finish();
  const auto find = [&](std::size_t rank, const std::string& name) {
    SharedTable table;
    EXPECT_TRUE(Process(rank).Data<LoadedTables>().list.Find(name, table).Ok());
    return table;
  };
  // The first worker process has most of the rows.
  const std::string even = AskPartition(address, {"rows", U"mod(x, 3) = 0 or x < 100"});
  std::vector<std::int64_t> rowCounts;
  for (std::size_t rank = 0; rank < kWorkers; ++rank)
    rowCounts.push_back(find(rank, even)->file->LocalRows());
  EXPECT_THAT(rowCounts, ElementsAre(134, 133, 133));

  Selection byKey{"rows", {}, {U"key"}, U"key = mod(x, 20)"};
  byKey.by.columns = {U"key"};
  const std::string keyed = AskPartition(address, byKey);
  std::set<std::string> keys;
  for (std::size_t rank = 0; rank < kWorkers; ++rank) {
    for (const Partition& partition : find(rank, keyed)->partitions->partitions) {
      EXPECT_EQ(partition.rows, 50);
      EXPECT_TRUE(keys.insert(partition.key).second);
    }
  }
  EXPECT_EQ(keys.size(), 20u);
}

TEST_F(GridTablesTest, ReadsNoTableFilesWithoutAFolder) {
  Connection connection(address);
  connection.Write(MakeHeader(action::directZolt, "/data/sales"));
  connection.AnswerChallenge();
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_CONNECT_FAILED);
}

TEST_F(GridTablesTest, LimitsASignedRequestInAllProcesses) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < 100; ++row) upload.Send(RowWriter(layout).Add(static_cast<double>(row)).Take());
    upload.Finish();
  }
  {
    constexpr std::int32_t kNumRows = 18;
    const std::string token = MakeToken(kSigningKey, {.action = kNumRows, .rowFilter = U"x < 10"});
    QJPLIM_ACTION header = MakeHeader(kNumRows, "ROWS");
    header.flags |= flag::isSigned;
    Connection connection(address);
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.Authenticate();
    connection.Expect();
    EXPECT_EQ(connection.Read<std::int64_t>(), 10);
  }
}

TEST_F(GridTablesTest, ChangesASettingInAllProcesses) {
  QJPLIM_SETPARM parameters{};
  parameters.kind = QJPLIM_SETPARM::kMemoryPercent;
  for (const double percent : {250.0, 0.0, 40.0, std::nan("")}) {
    parameters.value = percent;
    Connection connection(address);
    connection.Write(MakeHeader(action::setParm));
    connection.Authenticate();
    connection.Write(parameters);
    connection.Expect();
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) EXPECT_EQ(Process(rank).memoryPercent, 40);

  Connection unauthenticatedClient(address);
  unauthenticatedClient.Write(MakeHeader(action::setParm));
  unauthenticatedClient.AnswerChallenge(0);
  EXPECT_EQ(unauthenticatedClient.ReadStatus().status, ZOLT_E_SETTINGS_PROTECTION);
}

TEST_F(GridTablesTest, NamesTheMachinesOfAllProcesses) {
  const auto [info, machines] = AskServer(address);
  EXPECT_EQ(info.workerCount, kWorkers);
  EXPECT_THAT(machines, ElementsAre("127.0.0.1", "127.0.0.2", "127.0.0.3", "127.0.0.4"));
}

TEST_F(GridTablesTest, DropsExpiredTablesInAllProcesses) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  for (const char* name : {"a", "b", "c"}) {
    TableUpload(address, name, *layout.Columns(), {.recordLength = 8}).Finish();
  }
  for (const std::size_t table : {0, 2}) Tables(kWorkers)[table]->identity->lifetime = 2;  // expired long ago
  general->Instance().Housekeep();
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    Await([&] { return Tables(rank).size() == 1; });
    EXPECT_EQ(Tables(rank).at(0)->name, "B");
  }
}

TEST_F(GridTest, EndsAfterItsMaximumAgeWhenIdle) {
  Start({.lifetime = 1, .idleTime = 1});
  EXPECT_TRUE(general->Ended().Wait().Ok());
}

// If the worker processes continued with the first requests, the last client would wait for a long time.
TEST_F(GridTablesTest, StopsTheWorkersOnTimeoutOrDisconnection) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
  upload.Send(std::vector<std::byte>(8000));
  upload.Finish();
  Process(kWorkers).maxConcurrent = 1;
  const auto begin = [&](std::int32_t timeLimit, std::uint32_t flags2,
                         std::int32_t action = action::numRows) {
    QJPLIM_ACTION header = MakeHeader(action, "rows");
    header.flags |= flag::computedColumns;
    header.flags2 = flags2;
    header.timeLimit = timeLimit;
    header.whereLength = 5;
    const TextView program = U"y = x; do i = 1 to 90000000; y = y + i; end;";  // takes a second for each row
    Connection connection(address);
    connection.Write(header);
    connection.WriteText(U"y > 1");
    connection.Write(QJPLIM_COMPUTEDCOL_PARMS{
        .name = {}, .expressionLength = static_cast<std::int32_t>(program.size()), .expression = {}});
    connection.WriteText(program);
    connection.Write(std::array{1, 2});
    connection.WriteText(TextView(U"y\0", 2));
    connection.AnswerChallenge();
    return connection;
  };
  Connection late = begin(1, flag2::probeClient);
  late.Expect();  // the client has proved its right to the table
  const StatusReply reply = late.ReadStatus();
  EXPECT_EQ(reply.status, ZOLT_E_TIMEOUT);
  EXPECT_EQ(reply.message, RenderMessage(ZOLT_E_TIMEOUT));
  begin(-1, 0);
  Connection cancelled = begin(-1, 0, action::distinctCount);
  cancelled.Expect();
  cancelled.Write(QJPLIM_DISTINCT_COUNT_PARMS{});
  cancelled.Write('x');
  EXPECT_EQ(cancelled.ReadStatus().status, ZOLT_E_CLIENT_IO);
  EXPECT_EQ(AskNumRows(address, {"rows"}), 1000);
}

// The server sends keep-alives between the steps of an action and before its result.
TEST_F(GridTablesTest, SendsKeepAlivesToUnwatchedClients) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload(address, "rows", *layout.Columns(), {.recordLength = 8}).Finish();
  QJPLIM_ACTION header = MakeHeader(action::compress, "rows");
  header.flags2 = flag2::probeClient;
  Connection connection(address);
  connection.Write(header);
  connection.Authenticate();
  EXPECT_EQ(connection.Read<std::int32_t>(), 0x0F0F0F0F);
  EXPECT_TRUE(connection.ReadStatus().status.Ok());
}

TEST_F(GridTablesTest, RefusesARequestWhenAWorkerCannotStartAThread) {
  const auto ask = [&] {
    Connection connection(address);
    connection.Write(MakeHeader(action::serverVersion));
    return connection.ReadStatus().status;
  };
  grids[1]->World().onAgreement = [](Status) { return ZOLT_E_THREAD_START; };
  EXPECT_EQ(ask(), ZOLT_E_THREAD_START);
  grids[1]->World().onAgreement = nullptr;
  EXPECT_TRUE(ask().Ok());
}

// A client with one connection to each process. The General's is the last.
class DirectClient {
 public:
  DirectClient(const ServerAddress& server, QJPLIM_ACTION header, const std::string& token = {})
      : general(server) {
    header.flags &= ~flag::readByGeneral;
    general.Write(header);
    if (!token.empty()) WriteToken(token);
    const auto workers = general.Read<std::int32_t>();
    for (const auto port : general.Read<std::vector<std::int32_t>>(workers + 1)) {
      if (port != 0) captains.push_back(QJSocket::Connect(server.host, static_cast<std::uint16_t>(port)));
    }
  }

  void WriteToken(const std::string& token) {
    general.Write(static_cast<std::int32_t>(token.size()));
    general.Write(std::as_bytes(std::span(token)));
  }
  template <typename Record>
  void WriteToAllProcesses(const Record& record) {
    general.Write(record);
    for (const auto& captain : captains) Write(*captain, record);
  }
  template <typename Record>
  static void Write(QJSocket& captain, const Record& record) {
    EXPECT_TRUE(captain.WriteAll(std::as_bytes(std::span(&record, 1))).status.Ok());
  }
  template <typename Record>
  static Record Read(QJSocket& captain) {
    Record record;
    EXPECT_TRUE(captain.ReadExactly(std::as_writable_bytes(std::span(&record, 1))).status.Ok());
    return record;
  }

  static std::vector<std::int32_t> ReadAll(QJSocket& captain) {
    std::vector<std::int32_t> words;
    for (std::int32_t word; captain.ReadExactly(std::as_writable_bytes(std::span(&word, 1))).status.Ok();) {
      words.push_back(word);
    }
    return words;
  }

  // Describes a table with one column. Returns the keys of the table.
  std::array<std::uint64_t, 3> BeginTable() {
    std::array<std::uint64_t, 3> keys;
    general.Authenticate();
    for (std::uint64_t& key : keys) {
      general.Read<Text>(general.Read<std::int32_t>());
      key = general.Read<std::uint64_t>();
    }
    RowLayout layout;
    layout.AddNumVar(U"x");
    const auto list = zqjvCreateBlobFromVarList(*layout.Columns());
    WriteToAllProcesses(std::int32_t{0});
    WriteToAllProcesses(static_cast<std::int64_t>(list.size()));
    for (const std::byte byte : list) WriteToAllProcesses(byte);
    WriteToAllProcesses(std::int64_t{0});
    WriteToAllProcesses(std::array<std::int32_t, 5>{kUtf8, 8, 0, 0, 0});
    return keys;
  }

  Connection general;
  std::vector<std::unique_ptr<QJSocket>> captains;
};

TEST_F(GridTablesTest, TakesRowsFromClientsThatConnectToTheWorkers) {
  std::array<std::uint64_t, 3> keys;
  {
    DirectClient client(address, MakeHeader(action::addTable, "ROWS"));
    ASSERT_EQ(client.captains.size(), kWorkers);
    keys = client.BeginTable();
    for (std::size_t rank = 0; rank < kWorkers; ++rank) {
      for (std::size_t row = 0; row <= rank; ++row) {
        DirectClient::Write(*client.captains[rank], std::int64_t{8});
        DirectClient::Write(*client.captains[rank], 1.0);
      }
    }
    client.WriteToAllProcesses(std::int64_t{0});
    client.WriteToAllProcesses(std::int32_t{0});
    client.general.Expect();
  }
  for (std::size_t rank = 0; rank < kWorkers; ++rank) {
    EXPECT_EQ(Tables(rank).at(0)->file->LocalRows(), static_cast<std::int64_t>(rank) + 1);
  }

  // The worker processes ask for the key, too, but only the General sends the result.
  DirectClient client(address, MakeHeader(action::numRows, "ROWS"));
  for (const auto& captain : client.captains) {
    EXPECT_EQ(DirectClient::Read<std::int64_t>(*captain), 0);  // a status, and the length of an empty name
    DirectClient::Write(*captain, std::uint64_t{0});
  }
  client.general.AnswerChallenge(keys[0]);
  client.general.Expect();
  client.general.Expect();
  EXPECT_EQ(client.general.Read<std::int64_t>(), 1 + 2 + 3);
  for (const auto& captain : client.captains) {
    EXPECT_THAT(DirectClient::ReadAll(*captain), ElementsAre(0));  // authorized
  }
}

// Reads the row blocks that a worker process sends itself, without their lengths.
std::vector<double> ReadRuns(QJSocket& captain, std::size_t recordLength) {
  std::vector<double> firstValues;
  EXPECT_EQ(DirectClient::Read<std::int32_t>(captain), 0);  // authorized
  while (const auto bytes = DirectClient::Read<std::int64_t>(captain)) {
    if (bytes < 0) break;
    std::vector<std::byte> run(static_cast<std::size_t>(bytes));
    EXPECT_TRUE(captain.ReadExactly(run).status.Ok());
    EXPECT_TRUE(run.size() % recordLength == 0 && run.size() <= std::max(recordLength, std::size_t{16384}));
    for (std::size_t at = 0; at < run.size(); at += recordLength) {
      std::memcpy(&firstValues.emplace_back(), &run[at], sizeof(double));
    }
  }
  std::byte more;
  EXPECT_TRUE(captain.ReadExactly({&more, 1}).status.Failed());
  return firstValues;
}

TEST_F(GridTablesTest, WorkersSendTheirRowsThemselves) {
  constexpr int kRows = 9216;  // 3072 on each worker process, in more than one block
  RowLayout layout;
  layout.AddNumVar(U"x");
  layout.AddNumVar(U"y");
  TableUpload upload(address, "ROWS", *layout.Columns(), {.recordLength = 16});
  for (int row = 0; row < kRows; ++row) upload.Send(RowWriter(layout).Add(row + 0.0).Add(-row + 0.0).Take());
  upload.Finish();
  AskAddColumn(address, "ROWS", U"z", U"z = x + 1");

  const auto ask = [&](std::int64_t from, std::int64_t to, TextView names, std::vector<std::size_t> counts) {
    QJPLIM_ACTION header = MakeHeader(action::fetchRows, "ROWS");
    const Text where = U"x >= 0 and x ~= 4";
    header.whereLength = static_cast<std::int32_t>(where.size());
    DirectClient client(address, header);
    for (const QJChar each : where) client.WriteToAllProcesses(each);
    for (const auto& captain : client.captains) {
      EXPECT_EQ(DirectClient::Read<std::int64_t>(*captain), 0);
      DirectClient::Write(*captain, std::uint64_t{0});
    }
    client.general.AnswerChallenge();
    QJPLIM_FETCH_PARMS parameters{};
    parameters.from = from;
    parameters.to = to;
    parameters.nameCount = static_cast<std::int32_t>(std::ranges::count(names, U'\0'));
    parameters.nameChars = static_cast<std::int32_t>(names.size());
    client.WriteToAllProcesses(parameters);
    for (const QJChar each : names) client.WriteToAllProcesses(each);

    client.general.Expect();
    client.general.Expect();
    const auto answer = client.general.Read<QJPLIM_FETCH>();
    EXPECT_EQ(answer.mostRows, kRows);
    (void)client.general.Read<Text>(answer.nameChars);
    const auto offsets = client.general.Read<std::vector<std::int32_t>>(answer.columnCount);
    EXPECT_EQ(offsets.back(), answer.recordLength - 8);
    (void)client.general.Read<std::vector<std::int32_t>>(2 * answer.columnCount);
    client.general.Expect();
    std::set<double> values;
    std::vector<std::size_t> sent;
    for (const auto& captain : client.captains) {
      const std::vector<double> rows = ReadRuns(*captain, static_cast<std::size_t>(answer.recordLength));
      sent.push_back(rows.size());
      values.insert(rows.begin(), rows.end());
    }
    std::ranges::sort(sent);
    EXPECT_EQ(sent, counts);
    EXPECT_EQ(values.size(), std::accumulate(sent.begin(), sent.end(), std::size_t{0}));
    EXPECT_FALSE(values.contains(4));
  };
  ask(0, kRows, {}, {3071, 3072, 3072});
  ask(2, 4, {}, {3, 3, 3});
  ask(3071, kRows, {U"x\0z\0", 4}, {0, 1, 1});
  ask(1, 0, {}, {0, 0, 0});
}

// One proof is enough, though all processes check it.
TEST_F(GridTablesTest, AsksForFurtherGrantsOnce) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  for (const char* name : {"ROWS", "MORE"}) {
    TableUpload(address, name, *layout.Columns(), {.recordLength = 8}).Finish();
  }
  QJPLIM_ACTION header = MakeHeader(action::numRows, "ROWS");
  header.flags |= flag::isSigned | 0x2000000;  // a grant for each of its tables
  header.flags2 |= flag2::multiTable;
  DirectClient client(address, header, MakeToken(kSigningKey, {.action = action::numRows}));
  QJPLIM_MULTITABLE tables{};
  tables.namesLength = 5;
  client.WriteToAllProcesses(tables);
  client.WriteToAllProcesses(std::array{'M', 'O', 'R', 'E', '\0'});
  for (const auto& captain : client.captains) DirectClient::Write(*captain, std::uint64_t{0});
  client.general.AnswerChallenge(0);

  const auto query = static_cast<std::int32_t>(ZOLT_E_SIGNATURE_WANTED.Code());
  EXPECT_THAT((client.general.Read<std::array<std::int32_t, 5>>()),
              ElementsAre(query, 0, 0, action::fetchRows, 4));
  EXPECT_EQ(client.general.Read<std::string>(4), "MORE");
  client.WriteToken(MakeToken(kSigningKey, {.action = action::fetchRows, .rowFilter = U"x > 1"}));
  client.general.Expect();
  client.general.Expect();
  for (const auto& captain : client.captains) {
    EXPECT_THAT(DirectClient::ReadAll(*captain), ElementsAre(0, 0, query, 0, 0));
  }
}

TEST_F(GridTablesTest, LetsAClientRefuseKeysAtAnyProcess) {
  DirectClient client(address, MakeHeader(action::addTable, "ROWS"));
  client.general.Authenticate();
  client.general.Write(std::int32_t{0});
  for (const auto& captain : client.captains)
    DirectClient::Write(*captain, std::int32_t{captain == client.captains[1]});
  for (int right = 0; right < 3; ++right) {
    (void)client.general.Read<Text>(client.general.Read<std::int32_t>());
    (void)client.general.Read<std::uint64_t>();
  }
  EXPECT_EQ(client.general.ReadStatus().status, ZOLT_E_KEY_FILES);
}

// A client that wrote to one process after the other would never reach the last one, and the test would never
// end.
TEST_F(GridTablesTest, DisconnectsAClientWhoseWorkerHasFailed) {
  DirectClient client(address, MakeHeader(action::addTable, "ROWS"));
  client.BeginTable();
  QJSocket& failing = *client.captains[0];
  DirectClient::Write(failing, std::int64_t{7});  // not a whole row
  while (failing.WriteAll(std::vector<std::byte>(1'000'000)).status.Ok()) {
  }
  constexpr std::array<std::int32_t, 3> kEnd{};  // end of the rows, without an error
  client.general.Write(kEnd);
  for (const auto& captain : client.captains) {
    if (captain.get() != &failing) DirectClient::Write(*captain, kEnd);
  }
  const auto refusal = static_cast<std::int32_t>(ZOLT_E_INVALID_OPTION.Code());
  EXPECT_EQ(client.general.Read<std::int32_t>(), refusal);
  EXPECT_THROW(client.general.Read<std::int32_t>(), ConnectionLost);
  // Before the refusal come the status that started the upload and three keys without a name.
  EXPECT_THAT(DirectClient::ReadAll(*client.captains[1]), AllOf(SizeIs(1 + 3 * 3 + 1), Contains(refusal)));
}

// A client that connects to the worker processes to export or import a table exchanges only rows with them,
// and reads their statuses while it sends rows.
TEST_F(GridTablesTest, ExchangesOnlyRowsWithClientsThatExportAndImport) {
  constexpr std::size_t kRows = 3;  // on each worker process
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload upload(address, "ROWS", *layout.Columns(), {.recordLength = 8});
  for (std::size_t row = 0; row < kRows * kWorkers; ++row) upload.Send(RowWriter(layout).Add(1.0).Take());
  upload.Finish();

  const auto ask = [&](std::int32_t action, const char* table) {
    QJPLIM_ACTION header = MakeHeader(action, table);
    header.subAction = transfer::known;
    return header;
  };
  DirectClient source(address, ask(action::exportTable, "ROWS"));
  source.general.Authenticate();
  source.WriteToAllProcesses(std::int32_t{0});
  const auto head = source.general.Read<ExportHeader>();
  for (const auto& captain : source.captains) (void)DirectClient::Read<ExportHeader>(*captain);
  source.WriteToAllProcesses(std::int32_t{0});

  DirectClient copy(address, ask(action::importTable, "COPY"));
  copy.general.Authenticate();
  copy.WriteToAllProcesses(std::int32_t{0});
  copy.WriteToAllProcesses(head);
  for (std::size_t rank = 0; rank < kWorkers; ++rank) {
    const std::vector<std::int32_t> words = DirectClient::ReadAll(*source.captains[rank]);
    const std::size_t rowsBegin = words.size() - 2 * (1 + kRows + 1);  // their length, and the end
    for (const std::int32_t word : words) DirectClient::Write(*copy.captains[rank], word);
    if (rank > 0) continue;
    for (const std::int32_t word : std::span(words).first(rowsBegin)) copy.general.Write(word);
    copy.general.Write(std::int64_t{0});
  }
  for (const auto& captain : copy.captains)
    EXPECT_THAT(DirectClient::ReadAll(*captain), ElementsAre(0, 0, 0));
  EXPECT_EQ(Tables(0).size(), 2);
}

TEST_F(GridTablesTest, EndsOtherTransfersWithoutAReply) {
  for (const std::int32_t action : {action::exportTable, action::importTable}) {
    Connection connection(address);
    connection.Write(MakeHeader(action, "T"));
    EXPECT_THROW((void)connection.Read<char>(), ConnectionLost);
  }
}

// All processes send the results of some actions, the General alone those of others.
TEST_F(GridTablesTest, SendsResultsToClientsThatConnectToTheWorkers) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload(address, "rows", *layout.Columns(), {.recordLength = 8}).Finish();
  for (const std::int32_t action :
       {action::numRows, action::columnInfo, action::partitionInfo, action::distributionInfo,
        action::checkWritePerm, action::compress, action::removeTable}) {
    SCOPED_TRACE(action);
    QJPLIM_ACTION header = MakeHeader(action, "ROWS");
    header.subAction = action::addTable;  // for removeTable to undo
    DirectClient client(address, header);
    client.general.AnswerChallenge();
    const bool allProcessesReply = action == action::compress || action == action::removeTable;
    for (const auto& captain : client.captains) DirectClient::Write(*captain, std::uint64_t{0});
    for (const auto& captain : client.captains) {
      // A status and the length of an empty name, the authorization, and the result if all processes send it.
      EXPECT_THAT(DirectClient::ReadAll(*captain), AllOf(SizeIs(allProcessesReply ? 4 : 3), Each(0)));
    }
  }

  DirectClient unknown(address, MakeHeader(99));
  EXPECT_EQ(unknown.general.ReadStatus().status, ZOLT_E_ACTION_NOT_APPLICABLE);
  const auto refusal = static_cast<std::int32_t>(ZOLT_E_ACTION_NOT_APPLICABLE.Code());
  EXPECT_THAT(DirectClient::ReadAll(*unknown.captains[0]), ElementsAre(refusal, 0));  // without a message

  QJPLIM_ACTION header = MakeHeader(action::serverInfo);
  header.whereLength = 1;  // else the General doesn't involve the worker processes
  DirectClient info(address, header);
  info.WriteToAllProcesses(U'x');
  EXPECT_EQ(info.general.Read<std::int32_t>(), 1);
  for (const auto& captain : info.captains) EXPECT_THAT(DirectClient::ReadAll(*captain), IsEmpty());

  DirectClient unauthenticatedClient(address, MakeHeader(action::addTable, "MORE"));
  unauthenticatedClient.general.AnswerChallenge(0);
  EXPECT_EQ(unauthenticatedClient.general.ReadStatus().status, ZOLT_E_PERMISSION_VALUE);
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(DirectClient::Read<Status>(*unauthenticatedClient.captains[0]), ZOLT_E_PERMISSION_VALUE);
  }

  DirectClient purge(address, MakeHeader(action::purgeTemptables));
  for (const auto& captain : purge.captains) DirectClient::Write(*captain, std::uint64_t{0});
  purge.general.Authenticate();
  for (const auto& captain : purge.captains) {
    EXPECT_THAT(DirectClient::ReadAll(*captain), ElementsAre(0, 0, 0, 0, 1, 0));  // the copy is dropped
  }
}

// Other clients are served: those that connect to no worker process, and those that have nothing to send to
// one.
TEST_F(GridTablesTest, ServesOtherClientsWhileTheWorkersWaitForOne) {
  Process(kWorkers).maxConcurrent = 1;
  QJPLIM_ACTION header = MakeHeader(action::serverVersion);
  header.flags = flag::whereLengthFollows;
  Connection alone(address);
  alone.Write(header);
  DirectClient silent(address, header);
  silent.general.Write(std::int32_t{0});
  EXPECT_TRUE(AskTables(address).empty());
  Connection other(address);
  other.Write(MakeHeader(action::serverVersion));
  other.Expect();
}

TEST_F(GridTablesTest, RefusesLongTextsFromUnauthenticatedClientsOfTheWorkers) {
  QJPLIM_ACTION header = MakeHeader(action::numRows, "ROWS");
  header.whereLength = 1 << 24;
  DirectClient unauthenticatedClient(address, header);
  EXPECT_EQ(unauthenticatedClient.general.ReadStatus().status, ZOLT_E_NO_MEMORY);
}

// Worker processes wait for a few clients at a time.
TEST_F(GridTablesTest, ServesActiveClientsBeforeSilentOnes) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload(address, "rows", *layout.Columns(), {.recordLength = 8}).Finish();
  QJPLIM_ACTION header = MakeHeader(action::numRows, "ROWS");
  header.flags &= ~flag::readByGeneral;
  std::vector<Connection> silent;
  for (int client = 0; client < 100; ++client) silent.emplace_back(address).Write(header);

  DirectClient honest(address, header);
  for (const auto& captain : honest.captains) DirectClient::Write(*captain, std::uint64_t{0});
  honest.general.Authenticate();
  honest.general.Expect();
  EXPECT_EQ(honest.general.Read<std::int64_t>(), 0);
}

// If the upload isn't cleaned up, the test never ends.
TEST_F(GridTablesTest, DiscardsAFailedUpload) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    upload.Send(std::vector<std::byte>(8000));
  }
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
    TableList::Reservation name;
    Await([&] { return Process(rank).Data<LoadedTables>().list.Reserve("ROWS", name).Ok(); });
  }
}

TEST_F(GridTablesTest, ServesManyClientsAtOnce) {
  RunConcurrentClients(address);
  for (std::size_t rank = 0; rank < kWorkers; ++rank) EXPECT_EQ(Tables(rank).size(), Tables(kWorkers).size());
}

TEST(HeldLocks, AreDetectedInCollectiveCalls) {
  if (!HeldLocks) GTEST_SKIP() << "This build doesn't count locks.";
  const auto group = std::make_shared<ThreadCommunicator::Shared>(1);
  const auto request = ThreadCommunicator(group, 0).Duplicate();
  request->Barrier();
  std::mutex own;
  const std::lock_guard guard(own);
  EXPECT_DEATH(request->Barrier(), "called a collective function under a lock");
}

// Each process computes the values of its own rows. If this fails in one process, it fails in all.
TEST_F(GridTablesTest, HasTheSameColumnsInAllProcesses) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  {
    TableUpload upload(address, "rows", *layout.Columns(), {.recordLength = 8});
    for (int row = 0; row < 1000; ++row) upload.Send(RowWriter(layout).Add(row + 0.0).Take());
    upload.Finish();
  }
  const auto expectColumns = [&](std::size_t count) {
    for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
      EXPECT_EQ(Tables(rank).front()->columns->size(), count);
    }
  };
  AskAddColumn(address, "rows", U"twice", U"twice = 2 * x");
  expectColumns(2);
  EXPECT_EQ(AskNumRows(address, {"rows", U"twice < 100"}), 50);
  EXPECT_EQ(AskNumRows(address, {"rows", U"rest < 100", {U"rest"}, U"rest = 1000 - twice / 2"}), 99);

  const TextView failsOnce = U"array t{1} _temporary_; if x = 777 then t{2} = 1; bad = 1;";
  EXPECT_THROW(AskAddColumn(address, "rows", U"bad", failsOnce), RequestFailed);
  EXPECT_THROW(AskNumRows(address, {"rows", U"bad = 1", {U"bad"}, Text(failsOnce)}), RequestFailed);
  expectColumns(2);
  AskRemoveColumn(address, "rows", U"twice");
  expectColumns(1);
  EXPECT_EQ(AskNumRows(address, {"rows", U"x < 10"}), 10);
}

// Another user of the machine would get rows of the client.
TEST_F(GridTablesTest, LetsOnlyTheUserOfARequestConnectToItsWorkers) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  QJPLIM_ACTION header = MakeHeader(action::numRows, "NONE");
  header.flags &= ~flag::readByGeneral;
  Connection asking(address);
  asking.Write(header);
  std::vector<std::unique_ptr<QJSocket>> strangers, clients;
  for (const std::int32_t port : asking.ReadPorts()) {
    if (port == 0) continue;
    const auto connect = [&] { return QJSocket::Connect(address.host, static_cast<std::uint16_t>(port)); };
    StartAsUser(kOtherUser, [&] { strangers.push_back(connect()); }).join();
    clients.push_back(connect());
  }
  EXPECT_EQ(asking.ReadStatus().status, ZOLT_E_TABLE_NOT_FOUND);
  for (const auto& client : clients) EXPECT_EQ(DirectClient::Read<Status>(*client), ZOLT_E_TABLE_NOT_FOUND);
}

// Waiting a second for each silent client would take longer than this client waits.
TEST_F(GridTablesTest, ReadsARequestDespiteSilentClients) {
  QJPLIM_ACTION header = MakeHeader(action::numRows, "NONE");
  header.flags &= ~flag::readByGeneral;
  const std::uint64_t token = DrawToken(header);
  Connection asking(address);
  asking.Write(header);
  std::vector<std::unique_ptr<QJSocket>> unauthenticated;
  std::vector<Connection> clients;
  for (const std::int32_t port : asking.ReadPorts()) {
    if (port == 0) continue;
    const ServerAddress captain{.port = static_cast<std::uint16_t>(port)};
    for (int i = 0; i < 40; ++i) unauthenticated.push_back(QJSocket::Connect(captain.host, captain.port));
    clients.push_back(Connection::ToWorkerProcess(captain, token + 1));
    clients.push_back(Connection::ToWorkerProcess(captain, token));
  }
  EXPECT_EQ(asking.ReadStatus().status, ZOLT_E_TABLE_NOT_FOUND);
}

}  // namespace
}  // namespace zolt
