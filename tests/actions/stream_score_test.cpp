// Programs that score a stream of records, with tables as their state.
#include <gmock/gmock.h>

#include <cstring>
#include <map>

#include "client/rows.h"
#include "request/wire.h"
#include "tests/record_stream.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// Sends numbered records to a program running on the server and compares the values it returns
// with a calculation made in the test. Fields named like table columns act as keys that find a
// row, and the program reads and changes the other columns of that row as state. Because of this
// state the order of records matters: expected values have to be computed in the order of the
// record numbers. A stream is opened after its tables exist, then records are sent and read by
// number, and Finish ends it.
class StreamScore : public ServiceTest {
 protected:
  // Opens a stream that the server should refuse and returns the message, so that callers can
  // check its words. If nothing is thrown the result is empty, which fails the callers' HasSubstr
  // checks. Exceptions of other types pass through to the test.
  std::string Fail(const std::vector<Text>& fields, TextView program, Status status) const {
    try {
      RecordStream(address, fields, {U"z"}, program, {"ACCOUNTS"});
    } catch (const RequestFailed& failure) {
      EXPECT_EQ(failure.reply.status, status);
      return failure.what();
    }
    return "";
  }
};

// Same result as if records were scored sequentially, wherever the rows of their keys are stored.
TEST_P(StreamScore, KeepsStateByKey) {
  std::vector<double> ids, balances;
  // The first row of each key is used.
  for (int i = 0; i < 1000; ++i) ids.push_back(i % 500), balances.push_back(i);
  AddTable("ACCOUNTS", {{U"id", ids}, {U"balance", balances}});
  AddTable("SHOPS", {{U"shop", {1, 2}}, {U"sold", {0, 0}}});
  RecordStream stream(address, {U"id", U"amount", U"shop"}, {U"left", U"sold", U"nothing", U"id", U"left"},
                      U"balance = balance + amount; left = balance; sold = sold + amount;",
                      {"ACCOUNTS", "SHOPS"});
  std::map<double, double> left, sold;
  // Key 5, for example, has rows with balances 5 and 505, and the first counts. Ids from 500 to
  // 599 and shop 0 have no row; the maps start them at 0, as the server is expected to do.
  for (int i = 0; i < 500; ++i) left[i] = i;
  std::int64_t next = 0;
  for (int batch = 0; batch < 20; ++batch) {
    const auto record = [](std::int64_t i) -> std::vector<double> {
      return {static_cast<double>(i * 7 % 600), static_cast<double>(i % 10), static_cast<double>(i % 3)};
    };
    const std::int64_t first = next;
    // Batches grow from 1 to 704 records and are sent completely before any reply is read. Shops
    // therefore repeat within a batch from the second one on, and ids, which repeat after 600
    // records, in the last three.
    for (; next < first + 1 + 37 * batch; ++next) stream.Send(next, record(next));
    for (std::int64_t i = first; i < next; ++i) {
      const std::vector<double> sent = record(i), scored = stream.Read(i);
      // The comparison also advances the expected state, so it must run exactly once per record
      // and in order of the numbers.
      EXPECT_EQ(scored[0], left[sent[0]] += sent[1]);
      EXPECT_EQ(scored[1], sold[sent[2]] += sent[1]);
      // The program never assigns `nothing`, so it comes back as a missing value, which is a NaN.
      EXPECT_TRUE(std::isnan(scored[2]));
      EXPECT_EQ(scored[3], sent[0]);
      EXPECT_EQ(scored[4], scored[0]);
    }
  }
  stream.Finish();
  // The sums belong to the stream: the table itself still has its zeros.
  EXPECT_THAT(RowLines(AskRows(address, {{"SHOPS"}, {U"sold"}})), ElementsAre("0", "0"));
}

// Values come from the table until a program changes the row.
TEST_P(StreamScore, ReadsComputedColumns) {
  AddTable("ACCOUNTS", {{U"id", {1, 2}}, {U"balance", {10, 20}}});
  AskAddColumn(address, "ACCOUNTS", U"twice", U"twice = 2 * balance");
  AskAddColumn(ForOtherClients(address).address, "ACCOUNTS", U"total", U"total + balance");
  const double total = GetParam() > 2 ? 20 : 30;  // with more processes, each has its own total
  RecordStream stream(address, {U"id", U"amount"}, {U"half", U"twice", U"total"},
                      U"half = twice / 4; balance = balance + amount;", {"ACCOUNTS"});
  // Outputs show the row before the amount is added, since `half` is computed first and the
  // balance changes last. Id 1 starts with 10, giving 20 / 4 = 5, and after adding 5 gives 30 / 4
  // = 7.5. The amount 0 for id 2 changes nothing, so its total still comes from the table; after
  // adding 7 the total is just the new balance, 27. Id 3 has no row and starts at 0.
  const struct {
    double id, amount;
    std::vector<double> scored;
  } records[] = {{1, 5, {5, 20, 10}},     {2, 0, {10, 40, total}}, {1, 1, {7.5, 30, 15}},
                 {2, 7, {10, 40, total}}, {2, 0, {13.5, 54, 27}},  {3, 4, {0, 0, 0}},
                 {3, 0, {2, 8, 4}}};
  std::int64_t number = 0;
  for (const auto& [id, amount, scored] : records) {
    stream.Send(++number, {id, amount});
    EXPECT_EQ(stream.Read(number), scored);
  }
  stream.Finish();
}

// Table texts have another encoding than the records.
TEST_P(StreamScore, FindsKeysOfOtherEncodings) {
  AddTable("ACCOUNTS", {{U"id", {1}}});
  RowLayout layout;
  layout.AddChrVar(U"town", 8);
  layout.AddNumVar(U"size");
  TableUpload upload(
      address, "TOWNS", *layout.Columns(),
      {.recordLength = static_cast<std::int32_t>(layout.RowLength()), .encoding = kWindows1252});
  // The byte F6 is "ö" in Windows-1252, while the records below have two bytes for it in UTF-8.
  upload.Send(RowWriter(layout).Add("K\xF6ln").Add(7).Add("Bonn").Add(3).Take());
  upload.Finish();
  RecordStream stream(address, {U"id", U"town$"}, {U"people"}, U"people = size; size = size + 1;",
                      {"ACCOUNTS", "TOWNS"});
  std::int64_t number = 0;
  for (const auto& [town, people] : {std::pair("Bonn    ", 3), {"Köln   ", 7}, {"Köln   ", 8}}) {
    double bytes;
    // A text field travels in the eight bytes of a double, so the texts are padded to exactly
    // eight bytes: "Köln" has five in UTF-8 and gets three blanks. Copying the bytes keeps them
    // unchanged, where a conversion would not.
    std::memcpy(&bytes, town, sizeof bytes);
    stream.Send(++number, {1, bytes});
    EXPECT_EQ(stream.Read(number), std::vector<double>{static_cast<double>(people)});
  }
  stream.Finish();
}

TEST_P(StreamScore, ReportsInvalidRequests) {
  AddTable("ACCOUNTS", {{U"id", {1}}, {U"balance", {1}}});
  EXPECT_THAT(Fail({U"id"}, U"z = 1;\nz = (;", ZOLT_E_PROGRAM_INVALID), HasSubstr("Line 2"));
  // Both fields are columns of the same table, which can have one key only.
  EXPECT_THAT(Fail({U"id", U"balance"}, U"z = 1;", ZOLT_E_LOOKUP_KEY_TWICE), HasSubstr("\"balance\""));
  EXPECT_THAT(Fail({U"id$"}, U"z = 1;", ZOLT_E_LOOKUP_KEY_LENGTH), HasSubstr("\"id\""));
  EXPECT_THAT(Fail({U"x"}, U"z = 1;", ZOLT_E_INVALID_OPTION), HasSubstr("No field"));
  // After the refused requests a valid one on the same table still succeeds.
  RecordStream(address, {U"id"}, {U"z"}, U"z = 1;", {"ACCOUNTS"}).Finish();
}

// Scoring all buffered records would take minutes.
TEST_P(StreamScore, StopsAtItsTimeLimit) {
  AddTable("ACCOUNTS", {{U"id", {1}}});
  QJPLIM_ACTION header = MakeHeader(action::streamScore, "ACCOUNTS");
  header.timeLimit = 1;
  Connection connection(address);
  const QJPLIM_MULTITABLE options{};
  // The request is sent here rather than by the stream, because the header needs a time limit. The
  // stream then takes over the connection.
  zolt::Ask(connection, header, {"ACCOUNTS"}, &options);
  RecordStream stream(std::move(connection), {U"id"}, {U"z"},
                      U"z = 0; do i = 1 to 90000000; z = z + i; end;");
  constexpr int kRecords = 100;
  for (int i = 0; i < kRecords; ++i) stream.Send(i, {1});
  const auto readAll = [&] {
    for (int i = 0; i < kRecords; ++i) stream.Read(i);
  };
  // A hundred records with 90 million steps each cannot be finished in time. Some replies might
  // still arrive, so the exception may come from any of the reads.
  EXPECT_THROW(readAll(), ConnectionLost);
}

INSTANTIATE_TEST_SUITE_P(Processes, StreamScore, kProcesses);

}  // namespace
}  // namespace zolt
