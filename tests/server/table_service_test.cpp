// Tables as seen by clients.
#include <gmock/gmock.h>

#include "actions/tables/wire.h"
#include "client/columns.h"
#include "client/statistics.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "tests/await.h"
#include "tests/server/concurrent_clients.h"
#include "tests/server/small_tables.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

class TableServiceTest : public SmallTables<ServiceTest> {
 protected:
  // Uploads a row to a grid, whose General distributes the rows.
  void UploadRow(const QJPLIM_ACTION& header, std::span<const std::byte> body,
                 std::span<const std::byte> row) {
    Connection connection = BeginByHand(header, body);
    const std::vector<std::byte> list = zqjvCreateBlobFromVarList(*layout.Columns());
    connection.Write(static_cast<std::int64_t>(list.size()));
    connection.Write(std::span(list));
    connection.Write(std::int64_t{0});
    connection.Write(std::array{kUtf8, kRecordLength, 0, 0, 0});
    connection.Write(static_cast<std::int64_t>(row.size()));
    connection.Write(row);
    connection.Write(std::int64_t{0});
    connection.Expect();
  }
  // Sends a request for a partition of the table "sales". An empty key means none.
  Connection AskWithKey(std::int32_t action, std::string_view key) {
    QJPLIM_ACTION header = MakeHeader(action, "sales");
    header.flags2 |= flag2::partitionKey;
    Connection connection = Ask(header);
    connection.Write(static_cast<std::int32_t>(key.size()));
    connection.Write(std::as_bytes(std::span(key)));
    connection.Authenticate();
    connection.Expect();
    return connection;
  }
  // Reads the row counts of a DistributionInfo result.
  static std::vector<std::int64_t> ReadRowCounts(Connection& connection) {
    std::vector<std::int64_t> rows;
    for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
      rows.push_back(connection.Read<QJPLIM_DISTRIBUTIONINFO>().rows);
    }
    return rows;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, TableServiceTest, kProcesses);

TEST_P(TableServiceTest, DescribesTablesAndColumns) {
  EXPECT_THAT(Names(), IsEmpty());
  Load("sales");
  Load("stock");
  EXPECT_THAT(Names(), ElementsAre("SALES", "STOCK"));
  const TableDescription table = AskTable(address, "Stock");
  EXPECT_EQ(table.info.rows, 10);
  EXPECT_EQ(table.info.columns, 2);
  EXPECT_EQ(table.info.encoding, kUtf8);
  EXPECT_FALSE(FieldText(table.info.owner).empty());
  Connection connection(address);
  zolt::Ask(connection, action::tableInfo, {.table = "stock", .columns = {U"twice"}, .program = U"2 * id"});
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of tables
  EXPECT_EQ(connection.Read<QJPLIM_TABLEINFO>().columns, 3);

  AskDrop(address, "sales");
  EXPECT_THAT(Names(), ElementsAre("STOCK"));
  EXPECT_EQ(StatusOfRequest([&] { AskDrop(address, "sales"); }), ZOLT_E_TABLE_NOT_FOUND);
  EXPECT_EQ(StatusOfRequest([&] { AskTable(address, "SALES"); }), ZOLT_E_TABLE_NOT_FOUND);
}

// If the owner of the target counted, clients could replace saved tables of other users by linking to them.
TEST_P(TableServiceTest, TakesTheOwnerFromLinksInsteadOfTheirTargets) {
  const std::string theirs = testing::TempDir() + "theirs" + std::to_string(getpid());
  std::ofstream(theirs) << "Dear";
  if (chown(theirs.c_str(), 1, 1) != 0) GTEST_SKIP() << "Only root can change the owner of a file.";
  Connection connection = Ask(MakeHeader(action::addTable, "sales"));
  connection.Authenticate();
  for (int right = 0; right < 3; ++right) {
    ProtectionEntry entry;
    entry.name = connection.Read<Text>(connection.Read<std::int32_t>());
    entry.key = connection.Read<std::uint64_t>();
    if (right > 0) {
      EXPECT_TRUE(WriteKey(entry, right).Ok());
    } else {
      std::filesystem::create_symlink(theirs, entry.name);
    }
  }
  connection.Write(std::int32_t{0});
  DescribeTable(connection, *layout.Columns(), {.recordLength = kRecordLength});
  connection.Write(std::int64_t{0});
  connection.Write(std::int32_t{0});
  connection.Expect();
  Load("stock");
  EXPECT_EQ(FieldText(AskTable(address, "sales").info.owner),
            FieldText(AskTable(address, "stock").info.owner));
  std::filesystem::remove(theirs);
}

TEST_P(TableServiceTest, GivesANameToOneOfTwoClients) {
  TableUpload first = Begin("sales");
  EXPECT_EQ(StatusOfRequest([&] { Begin("Sales"); }), ZOLT_E_TABLE_EXISTS);
  EXPECT_EQ(StatusOfRequest([&] { AskTable(address, "sales"); }), ZOLT_E_TABLE_IN_CHANGE);
  EXPECT_THAT(Names(), IsEmpty());
  TableUpload other = Begin("stock");
  other.Finish();
  first.Finish();
  EXPECT_THAT(Names(), ElementsAre("SALES", "STOCK"));
  EXPECT_EQ(StatusOfRequest([&] { Begin("sales"); }), ZOLT_E_TABLE_EXISTS);
}

// A client that asked for such a table would get a table about the server instead, and couldn't drop its own.
TEST_P(TableServiceTest, ReservesTheNamesOfServerTables) {
  for (const char* name : {"_t_zoltmemory", "_T_TABLEMEMORY"}) {
    EXPECT_EQ(StatusOfRequest([&] { Load(name); }), ZOLT_E_TABLE_EXISTS);
    EXPECT_EQ(Ask(MakeHeader(action::createTable, name)).ReadStatus().status, ZOLT_E_TABLE_NAME_IN_USE);
  }
}

TEST_P(TableServiceTest, DescribesAllProcesses) {
  Load("sales");
  Load("stock");
  EXPECT_EQ(AskNumRows(address, {"_T_ZOLTMEMORY", U"ResidentMemory > 0"}), GetParam());
  Connection drop = Ask(MakeHeader(action::dropTable, "_T_ZOLTMEMORY"));
  EXPECT_EQ(drop.ReadStatus().status, ZOLT_E_TABLE_NOT_FOUND);
  EXPECT_EQ(AskNumRows(address, {"_T_TABLEMEMORY", U"Tablename = 'STOCK'"}), GetParam());
  const Text rows[] = {U"NumberRecords"};
  EXPECT_EQ(AskSummary(address, {"_T_TABLEMEMORY"}, rows).at(0).sum, 2 * 10);
}

// Only the worker processes of a grid would need it.
TEST_P(TableServiceTest, NeedsNoAcknowledgementWhenTheGeneralDistributesRows) {
  if (GetParam() == 1) GTEST_SKIP() << "A single process distributes no rows.";
  QJPLIM_ACTION header = MakeHeader(action::addTable, "ROWS");
  header.flags2 |= upload::acknowledge;  // no effect
  UploadRow(header, {}, std::array<std::byte, kRecordLength>{});
  EXPECT_EQ(AskTable(address, "ROWS").info.rows, 1);
}

TEST_P(TableServiceTest, ConvertsTheByteOrderOfClients) {
  if (GetParam() == 1) GTEST_SKIP() << "A single process requires rows in its own byte order.";
  QJPLIM_ACTION header = MakeHeader(action::addTable, "ROWS");
  header.flags2 |= flag2::representationFollows;
  RepresentationDescriptor client{};
  client.byteOrder = RepresentationDescriptor::kBigEndian;
  std::array<std::byte, kRecordLength> row{std::byte{0x40}, std::byte{0x59}};  // 100
  std::ranges::copy(std::as_bytes(std::span("a       ", 8)), row.begin() + 8);
  UploadRow(header, std::as_bytes(std::span(&client, 1)), row);
  EXPECT_EQ(AskNumRows(address, {"ROWS", U"id = 100 and name = 'a'"}), 1);
}

TEST_P(TableServiceTest, GivesANameToOneOfManyClients) {
  for (int round = 0; round < 20; ++round) {
    std::atomic<int> won = 0;
    {
      std::vector<std::jthread> clients;
      for (int client = 0; client < 4; ++client) {
        clients.emplace_back([&] { won += StatusOfRequest([&] { Load("sales"); }) != ZOLT_E_TABLE_EXISTS; });
      }
    }
    EXPECT_EQ(won, 1);
    AskDrop(address, "sales");
  }
}

// A client reserves neither a table nor a name before it has proved its right.
TEST_P(TableServiceTest, UnauthenticatedClientsReserveNothing) {
  Load("sales");
  const Connection change = Ask(MakeHeader(action::computedColumn, "sales"));
  const Connection create = Ask(MakeHeader(action::createTable, "stock"));
  Await([&] { return change.HasAnswer() && create.HasAnswer(); });
  AskAddColumn(address, "sales", U"next", U"next = id + 1");
  Load("stock");
}

TEST_P(TableServiceTest, ClientsThatDoNotReadStopNoOthers) {
  for (int i = 0; i < 30; ++i) Load("table" + std::to_string(i));
  std::vector<Connection> silent;
  for (int i = 0; i < 15; ++i) silent.push_back(Ask(MakeHeader(action::tableInfo)));
  Load("another");
  AskDrop(address, "another");
}

TEST_P(TableServiceTest, StoresPartitions) {
  TableUpload upload(
      address, "sales", *layout.Columns(),
      {.recordLength = kRecordLength, .partitionBy = {U"name\0", 5}, .orderBy = {U"-id\0", 4}});
  for (const double id : {1.0, 2.0, 3.0, 4.0, 5.0}) {
    upload.Send(RowWriter(layout).Add(id).Add(id < 4 ? "low" : "high").Take());
  }
  upload.Finish();

  // Each partition is stored in one process. A key in the request doesn't change this.
  using Partitions = std::vector<std::pair<std::string, std::int64_t>>;
  const auto list = [&](std::string_view key) {
    Connection connection = AskWithKey(action::partitionInfo, key);
    Partitions partitions;
    for (auto process = connection.Read<std::int32_t>(); process > 0; --process) {
      auto left = connection.Read<std::int32_t>();
      connection.Read<std::array<char, 64>>();
      for (; left > 0; --left) {
        const auto info = connection.Read<QJPLIM_PARTITIONINFO>();
        partitions.emplace_back(connection.Read<std::string>(info.keyLength), info.rows);
        EXPECT_EQ(info.bytes, info.rows * kRecordLength);
      }
    }
    return partitions;
  };
  for (const char* key : {"", "low"}) {
    EXPECT_THAT(list(key), UnorderedElementsAre(Pair("high ", 2), Pair("low  ", 3)));
  }

  const auto countRows = [&](std::string_view key) {
    Connection one = AskWithKey(action::distributionInfo, key);
    return std::ranges::max(ReadRowCounts(one));
  };
  EXPECT_EQ(countRows("low"), 3);
  EXPECT_EQ(StatusOfRequest([&] { countRows("middle"); }), ZOLT_E_PARTITION_NOT_FOUND);
}

// The client's last message arrives while the server is still working. The server mustn't take it for a
// cancellation.
TEST_P(TableServiceTest, CreatesManyPartitions) {
  constexpr int kRows = 600'000;
  RowLayout numbers;
  numbers.AddNumVar(U"id");
  const auto length = static_cast<std::int32_t>(numbers.RowLength());
  TableUpload upload(address, "many", *numbers.Columns(),
                     {.recordLength = length, .partitionBy = {U"id\0", 3}});
  RowWriter rows(numbers);
  for (int i = 0; i < kRows; ++i) rows.Add(static_cast<double>(i));
  upload.Send(rows.Take());
  upload.Finish();
  EXPECT_EQ(AskTable(address, "many").info.rows, kRows);
}

// An action on the rows of one partition mustn't search them for other partitions.
TEST_P(TableServiceTest, AcceptsAPartitionKeyInEveryRequest) {
  TableUpload upload(address, "sales", *layout.Columns(),
                     {.recordLength = kRecordLength, .partitionBy = {U"name\0", 5}});
  for (const char* name : {"a", "b", "c", "d"}) upload.Send(RowWriter(layout).Add(1.0).Add(name).Take());
  upload.Finish();
  AskAddColumn(address, "sales", U"sum", U"retain sum 0; sum = sum + id");
  for (const std::int32_t action :
       {action::numRows, action::columnInfo, action::tableInfo, action::sortOrderInfo, action::partitionInfo,
        action::distributionInfo, action::checkWritePerm, action::compress, action::setTableLifetime}) {
    for (const TextView where : {U"", U"sum > 0"}) {
      SCOPED_TRACE(action);
      QJPLIM_ACTION header = MakeHeader(action, "sales");
      header.flags2 |= flag2::partitionKey;
      header.whereLength = static_cast<std::int32_t>(where.size());
      Connection connection = Ask(header);
      connection.WriteText(where);
      connection.Write(std::int32_t{1});
      connection.Write('c');
      connection.Authenticate();
      connection.Expect();
      EXPECT_THROW(for (;;) connection.Read<char>(), ConnectionLost);
      ExpectService();
    }
  }
}

TEST_P(TableServiceTest, DistributesRowsToTheWorkers) {
  Load("sales");
  Connection connection = Ask(MakeHeader(action::distributionInfo, "sales"));
  connection.Authenticate();
  connection.Expect();
  const std::vector<std::int64_t> expected[] = {{}, {10}, {10}, {}, {}, {3, 3, 2, 2}};
  EXPECT_EQ(ReadRowCounts(connection), expected[GetParam()]);
}

TEST_P(TableServiceTest, ServesManyClientsAtOnce) { RunConcurrentClients(address); }

// Invalid uploads that the server must refuse before their end.
struct BadUpload {
  std::int64_t listLength = -2;  // -2: the actual length
  std::int32_t recordLength = 16;
  std::uint32_t flags = 0;
  std::int32_t labelLength = 0;
  std::int64_t blockLength = 0;
  std::int64_t plainLength = 0;
  std::int32_t columnOffset = 0;
  std::int64_t columnLength = 8;
  std::int32_t formatW = 0;
};

TEST_P(TableServiceTest, RefusesBadUploads) {
  const BadUpload bad[] = {
      {.listLength = -1},
      {.listLength = 0},
      {.listLength = std::int64_t{1} << 40},
      {.recordLength = 0},
      {.recordLength = -16},
      {.recordLength = 8, .columnOffset = 1},
      {.flags = 0x1},
      {.flags = 0x20},
      {.labelLength = -1},
      {.labelLength = 0x7FFFFFFF},
      {.blockLength = 17},
      {.blockLength = std::int64_t{1} << 50},
      {.flags = upload::compressed, .blockLength = 16, .plainLength = 16},
      {.flags = upload::compressed, .blockLength = 16, .plainLength = -16},
      {.flags = upload::compressed, .blockLength = 16, .plainLength = std::int64_t{1} << 50},
      {.columnOffset = 12},
      {.columnOffset = -8},
      {.columnLength = 4},
      {.columnLength = std::int64_t{1} << 31},
      {.formatW = 0x7FFFFFFF},
  };
  for (const BadUpload& sent : bad) {
    SCOPED_TRACE(&sent - bad);
    Connection connection = BeginByHand(MakeHeader(action::addTable, "BAD"));

    qjVarList columns;
    qjVar column;
    column.length = sent.columnLength;
    column.offset = sent.columnOffset;
    column.formatW = sent.formatW;
    columns.AddVar(column);
    const std::vector<std::byte> list = zqjvCreateBlobFromVarList(columns);
    connection.Write(sent.listLength == -2 ? static_cast<std::int64_t>(list.size()) : sent.listLength);
    try {
      connection.Write(std::span(list));
      connection.Write(std::int64_t{0});
      connection.Write(kUtf8);
      connection.Write(sent.recordLength);
      connection.Write(sent.flags);
      connection.Write(sent.labelLength);
      connection.Write(std::int32_t{0});
      if (sent.blockLength) connection.Write(sent.blockLength);
      if (sent.plainLength) connection.Write(sent.plainLength);
      if (sent.blockLength) connection.Write(std::array<std::byte, 16>{});
      connection.Write(std::int64_t{0});
      connection.EndWriting();
    } catch (const ConnectionLost&) {
      // The server may already have closed the connection.
    }
    const StatusReply reply = connection.ReadStatus();
    EXPECT_TRUE(reply.status.Failed());
    EXPECT_NE(reply.status, ZOLT_E_EXCEPTION_1);
  }
  EXPECT_THAT(Names(), IsEmpty());
  ExpectService();
}

}  // namespace
}  // namespace zolt
