// Tables that clients' programs derive from others.
#include <gmock/gmock.h>

#include <array>

#include "actions/rows/wire.h"
#include "client/columns.h"
#include "client/rows.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Runs each test against a service with the number of processes given by the parameter. Most tests
// send a program with Ask and compare the rows as lines of text, in any order where several rows
// come back.
class Score : public ServiceTest {
 protected:
  // Hides the function of the same name in ServiceTest, which therefore needs its qualified name
  // below.
  std::vector<std::string> Ask(const ScoreRequest& query) const {
    return RowLines(Collect(*OpenScores(address, query)));
  }
  // Returns the message of a failed request.
  std::string Fail(const ScoreRequest& query, Status status) const {
    // If the request succeeds, the result is empty, so the callers' HasSubstr checks fail.
    try {
      Ask(query);
    } catch (const RequestFailed& failure) {
      EXPECT_EQ(failure.reply.status, status);
      return failure.what();
    }
    return "";
  }
};

TEST_P(Score, ReturnsARowForEachRow) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {5, 6, 7, 8}}});
  // The size is assigned only for x = 3 and 4, so the other lines start with an empty value. The
  // dropped half is not returned.
  const Text program = U"length size $5; sum = x + y; if x > 2 then size = 'large'; half = x / 2; drop half;";
  EXPECT_THAT(Ask({{"T"}, program}), UnorderedElementsAre(" 6", " 8", "large 10", "large 12"));
  // Only x = 3 has y = 7. Naming half brings it back despite the drop statement. Y and y give one
  // column, and kind, which the table lacks, gives the empty value at the end.
  EXPECT_THAT(Ask({{"T", U"y = 7"}, program, {U"Y", U"kind", U"y"}, {U"half", U"sum"}}),
              ElementsAre("1.5 10 7 "));
  EXPECT_THAT(Ask({{"T", U"y > 8"}, program}), IsEmpty());
  // The condition can use z although the request itself computes it: x = 2 gives z = 4 and next =
  // 5.
  EXPECT_THAT(Ask({{"T", U"z = 4", {U"z"}, U"z = x * 2;"}, U"next = z + 1;", {U"z"}}), ElementsAre("5 4"));
}

TEST_P(Score, ProgramsCanWriteAnyNumberOfRows) {
  AddTable("T", {{U"x", {0, 1, 2, 3}}});
  // The row with x = 0 never enters the loop and writes nothing, while x = 3 writes three rows.
  EXPECT_THAT(Ask({{"T"}, U"do i = 1 to x; output; end;", {U"x"}}),
              UnorderedElementsAre("1 1", "1 2", "2 2", "1 3", "2 3", "3 3"));
  EXPECT_THAT(Ask({{"T"}, U"y = x; if x < 2 then delete;"}), UnorderedElementsAre("2", "3"));
  // The variable decides whether a row is written: mod(x, 2) is 0 for 0 and 2, which are left out.
  EXPECT_THAT(Ask({{"T"}, U"y = x; __zolt_output = mod(x, 2);"}), UnorderedElementsAre("1", "3"));
}

// The rows of each process are in several chunks, which several threads process.
TEST_P(Score, MatchesALoopOverTheRows) {
  std::vector<double> x;
  for (int i = 0; i < 100'000; ++i) x.push_back(i);
  AddTable("T", {{U"x", x}});
  const QJTable all = Collect(*OpenScores(address, {{"T", U"x >= 100"}, U"y = x * x;", {U"x"}}));
  ASSERT_EQ(all.Rows(), 99'900u);
  double sum = 0;
  for (std::size_t i = 0; i < all.Rows(); ++i) {
    // Computed columns come before the copied ones, so y is column 0 and x column 1.
    const double y = all.Columns()[0].Numbers()[i], from = all.Columns()[1].Numbers()[i];
    ASSERT_EQ(y, from * from);
    sum += from;
  }
  // The sum of 0 to 99,999 less that of 0 to 99, which is 4,950. All values are whole numbers that
  // a double holds exactly, so comparing for equality is fine.
  EXPECT_EQ(sum, 99'999 * 50'000.0 - 99 * 50);
  if (GetParam() > 2) return;  // more processes have several first rows
  // The sum statement keeps its total from row to row, so each value must equal the sum of x over
  // the rows received so far.
  const QJTable totals = Collect(*OpenScores(address, {{"T"}, U"total + x;", {U"x"}}));
  double total = 0;
  for (std::size_t i = 0; i < totals.Rows(); ++i) {
    total += totals.Columns()[1].Numbers()[i];
    ASSERT_EQ(totals.Columns()[0].Numbers()[i], total);
  }
}

TEST_P(Score, CanBeATable) {
  AddTable("T", {{U"x", {1, 2}}});
  const std::string made = AskScoredTable(address, {{"T"}, U"y = -x;"});
  EXPECT_THAT(RowLines(AskRows(address, {{made}})), UnorderedElementsAre("-1", "-2"));
  AskRename(address, made, "SCORES");
  // The source and the renamed result; the name it was made under is gone.
  EXPECT_EQ(AskTables(address).size(), 2u);
}

// After the rows, and again at the end of the reply.
TEST_P(Score, NamesTheLogOfItsProgramTwice) {
  AddTable("T", {{U"x", {1, 2}}});
  const TextView program = U"y = x; put 'row ' x;";
  for (const int level : {1, 2}) {
    // The request is written by hand, since the test looks at the raw reply, whose parts have to
    // be read in exactly this order.
    QJPLIM_ACTION header = MakeHeader(action::score, "T");
    header.flags2 |= flag2::debugTable;
    header.clientLevel = level;
    Connection connection = ServiceTest::Ask(header);
    connection.Authenticate();
    QJPLIM_SCORE_PARMS parameters{};
    parameters.programChars = static_cast<std::int32_t>(program.size());
    connection.Write(parameters);
    connection.WriteText(program);
    connection.Expect();
    (void)connection.Read<std::int32_t>();
    const auto answer = connection.Read<ScoreHeader>();
    (void)connection.Read<std::vector<ScoreColumn>>(answer.columnCount);
    (void)connection.Read<std::string>(answer.rowCount * answer.recordLength);
    const auto log = connection.Read<std::string>(connection.Read<std::int32_t>());
    // The log can itself be read as a table. The program puts one line for each of the two rows,
    // and the condition leaves out lines that start otherwise.
    EXPECT_EQ(AskNumRows(address, {log, U"index(text, 'row ') = 1"}), 2);
    // At level 1 the name comes only once, so there is nothing to compare.
    const auto again = level > 1 ? connection.Read<std::string>(connection.Read<std::int32_t>()) : log;
    EXPECT_EQ(again, log);
    // Nothing may follow, so a surplus name at either level would be noticed here.
    EXPECT_THROW(connection.Read<std::byte>(), ConnectionLost);
  }
}

TEST_P(Score, ReportsFailuresOnce) {
  AddTable("T", {{U"x", {1, 2}}});
  EXPECT_THAT(Fail({{"T"}, U"y = 1;\nz = (x + ;\nw = );"}, ZOLT_E_PROGRAM_INVALID), HasSubstr("Line 2"));
  EXPECT_THAT(Fail({{"T"}, U"x = 1;"}, ZOLT_E_PROGRAM_ASSIGNS_INPUT), HasSubstr("\"x\""));
  EXPECT_THAT(Fail({{"T"}, U"if x > 1 then delete;"}, ZOLT_E_PROGRAM_WITHOUT_OUTPUT),
              HasSubstr("assigns no value"));
  EXPECT_THAT(Fail({{"T"}, U""}, ZOLT_E_PROGRAM_MISSING), HasSubstr("missing"));
  // This program fails only when it runs: x = 1 assigns a{2}, but x = 2 assigns a{3}, beyond the
  // end of the array.
  EXPECT_THAT(Fail({{"T"}, U"array a{2} _temporary_; a{x + 1} = 1; y = 1;"}, ZOLT_E_INVALID_OPTION),
              HasSubstr("array"));
}

INSTANTIATE_TEST_SUITE_P(Processes, Score, kProcesses);

}  // namespace
}  // namespace zolt
