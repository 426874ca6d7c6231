// Upload, storage and download of tables.
#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "actions/tables/wire.h"
#include "client/columns.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/clock.h"
#include "runtime/varlist/blob.h"
#include "tests/server/server_fixture.h"
#include "tests/server/small_tables.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Uploads tables to a server in the test's own process, then checks them both through client
// functions and directly in the server's table list. Ordinary cases use TableUpload: construct it,
// pass whole rows to Send, then call Finish. Tests that need control over single messages write
// the protocol by hand, in a fixed order: header, column list, five numbers, blocks of rows that
// each follow their length, a length of zero and a last word. FakeServer reverses the roles and
// lets a client meet malformed replies.
class TablesTest : public SmallTables<ServerTest> {
 protected:
  TableList& Tables() { return server->Instance().Data<LoadedTables>().list; }
  // The result shares ownership, so a test that holds it counts as a reader and keeps the rows
  // alive even after the table is dropped.
  SharedTable Find(std::string_view name) {
    SharedTable table;
    EXPECT_TRUE(Tables().Find(name, table).Ok());
    return table;
  }
  // The request that reserves a name may end a moment after its client has disconnected.
  void AwaitName(std::string_view name) {
    // Reserving the name is itself the probe: it fails as long as the upload still holds the name.
    // The reservation is a local, so it doesn't outlive this call.
    TableList::Reservation free;
    Await([&] { return Tables().Reserve(name, free).Ok(); });
  }
};

// Compares every byte, whatever blocks the file has.
void ExpectRows(const TableFile& file, std::span<const std::byte> rows) {
  BlockReader reader;
  for (const auto& [block, firstRow, marks, numbers] : file.Blocks()) {
    const std::byte* const stored = reader.ResolveView(*block);
    ASSERT_NE(stored, nullptr);
    // Blocks know the number of their first row, not a byte position. With rows of 61 bytes, a
    // block whose first row is 1000 is compared from byte 61,000 on.
    const std::size_t begin = static_cast<std::size_t>(firstRow) * file.RowLength();
    // Must precede the comparison, which would otherwise read past the end of the expected rows if
    // the file held too many.
    ASSERT_LE(begin + block->bytes, rows.size());
    ASSERT_EQ(std::memcmp(stored, rows.data() + begin, block->bytes), 0);
  }
  // The loop accepts a file that lacks blocks, even one without any, so the total size is compared
  // too.
  EXPECT_EQ(static_cast<std::size_t>(file.LocalRows()) * file.RowLength(), rows.size());
}

TEST_F(TablesTest, KeepsRowsAsTheyWereSent) {
  Start();
  constexpr std::int32_t kOddLength = 61;
  std::vector<std::byte> rows(300'000 * std::size_t{kOddLength});
  std::mt19937 random(3);
  // The shift comes before the mask, so each byte is between 0 and 7. That is 3 bits of
  // information in 8, which leaves a compressor ample room. The fixed seed repeats the same rows
  // in every run.
  for (std::byte& byte : rows) byte = static_cast<std::byte>(random() >> 13 & 7);

  for (const bool compress : {false, true}) {
    const std::string name = compress ? "PACKED" : "PLAIN";
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = kOddLength, .compress = compress});
    for (std::size_t at = 0; at < rows.size();) {
      // Sends between 1 and 40,000 whole rows at a time, so that the sizes sent don't match the
      // server's blocks. `at` stays a multiple of 61, hence the count is at least 1 until the end
      // is reached exactly.
      const std::size_t count = std::min<std::size_t>(random() % 40'000 + 1, (rows.size() - at) / kOddLength);
      upload.Send(std::span(rows).subspan(at, count * kOddLength));
      at += count * kOddLength;
    }
    upload.Finish();
    const SharedTable table = Find(name);
    ExpectRows(*table->file, rows);
    EXPECT_EQ(table->file->liveRows, 300'000);
    // Checks both directions: of 18,300,000 bytes, the packed table must take less than
    // 12,200,000, and the plain one must not.
    EXPECT_EQ(table->file->StoredBytes() < rows.size() * 2 / 3, compress);
  }
}

// A client may ask for the status of each block, and confirms at the end that it has sent all rows.
TEST_F(TablesTest, ConfirmsEveryBlock) {
  Start();
  const std::vector<std::byte> list = zqjvCreateBlobFromVarList(*layout.Columns());
  // Sends one block and returns two statuses: the one for the block and the one for the whole
  // upload.
  const auto send = [&](std::int64_t bytes, std::int32_t lastWord) {
    QJPLIM_ACTION header = MakeHeader(action::addTable, "ROWS");
    header.flags2 |= upload::acknowledge;
    Connection connection = BeginByHand(header);
    connection.Write(static_cast<std::int64_t>(list.size()));
    connection.Write(std::span(list));
    connection.Write(std::int64_t{0});
    connection.Write(std::array{kUtf8, kRecordLength, 0, 0, 0});
    connection.Write(bytes);
    connection.Expect();
    const std::vector<std::byte> rows(static_cast<std::size_t>(bytes));
    connection.Write(std::span(rows));
    const auto block = connection.Read<std::uint32_t>();
    if (block == 0) {
      connection.Write(std::int64_t{0});
    } else {
      // After refusing a block the server repeats its status at once. It has to be read here,
      // before the last word is sent, or it would be taken for the final status. No zero length
      // follows in this case.
      EXPECT_EQ(connection.Read<std::uint32_t>(), block);
    }
    connection.Write(lastWord);
    const Status status = connection.ReadStatus().status;
    return std::pair(Status(block), status);
  };
  // One byte more than a row isn't a whole number of rows, so the block itself is refused. In the
  // next call the block is fine, but a last word other than 0 makes the whole upload fail.
  EXPECT_EQ(send(kRecordLength + 1, 0), std::pair(ZOLT_E_INVALID_OPTION, ZOLT_E_INVALID_OPTION));
  EXPECT_EQ(send(kRecordLength, 1), std::pair(Status(), ZOLT_E_INVALID_OPTION));
  EXPECT_THAT(Names(), IsEmpty());
  EXPECT_EQ(send(kRecordLength, 0), std::pair(Status(), Status()));
  EXPECT_THAT(Names(), ElementsAre("ROWS"));
}

// Some clients send a table back as they received it, with its type: a model, groups, or a temporary table.
TEST_F(TablesTest, AcceptsTablesOfEveryType) {
  Start();
  const std::vector<std::byte> list = zqjvCreateBlobFromVarList(*layout.Columns());
  const auto upload = [&](std::int32_t flags) {
    Connection connection = BeginByHand(MakeHeader(action::addTable, "ROWS"));
    connection.Write(static_cast<std::int64_t>(list.size()));
    connection.Write(std::span(list));
    connection.Write(std::int64_t{0});
    connection.Write(std::array{kUtf8, kRecordLength, flags, 0, 0});
    // A block length of zero ends the rows at once, so the table is empty and the flags alone
    // decide the outcome.
    connection.Write(std::int64_t{0});
    connection.Write(std::int32_t{0});
    return connection.ReadStatus().status;
  };
  for (const std::int32_t flags : {0x40, 0x80, 0x100, 0x200, 0x4000, 0x10000, 0x100000}) {
    EXPECT_TRUE(upload(flags).Ok()) << flags;
    EXPECT_THAT(Names(), ElementsAre("ROWS"));
    // Empties the list again, so that the names seen in the next round can come only from that
    // round's upload.
    AskDrop(address, "ROWS");
  }
  // A bit outside the accepted ones is refused rather than ignored.
  EXPECT_EQ(upload(0x8000000), ZOLT_E_INVALID_OPTION);
}

// The partitions have a status of their own, before that of the table. A message follows only if one process
// reads all rows.
TEST_F(TablesTest, ReportsPartitioningErrorsTwice) {
  Start();
  const std::vector<std::byte> list = zqjvCreateBlobFromVarList(*layout.Columns());
  for (const std::uint32_t flags : {flag::readByGeneral, std::uint32_t{0}}) {
    QJPLIM_ACTION header = MakeHeader(action::addTable, "ROWS");
    header.flags = flags;
    Connection connection = BeginByHand(header);
    connection.Write(static_cast<std::int64_t>(list.size()));
    connection.Write(std::span(list));
    connection.Write(std::int64_t{0});
    connection.Write(std::array{kUtf8, kRecordLength, std::int32_t{upload::partitioned}, 0, 0});
    // The length of the column name that follows, in characters.
    connection.Write(std::int32_t{7});
    connection.WriteText(U"nothing");
    EXPECT_EQ(Status(connection.Read<std::uint32_t>()), ZOLT_E_INVALID_OPTION);
    const Status status(connection.Read<std::uint32_t>());
    EXPECT_EQ(status, ZOLT_E_INVALID_OPTION);
    if (flags) {
      EXPECT_FALSE(connection.ReadMessage(status).message.empty());
    }
    // The server closes the connection after the error. A further byte would mean that it had sent
    // a message where none is due, or more than one.
    EXPECT_THROW(connection.Read<char>(), ConnectionLost);
  }
  // The constructor alone must report the error: neither Send nor Finish is called.
  EXPECT_EQ(StatusOfRequest([&] {
              TableUpload(address, "ROWS", *layout.Columns(),
                          {.recordLength = kRecordLength, .partitionBy = U"nothing"});
            }),
            ZOLT_E_INVALID_OPTION);
}

TEST_F(TablesTest, StoresClientAttributesOfColumns) {
  Start();
  qjVar column;
  column.attrA = 21;
  column.attrB = 22;
  column.attrC = 23;
  qjVarList columns;
  columns.AddVar(column);
  TableUpload(address, "ROWS", columns, {.recordLength = 8}).Finish();
  const QJPLIM_COLINFO info = AskColumnInfo(address, "ROWS").at(0).record;
  // The 21 has to survive although the server also uses attrA for the number of elements of array
  // columns, as CountsTheElementsOfArrayColumns shows.
  EXPECT_EQ(std::pair(info.attributeA, info.attributeC), std::pair(21, 23));
}

// A client that moves a table sends its times. For any other one the last change is the upload of the last
// row.
TEST_F(TablesTest, RecordsWhenATableHasChanged) {
  Start();
  TableUpload upload = Begin("new");
  // Taken between the start and the end of the upload, so it separates the two times: creation
  // can't be later, and the last change can't be earlier.
  const double begun = qjzdttme();
  upload.Finish();
  EXPECT_LE(Find("NEW")->created, begun);
  EXPECT_GE(Find("NEW")->modified, begun);

  QJPLIM_ACTION header = MakeHeader(action::addTable, "MOVED");
  // The creation time, followed by that of the last change. The timesGiven bit among the five
  // numbers below tells the server to use them.
  header.value1 = 1000;
  header.value2 = 2000;
  Connection connection = BeginByHand(header);
  const std::vector<std::byte> list = zqjvCreateBlobFromVarList(*layout.Columns());
  connection.Write(static_cast<std::int64_t>(list.size()));
  connection.Write(std::span(list));
  connection.Write(std::int64_t{0});
  connection.Write(std::array{kUtf8, kRecordLength, std::int32_t{upload::timesGiven}, 0, 0});
  // Twelve zero bytes: the first eight are the block length that ends the rows, the other four are
  // the last word.
  connection.Write(std::array<std::int32_t, 3>{});  // no rows, no error
  connection.Expect();
  EXPECT_EQ(Find("MOVED")->created, 1000);
  EXPECT_EQ(Find("MOVED")->modified, 2000);
}

TEST_F(TablesTest, DiscardsUploadsOfDisconnectedClients) {
  Start();
  {
    // Leaving the scope without Finish ends the connection in the middle of the upload.
    TableUpload upload = Begin("sales");
    upload.Send(std::vector<std::byte>(100 * kRecordLength));
  }
  AwaitName("SALES");
  EXPECT_THAT(Names(), IsEmpty());
}

TEST_F(TablesTest, FreesADroppedTableAfterItsLastReader) {
  Start();
  Load("sales");
  SharedTable reader = Find("SALES");
  // Shows when the rows are freed without keeping them alive itself.
  const std::weak_ptr<TableFile> rows = reader->file;
  AskDrop(address, "sales");
  EXPECT_THAT(Names(), IsEmpty());
  EXPECT_EQ(reader->file->LocalRows(), 10);
  // The name is free as soon as the table is dropped, even while a reader still holds the old
  // rows.
  Load("sales");  // another table of this name
  reader.reset();
  Await([&] { return rows.expired(); });
}

TEST_F(TablesTest, RefusesRowsThatExceedTheMemory) {
  Start({.memoryPercent = 0.01});
  TableUpload upload = Begin("sales");
  // Both calls are inside, because the refusal may reach the client while it sends or only when it
  // finishes.
  EXPECT_EQ(StatusOfRequest([&] {
              upload.Send(std::vector<std::byte>(1000 * kRecordLength));
              upload.Finish();
            }),
            ZOLT_E_MEMORY_LIMIT);
  AwaitName("SALES");

  // Texts that any client may send aren't stored either.
  QJPLIM_ACTION header = MakeHeader(action::numRows, "none");
  header.whereLength = 1 << 20;
  Connection connection = Ask(header);
  connection.WriteText(Text(1 << 20, U' '));
  // No table is called "none", yet the memory limit is what the server reports: the text is
  // refused before the missing table matters.
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_MEMORY_LIMIT);
}

TEST_F(TablesTest, AsksForTheKeyOfATable) {
  Start();
  Load("sales");
  const SharedTable table = Find("SALES");
  // Answers the server's request for a key with a chosen one, which the ordinary client functions
  // would look up themselves.
  const auto tryKey = [&](std::int32_t action, std::uint64_t key, std::int32_t subAction = 0) {
    QJPLIM_ACTION header = MakeHeader(action, "sales");
    header.subAction = subAction;
    Connection connection = Ask(header);
    connection.AnswerChallenge(key);
    return connection.ReadStatus().status;
  };
  const std::uint64_t reading = table->Right(0).key, changing = table->Right(1).key,
                      third = table->Right(2).key;
  constexpr std::int32_t kDrop = 4, kInfo = 7, kTest = 41;
  EXPECT_EQ(tryKey(kDrop, reading), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(tryKey(kDrop, 0), ZOLT_E_NOT_AUTHORIZED);
  // This action refuses even a key that is valid for the table, but accepts the answer that the
  // client has none.
  EXPECT_EQ(tryKey(kInfo, reading), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_TRUE(tryKey(kInfo, ProtectionEntry::kNoKey).Ok());
  // The last argument selects the right to test, and its order differs from that of Right(): 1 is
  // Right(0), 2 is Right(2) and 3 is Right(1).
  EXPECT_TRUE(tryKey(kTest, reading, 1).Ok());
  EXPECT_EQ(tryKey(kTest, reading, 2), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_TRUE(tryKey(kTest, third, 2).Ok());
  EXPECT_TRUE(tryKey(kTest, changing, 3).Ok());
  EXPECT_THAT(Names(), ElementsAre("SALES"));
  // Comes last because it removes the table. The check before it proves that the refused attempts
  // left the table in place.
  EXPECT_TRUE(tryKey(kDrop, changing).Ok());
}

TEST_F(TablesTest, AcceptsManyColumns) {
  Start();
  constexpr std::int32_t kColumns = 50'000;
  RowLayout wide;
  for (int i = 0; i < kColumns; ++i) {
    qjVar column = NumericColumn(U"column" + FromAscii(std::to_string(i)));
    wide.AddVar(std::move(column));
  }
  // One row takes 400,000 bytes, so a single row is enough to test a very wide table.
  TableUpload upload(address, "wide", *wide.Columns(), {.recordLength = 8 * kColumns});
  upload.Send(std::vector<std::byte>(8 * kColumns));
  upload.Finish();
  // Columns lie one after another, 8 bytes each, so the last one starts at 399,992. It is found by
  // its name in capitals though it was sent in small letters.
  EXPECT_EQ(Find("WIDE")->columns->FindName(U"COLUMN49999")->offset, 8 * 49'999);
}

// A server that sends arbitrary data.
class FakeServer {
 public:
  // Serves a single client. Listening starts before the thread does, so Address() is valid once
  // the constructor returns. The thread greets the client, reads its request and leaves the rest
  // to `speak`; then it closes the connection, which the client sees as ConnectionLost.
  explicit FakeServer(std::function<void(FakeServer&)> speak) {
    EXPECT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    thread = std::jthread([this, speak = std::move(speak)] {
      client = listener->Accept();
      Write(ServerHello());
      Read<QJPLIM_ACTION>();
      speak(*this);
      client.reset();
    });
  }

  ServerAddress Address() const { return {.port = listener->Port()}; }
  template <typename Record>
  void Write(const Record& record) {
    // Sends the bytes of the record as they lie in memory. The argument's type decides how many,
    // so callers spell out types such as std::int32_t.
    EXPECT_TRUE(client->WriteAll(std::as_bytes(std::span(&record, 1))).status.Ok());
  }
  template <typename Record>
  Record Read() {
    Record record{};
    EXPECT_TRUE(client->ReadExactly(std::as_writable_bytes(std::span(&record, 1))).status.Ok());
    return record;
  }

 private:
  std::unique_ptr<QJListener> listener;
  std::unique_ptr<QJSocket> client;
  // Declared last and so destroyed first: its destructor waits for the thread to end while the
  // sockets that the thread uses still exist. It would wait forever if no client ever connected.
  std::jthread thread;
};

TEST(FakeServers, CannotCrashClientsByInvalidLengths) {
  const FakeServer fakeServer([](FakeServer& self) {
    QJPLIM_TABLEINFO table{};
    // Taken as an unsigned size, -1 would be enormous. The client must fail with an ordinary
    // exception instead of allocating or reading that much.
    table.labelLength = -1;
    self.Write(std::int32_t{1});  // tables
    self.Write(table);
  });
  EXPECT_THROW(AskTables(fakeServer.Address()), ConnectionLost);
}

TEST(FakeServers, CannotMakeClientsReplaceFiles) {
  // The process number keeps test runs at the same time from sharing the file.
  const std::string file = testing::TempDir() + "letter" + std::to_string(getpid());
  std::ofstream(file) << "Dear";
  {
    // The inner scope makes the destructor wait for the server's thread, so its expectations are
    // done before the file is checked.
    const FakeServer fakeServer([&](FakeServer& self) {
      self.Write(std::array<std::int32_t, 2>{});  // asks for a key, without a name
      self.Read<std::uint64_t>();
      self.Write(std::int32_t{0});
      for (int right = 0; right < 3; ++right) {
        // Names the existing file as the place for each of the three keys. A client that trusted
        // the name would overwrite the letter with a key.
        self.Write(static_cast<std::int32_t>(file.size()));
        for (const QJChar character : FromAscii(file)) self.Write(character);
        self.Write(std::uint64_t{7});
      }
      // The client must tell the server that it couldn't store the keys, not just give up.
      EXPECT_EQ(Status(self.Read<std::uint32_t>()), ZOLT_E_KEY_FILES);
    });
    RowLayout layout;
    layout.AddNumVar(U"x");
    EXPECT_THROW(TableUpload(fakeServer.Address(), "t", *layout.Columns(), {.recordLength = 8}).Finish(),
                 ConnectionLost);
  }
  std::string text;
  std::ifstream(file) >> text;
  EXPECT_EQ(text, "Dear");
  std::remove(file.c_str());
}

// A numeric column may be an array of several values.
TEST_F(TablesTest, CountsTheElementsOfArrayColumns) {
  Start();
  qjVarList columns;
  const auto add = [&](TextView name, std::int32_t offset, std::int32_t type = qjVar::kNumeric) {
    qjVar column = type == qjVar::kNumeric ? NumericColumn(name) : CharacterColumn(name, 8);
    column.offset = offset;
    columns.AddVar(std::move(column));
  };
  // The count is the distance to the next column by offset, or to the end of the row, divided by
  // 8. "four" gets 32 / 8 = 4 and "last" gets (96 - 72) / 8 = 3. A single value is stored as 0.
  add(U"four", 0);
  add(U"one", 32);
  add(U"divided", 40);
  add(U"after", 64);
  // Added after "after" but placed before it. It limits "divided" to 8 bytes; going by the order
  // of the list, or by numeric columns alone, would give (64 - 40) / 8 = 3. Being a character
  // column, it gets 0 itself.
  add(U"between", 48, qjVar::kCharacter);
  add(U"last", 72);
  TableUpload(address, "arrays", columns, {.recordLength = 96}).Finish();
  const SharedTable table = Find("ARRAYS");
  std::vector<std::int32_t> values;
  for (const qjVar& column : *table->columns) values.push_back(column.attrA);
  EXPECT_THAT(values, ElementsAre(4, 0, 0, 0, 0, 3));
}

TEST_F(TablesTest, StoresColumnsAddedConcurrently) {
  Start();
  Load("T");
  std::vector<std::jthread> clients;
  for (const QJChar name : TextView(U"abcdefgh")) {
    // Each client builds on its own column while the others change the same table, so a lost
    // update would show up as a missing column or a wrong count. The column name is copied because
    // the loop variable changes.
    clients.emplace_back([this, column = Text(1, name)] {
      AskAddColumn(address, "T", column, column + U" = id + 1");
      AskAddColumn(address, "T", column + U"2", column + U"2 = 2 * " + column);
      EXPECT_EQ(AskNumRows(address, {"T", column + U"2 = 2"}), 10);
      AskRemoveColumn(address, "T", column + U"2");
    });
  }
  // Waits for all clients, since destroying a std::jthread joins it.
  clients.clear();
  EXPECT_EQ(AskTable(address, "T").info.columns, 2 + 8);
  // Each remaining column is 1 in all ten rows, so the eight add up to 8. This would fail if one
  // column had been lost or mixed up with another.
  EXPECT_EQ(AskNumRows(address, {"T", U"a + b + c + d + e + f + g + h = 8"}), 10);
}

}  // namespace
}  // namespace zolt
