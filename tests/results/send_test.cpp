// Transfer of result tables to clients, including failures.
#include <gmock/gmock.h>

#include <cstring>
#include <thread>

#include "request/reply.h"
#include "request/request_state.h"
#include "request/tables.h"
#include "results/layout.h"
#include "results/send.h"
#include "results/table_records.h"
#include "server/serve.h"
#include "tests/results/failing_memory.h"
#include "tests/results/local_request.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Parser for the reply that a client has received.
class ReceivedReply {
 public:
  explicit ReceivedReply(std::vector<std::byte> bytes) : all(std::move(bytes)) {}

  std::int32_t Int() { return Take<std::int32_t>(); }
  Text Name() {
    Text name;
    for (std::int32_t left = Int(); left > 0; --left) name += Take<QJChar>();
    return name;
  }
  // Returns nothing if there is no stream.
  std::optional<QJTable> Table() {
    // A table that was left out has the length 0. Its empty blob is refused by ReadTableBlob, so
    // the result is nothing.
    const auto length = static_cast<std::size_t>(Int());
    if (length > all.size() - place) return {};
    const std::vector<std::byte> blob(all.data() + place, all.data() + place + length);
    place += length;
    return ReadTableBlob(blob);
  }
  template <typename Value>
  Value Take() {
    Value value{};
    if (sizeof value <= all.size() - place) std::memcpy(&value, all.data() + place, sizeof value);
    place += sizeof value;
    return value;
  }
  std::string Bytes(std::size_t count) {
    std::string bytes;
    while (bytes.size() < count) bytes += Take<char>();
    return bytes;
  }
  bool IsAtEnd() const { return place == all.size(); }

 private:
  const std::vector<std::byte> all;
  std::size_t place = 0;
};

// Rows alternate between "ländler" and "waltz", numbered from 0. As ä takes two bytes in UTF-8,
// "ländler" makes the first column 8 bytes wide.
QJTable MakeTable(std::size_t rows) {
  QJTable table(U"Tänze");
  table.AddColumns({{U"Name", CellType::Character}, {U"Beats"}});
  for (std::size_t row = 0; row < rows; ++row) table.AddRow(row % 2 ? "waltz" : "ländler", row);
  return table;
}

// The five calls share one reply, so the client must read in exactly their order. A single table
// is its name, a length and the stream; a set is a count and its tables, which have names only on
// request.
TEST(SentResultTables, CanBeSingleOrASet) {
  LocalRequest request;
  const std::vector<QJTable> tables{MakeTable(3), MakeTable(0)};
  SendQJTabTable(request.ccx, &tables[0]);
  SendQJTabTable(request.ccx, nullptr);
  SendQJTabs(request.ccx, {});
  SendQJTabs(request.ccx, tables);
  SendQJTabs(request.ccx, tables, {.withNames = true});
  EXPECT_TRUE(request.End().Ok());

  ReceivedReply answer(request.ReadAll());
  EXPECT_EQ(answer.Name(), U"Tänze");
  EXPECT_EQ(answer.Table().value().Rows(), 3u);
  EXPECT_EQ(answer.Int(), 0);  // no table
  EXPECT_EQ(answer.Int(), 0);  // a set without tables
  EXPECT_EQ(answer.Int(), 2);
  EXPECT_EQ(answer.Table().value().Rows(), 3u);
  EXPECT_EQ(answer.Table().value().Rows(), 0u);
  EXPECT_EQ(answer.Int(), 2);
  for (const std::size_t rows : {3, 0}) {
    EXPECT_EQ(answer.Name(), U"Tänze");
    EXPECT_EQ(answer.Table().value().Rows(), rows);
  }
  EXPECT_TRUE(answer.IsAtEnd());
}

// With rowsSeparately, the stream holds just the columns, and the rows follow as records, each
// preceded by its length.
TEST(SentResultTables, CanHaveRowsAsRecords) {
  constexpr std::size_t kRows = 150;
  LocalRequest request;
  SendQJTabs(request.ccx, std::vector{MakeTable(kRows)}, {.rowsSeparately = true});
  EXPECT_TRUE(request.End().Ok());

  ReceivedReply answer(request.ReadAll());
  EXPECT_EQ(answer.Int(), 1);
  const std::optional<QJTable> columns = answer.Table();
  ASSERT_TRUE(columns);
  EXPECT_EQ(columns->Rows(), 0u);
  EXPECT_EQ(columns->Columns()[0].Width(), 8u);
  for (std::size_t row = 0; row < kRows; ++row) {
    // 8 bytes of text, padded with blanks, and a number of 8 bytes make 16. Row 1 is "waltz" with
    // three blanks, then 1.0.
    ASSERT_EQ(answer.Int(), 16);
    ASSERT_EQ(answer.Bytes(8), row % 2 ? "waltz   " : "ländler");
    ASSERT_EQ(answer.Take<double>(), static_cast<double>(row));
  }
  // A length of 0 ends the records.
  EXPECT_EQ(answer.Int(), 0);
  EXPECT_TRUE(answer.IsAtEnd());
}

// The limit is inclusive: the same stream is refused at length - 1 and sent at length. A refused
// table still sends its name, followed by 0 instead of a stream, and leaves a line in the journal.
TEST(SentResultTables, AreRefusedWhenTooLarge) {
  LocalRequest request;
  const QJTable table = MakeTable(1000);
  const std::size_t length = TableBlob(table).Length();
  SendQJTabTable(request.ccx, &table, length - 1);
  EXPECT_THAT(request.ccx.journal->Lines(), SizeIs(1));
  SendQJTabTable(request.ccx, &table, length);
  EXPECT_TRUE(request.End().Ok());

  ReceivedReply answer(request.ReadAll());
  EXPECT_EQ(answer.Name(), U"Tänze");
  EXPECT_EQ(answer.Int(), 0);
  EXPECT_EQ(answer.Name(), U"Tänze");
  EXPECT_TRUE(answer.Table());
  EXPECT_TRUE(answer.IsAtEnd());
}

// The client reads on its own thread while the server is sending, and closes its end after 100'000
// bytes. The failure must show in the final flush.
TEST(SentResultTables, EndWhenTheClientDisconnects) {
  LocalRequest request;
  const QJTable table = MakeTable(1'000'000);
  std::jthread client([&] {
    EXPECT_THAT(request.ReadAll(100'000), SizeIs(100'000));
    request.client.reset();
  });
  for (int i = 0; i < 10; ++i) SendQJTabTable(request.ccx, &table);
  EXPECT_EQ(request.End(), ZOLT_E_CLIENT_IO);
}

// Wherever memory runs out, the client must get the complete table, the name of one that couldn't be sent, or
// a status with the reason.
TEST(SentResultTables, AreCompleteOrOmittedWhenMemoryRunsOut) {
  for (const bool rowsSeparately : {false, true}) {
    int refusals = 0, gaps = 0;
    bool hasFailed = true;
    // Each round lets one more allocation succeed, until a round ends without a failure.
    for (int successes = 0; hasFailed; ++successes) {
      SCOPED_TRACE(successes);
      LocalRequest request;
      {
        const FailingMemory failing(successes);
        const Status status = Attempt([&] {
          const std::array tables{MakeTable(100)};
          SendRCAndMessages(request.ccx, {});
          SendQJTabs(request.ccx, tables, {.withNames = true, .rowsSeparately = rowsSeparately});
          return request.ccx.client.Flush();
        });
        // If memory ran out before a status was sent, it is sent now. There is memory for it,
        // because just one allocation fails.
        if (!request.ccx.answered) SendRCAndMessages(request.ccx, status);
        // Read before the destructor sets the counter to -1, which HasFailed would take for a
        // failure, so that the loop would never end.
        hasFailed = FailingMemory::HasFailed();
      }
      (void)request.End();
      ReceivedReply answer(request.ReadAll());
      if (const auto status = Status(answer.Take<std::uint32_t>()); status.Failed()) {
        EXPECT_EQ(status, ZOLT_E_NO_MEMORY);
        ++refusals;
        continue;
      }
      EXPECT_EQ(answer.Int(), 1);
      EXPECT_EQ(answer.Name(), U"Tänze");
      const std::optional<QJTable> table = answer.Table();
      // A gap is a name without a table, like the one sent for a table that is too large.
      gaps += !table;
      // Each of the 100 records has 4 bytes of length and 16 of data, and the closing 0 has 4
      // more: 2004 bytes.
      if (table && rowsSeparately) answer.Bytes(100 * 20 + 4);
      EXPECT_TRUE(answer.IsAtEnd());
    }
    EXPECT_GT(refusals, 10);
    EXPECT_GT(gaps, 10);
  }
}

// New threads, since the first request of a thread needs more memory.
TEST(RunAndReply, SurvivesAFailedAllocation) {
  bool hasFailed = true;
  int answers = 0;
  for (int successes = 0; hasFailed; ++successes) {
    SCOPED_TRACE(successes);
    LocalRequest request;
    // The counter is thread-local, so it has to be set and read on the thread that runs the
    // request.
    std::thread([&] {
      const FailingMemory failing(successes);
      (void)RunAndReply(request.ccx, [] { return ZOLT_E_TABLE_NOT_FOUND; });
      hasFailed = FailingMemory::HasFailed();
    }).join();
    (void)request.End();
    const std::vector<std::byte> bytes = request.ReadAll();
    // An empty reply is accepted, as memory can run out even for the status.
    if (bytes.empty()) continue;
    const auto status = Status(ReceivedReply(bytes).Take<std::uint32_t>());
    EXPECT_TRUE(status == ZOLT_E_NO_MEMORY || status == ZOLT_E_TABLE_NOT_FOUND);
    ++answers;
  }
  EXPECT_GT(answers, 1);
}

TEST(TableRecords, AreInTheEncodingOfTheirTable) {
  QJTable table = MakeTable(1);
  const RowLayout layout = LayOutRecords(table);
  // The layout is made from one row, so the column stays at 8 bytes, the length of "ländler" in
  // UTF-8. The longer text added next is cut to "longer t".
  EXPECT_EQ((*layout.Columns())[0].length, 8);
  table.AddRow("longer than the column", kMissing);
  std::string rows(2 * layout.RowLength(), '?');
  const RecordFormat format{*layout.Columns(), layout.RowLength(), *CreateTranscoder(kLatin1)};
  WriteRecords(table, 0, 2, format, reinterpret_cast<std::byte*>(rows.data()));
  // In Latin-1, ä is a single byte, so 7 bytes and a blank fill the column. The number 0 is eight
  // zero bytes.
  EXPECT_EQ(rows.substr(0, 16), std::string("l\xE4ndler ") + std::string(8, '\0'));
  EXPECT_EQ(rows.substr(16, 8), "longer t");
}

TEST(ResultLayout, BeginsWithSourceAndKey) {
  LocalRequest request;
  auto source = std::make_shared<ServerTable>(NewTable(request.instance, "SALES"));
  source->encoding = CreateTranscoder(kLatin1);
  MutableStateOf(request.ccx).visible.table = source;
  // The group's value is in the encoding of the source, where \xFC is ü. Its literal is split
  // because the d would otherwise count as another hex digit.
  QJTable table = MakeQJTab(request.ccx, U"Means",
                            {.partitionKey = "2026",
                             .groups = {{U"region",
                                         "S\xFC"
                                         "d  "}}});
  table.AddColumns({{U"Mean"}});
  table.AddRow(1.5);
  // Changes the key for the rows that follow; the row already added keeps "2026" and "Süd".
  AddSourceAndKey(request.ccx, {.partitionKey = "2027", .groups = {{U"region", "West"}}}, table);
  table.AddRow(2.5);

  std::vector<std::string_view> cells;
  for (const QJTabColumn& column : table.Columns().first(3)) {
    for (const std::size_t row : {0, 1}) cells.push_back(column.TextAt(row));
  }
  EXPECT_THAT(cells, ElementsAre("SALES", "SALES", "2026", "2027", "Süd", "West"));
  EXPECT_THAT(table.Columns()[3].Numbers(), ElementsAre(1.5, 2.5));
}

}  // namespace
}  // namespace zolt
