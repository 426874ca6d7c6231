// Tables on their way into the server, in it and out of it.
#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "client/statistics.h"
#include "client/tables.h"
#include "runtime/varlist/blob.h"
#include "tables/columns/row_layout.h"
#include "tests/server/server_fixture.h"
#include "threads/tables.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

template <typename Call>
Status FailureOf(Call call) {
  try {
    call();
  } catch (const RequestFailed& failed) {
    return failed.reply.status;
  }
  return {};
}

class TablesTest : public ServerTest {
 protected:
  TablesTest() {
    layout.AddNumVar(U"id");
    layout.AddChrVar(U"name", 5);
  }

  TableUpload Begin(std::string_view name) {
    return {address, name, *layout.Columns(), {.recordLength = kRecordLength}};
  }
  void Load(std::string_view name) {
    TableUpload upload = Begin(name);
    upload.Send(std::vector<std::byte>(10 * kRecordLength));
    upload.Finish();
  }

  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const TableDescription& table : AskTables(address)) names.push_back(table.name);
    return names;
  }
  TableList& Tables() { return server->Instance().Kept<LoadedTables>().list; }
  SharedTable Find(std::string_view name) {
    SharedTable table;
    EXPECT_TRUE(Tables().Find(name, table).Ok());
    return table;
  }
  // The request that holds a table or a name may end a moment after its client.
  template <typename Condition>
  static bool Soon(Condition condition) {
    for (int tries = 0; tries < 500; ++tries) {
      if (condition()) return true;
      std::this_thread::sleep_for(Milliseconds(10));
    }
    return false;
  }

  static constexpr std::int32_t kRecordLength = 16;
  RowLayout layout;
};

TEST_F(TablesTest, DescribesWhatItHolds) {
  Start();
  EXPECT_THAT(Names(), IsEmpty());
  Load("sales");
  Load("stock");
  EXPECT_THAT(Names(), ElementsAre("SALES", "STOCK"));
  const TableDescription table = AskTable(address, "Stock");
  EXPECT_EQ(table.info.rows, 10);
  EXPECT_EQ(table.info.columns, 2);
  EXPECT_EQ(table.info.encoding, kUtf8);
  EXPECT_FALSE(FieldText(table.info.owner).empty());

  AskDrop(address, "sales");
  EXPECT_THAT(Names(), ElementsAre("STOCK"));
  EXPECT_EQ(FailureOf([&] { AskDrop(address, "sales"); }), ZOLT_E_TABLE_NOT_FOUND);
  EXPECT_EQ(FailureOf([&] { AskTable(address, "SALES"); }), ZOLT_E_TABLE_NOT_FOUND);
}

// Every byte, whatever pieces it comes in.
void ExpectRows(const TableFile& file, std::span<const std::byte> rows) {
  BlockReader reader;
  for (const auto& [block, firstRow] : file.Blocks()) {
    const std::byte* const stored = reader.ResolveView(*block);
    ASSERT_NE(stored, nullptr);
    const std::size_t begin = static_cast<std::size_t>(firstRow) * file.RowLength();
    ASSERT_LE(begin + block->bytes, rows.size());
    ASSERT_EQ(std::memcmp(stored, rows.data() + begin, block->bytes), 0);
  }
  EXPECT_EQ(static_cast<std::size_t>(file.LocalRows()) * file.RowLength(), rows.size());
}

TEST_F(TablesTest, KeepsRowsAsTheyWereSent) {
  Start();
  constexpr std::int32_t kOddLength = 61;
  std::vector<std::byte> rows(300'000 * std::size_t{kOddLength});
  std::mt19937 random(3);
  for (std::byte& byte : rows) byte = static_cast<std::byte>(random() >> 13 & 7);

  for (const bool compress : {false, true}) {
    const std::string name = compress ? "PACKED" : "PLAIN";
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = kOddLength, .compress = compress});
    for (std::size_t at = 0; at < rows.size();) {
      const std::size_t count = std::min<std::size_t>(random() % 40'000 + 1, (rows.size() - at) / kOddLength);
      upload.Send(std::span(rows).subspan(at, count * kOddLength));
      at += count * kOddLength;
    }
    upload.Finish();
    const SharedTable table = Find(name);
    ExpectRows(*table->file, rows);
    EXPECT_EQ(table->file->liveRows, 300'000);
    EXPECT_EQ(table->file->StoredBytes() < rows.size() * 2 / 3, compress);
  }
}

TEST_F(TablesTest, GivesANameToOneOfTwo) {
  Start();
  TableUpload first = Begin("sales");
  EXPECT_EQ(FailureOf([&] { Begin("Sales"); }), ZOLT_E_TABLE_EXISTS);
  EXPECT_EQ(FailureOf([&] { AskTable(address, "sales"); }), ZOLT_E_804);
  EXPECT_THAT(Names(), IsEmpty());
  TableUpload other = Begin("stock");
  other.Finish();
  first.Finish();
  EXPECT_THAT(Names(), ElementsAre("SALES", "STOCK"));
  EXPECT_EQ(FailureOf([&] { Begin("sales"); }), ZOLT_E_TABLE_EXISTS);
}

TEST_F(TablesTest, ForgetsWhatAVanishedClientBegan) {
  Start();
  {
    TableUpload upload = Begin("sales");
    upload.Send(std::vector<std::byte>(100 * kRecordLength));
  }
  TableList::Reservation name;
  EXPECT_TRUE(Soon([&] { return Tables().Reserve("SALES", name).Ok(); }));
  EXPECT_THAT(Names(), IsEmpty());
}

TEST_F(TablesTest, FreesADroppedTableAfterItsLastReader) {
  Start();
  Load("sales");
  SharedTable reader = Find("SALES");
  const std::weak_ptr<TableFile> rows = reader->file;
  AskDrop(address, "sales");
  EXPECT_THAT(Names(), IsEmpty());
  EXPECT_EQ(reader->file->LocalRows(), 10);
  Load("sales");  // another one
  reader.reset();
  EXPECT_TRUE(Soon([&] { return rows.expired(); }));
}

TEST_F(TablesTest, RefusesRowsThatTheMachineHasNoRoomFor) {
  Start({.memoryPercent = 0.01});
  TableUpload upload = Begin("sales");
  EXPECT_EQ(FailureOf([&] {
              upload.Send(std::vector<std::byte>(1000 * kRecordLength));
              upload.Finish();
            }),
            ZOLT_E_MEMORY_LIMIT);
  TableList::Reservation name;
  EXPECT_TRUE(Soon([&] { return Tables().Reserve("SALES", name).Ok(); }));
}

TEST_F(TablesTest, AsksForTheKeyOfATable) {
  Start();
  Load("sales");
  const SharedTable table = Find("SALES");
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
  EXPECT_EQ(tryKey(kInfo, reading), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_TRUE(tryKey(kInfo, ProtectionEntry::kNoKey).Ok());
  EXPECT_TRUE(tryKey(kTest, reading, 1).Ok());
  EXPECT_EQ(tryKey(kTest, reading, 2), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_TRUE(tryKey(kTest, third, 2).Ok());
  EXPECT_TRUE(tryKey(kTest, changing, 3).Ok());
  EXPECT_THAT(Names(), ElementsAre("SALES"));
  EXPECT_TRUE(tryKey(kDrop, changing).Ok());
}

TEST_F(TablesTest, AClientThatDoesNotReadStopsNobody) {
  Start();
  for (int i = 0; i < 30; ++i) Load("table" + std::to_string(i));
  std::vector<Connection> silent;
  for (int i = 0; i < 15; ++i) silent.push_back(Ask(MakeHeader(7)));
  Load("another");
  AskDrop(address, "another");
}

TEST_F(TablesTest, KeepsPartitions) {
  Start();
  TableUpload upload(
      address, "sales", *layout.Columns(),
      {.recordLength = kRecordLength, .partitionBy = {U"name\0", 5}, .orderBy = {U"-id\0", 4}});
  for (const double id : {1.0, 2.0, 3.0, 4.0, 5.0}) {
    upload.Send(RowWriter(layout).Add(id).Add(id < 4 ? "low" : "high").Take());
  }
  upload.Finish();

  Connection connection = Ask(MakeHeader(43, "sales"));
  connection.ProveRight();
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int32_t>(), 1);  // process
  EXPECT_EQ(connection.Read<std::int32_t>(), 2);
  connection.Read<std::array<char, 64>>();
  for (const auto& [key, rows] : {std::pair("high ", 2), std::pair("low  ", 3)}) {
    const auto info = connection.Read<QJPLIM_PARTITIONINFO>();
    EXPECT_EQ(connection.Read<std::string>(info.keyLength), key);
    EXPECT_EQ(info.rows, rows);
    EXPECT_EQ(info.bytes, rows * kRecordLength);
  }

  const auto countRows = [&](std::string_view key) {
    QJPLIM_ACTION header = MakeHeader(44, "sales");
    header.flags2 |= flag2::partitionKey;
    Connection one = Ask(header);
    one.Write(static_cast<std::int32_t>(key.size()));
    one.Write(std::as_bytes(std::span(key)));
    one.ProveRight();
    one.Expect();
    one.Read<std::int32_t>();
    return one.Read<QJPLIM_DISTRIBUTIONINFO>().rows;
  };
  EXPECT_EQ(countRows("low"), 3);
  EXPECT_EQ(FailureOf([&] { countRows("middle"); }), ZOLT_E_856);
}

TEST_F(TablesTest, TakesManyColumns) {
  Start();
  constexpr std::int32_t kColumns = 50'000;
  RowLayout wide;
  for (int i = 0; i < kColumns; ++i) {
    qjVar column = NumericColumn(U"column" + FromAscii(std::to_string(i)));
    wide.AddVar(std::move(column));
  }
  TableUpload upload(address, "wide", *wide.Columns(), {.recordLength = 8 * kColumns});
  upload.Send(std::vector<std::byte>(8 * kColumns));
  upload.Finish();
  EXPECT_EQ(Find("WIDE")->columns->FindName(U"COLUMN49999")->offset, 8 * 49'999);
}

// In the place of one number there may be several.
TEST_F(TablesTest, CountsTheValuesOfNumericColumns) {
  Start();
  qjVarList columns;
  const auto add = [&](TextView name, std::int32_t offset, std::int32_t type = qjVar::kNumeric) {
    qjVar column = type == qjVar::kNumeric ? NumericColumn(name) : CharacterColumn(name, 8);
    column.offset = offset;
    columns.AddVar(std::move(column));
  };
  add(U"four", 0);
  add(U"one", 32);
  add(U"divided", 40);
  add(U"after", 64);
  add(U"between", 48, qjVar::kCharacter);
  add(U"last", 72);
  TableUpload(address, "arrays", columns, {.recordLength = 96}).Finish();
  const SharedTable table = Find("ARRAYS");
  std::vector<std::int32_t> values;
  for (const qjVar& column : *table->columns) values.push_back(column.attrA);
  EXPECT_THAT(values, ElementsAre(4, 0, 0, 0, 0, 3));
}

// What a client may get wrong between its definition and its last word.
struct BadUpload {
  std::int64_t listLength = -2;  // -2: as it is
  std::int32_t recordLength = 16;
  std::uint32_t flags = 0;
  std::int32_t labelLength = 0;
  std::int64_t blockLength = 0;
  std::int64_t plainLength = 0;
  std::int32_t columnOffset = 0;
  std::int64_t columnLength = 8;
  std::int32_t end = 0;
};

TEST_F(TablesTest, RefusesBadUploads) {
  Start();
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
      {.end = 1},
  };
  for (const BadUpload& sent : bad) {
    SCOPED_TRACE(&sent - bad);
    Connection connection = Ask(MakeHeader(2, "BAD"));
    connection.ProveRight();
    for (int entry = 0; entry < 3; ++entry) {
      connection.Read<Text>(connection.Read<std::int32_t>());
      connection.Read<std::uint64_t>();
    }
    connection.Write(std::int32_t{0});

    qjVarList columns;
    qjVar column;
    column.length = sent.columnLength;
    column.offset = sent.columnOffset;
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
      connection.Write(sent.end);
      connection.EndWriting();
    } catch (const ConnectionLost&) {
      // It has heard enough.
    }
    const StatusReply reply = connection.ReadStatus();
    EXPECT_TRUE(reply.status.Failed());
    EXPECT_NE(reply.status, ZOLT_E_EXCEPTION_1);
  }
  EXPECT_THAT(Names(), IsEmpty());
  ExpectService();
}

TEST_F(TablesTest, HasAllColumnsThatManyAddAtOnce) {
  Start();
  Load("T");
  std::vector<std::jthread> clients;
  for (const QJChar name : TextView(U"abcdefgh")) {
    clients.emplace_back([this, column = Text(1, name)] {
      AskAddColumn(address, "T", column, column + U" = id + 1");
      AskAddColumn(address, "T", column + U"2", column + U"2 = 2 * " + column);
      EXPECT_EQ(AskNumRows(address, {"T", column + U"2 = 2"}), 10);
      AskRemoveColumn(address, "T", column + U"2");
    });
  }
  clients.clear();
  EXPECT_EQ(AskTable(address, "T").info.columns, 2 + 8);
  EXPECT_EQ(AskNumRows(address, {"T", U"a + b + c + d + e + f + g + h = 8"}), 10);
}

}  // namespace
}  // namespace zolt
