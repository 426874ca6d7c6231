// Streams of records that a program scores, with tables as its memory.
#include <gmock/gmock.h>

#include <map>

#include "client/rows.h"
#include "request/action_codes.h"
#include "runtime/text/strings.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// One that sends numbers and gets numbers, except for texts of 8 bytes under names that end with "$".
class RecordStream {
 public:
  RecordStream(const ServerAddress& server, const std::vector<Text>& fields, const std::vector<Text>& results,
               TextView program, const std::vector<std::string>& tables)
      : connection(server), fieldCount(fields.size()), resultCount(results.size()) {
    Selection rows{tables.at(0)};
    rows.furtherTables.assign(tables.begin() + 1, tables.end());
    const QJPLIM_MULTITABLE options{};  // even without further ones
    Ask(connection, MakeHeader(action::streamScore, rows.table), rows, &options);
    Write(fields);
    for (const Text& field : fields) connection.Write(std::int32_t{IsText(field) ? 2 : 1});
    for (std::size_t i = 0; i < fields.size(); ++i) connection.Write(static_cast<std::int32_t>(8 * i));
    for (std::size_t i = 0; i < fields.size(); ++i) connection.Write(std::int32_t{8});
    Write(results);
    connection.Write(static_cast<std::int32_t>(program.size()));
    connection.WriteText(program);
    connection.Expect();
    const auto length = connection.Read<std::int32_t>();
    EXPECT_EQ(length, 8 * std::ssize(results));
    const auto description = connection.Read<std::vector<std::int32_t>>(3 * static_cast<int>(results.size()));
    for (std::size_t i = 0; i < results.size(); ++i) {
      EXPECT_EQ(description[i], 8 * static_cast<int>(i));
      EXPECT_EQ(description[i + 2 * results.size()], !IsText(results[i]));
    }
  }

  void Send(std::int64_t id, const std::vector<double>& record) {
    connection.Write(std::int32_t{1});
    connection.Write(id);
    connection.Write(std::as_bytes(std::span(record)));
  }
  std::vector<double> Read(std::int64_t id) {
    EXPECT_EQ(connection.Read<std::int64_t>(), id);
    EXPECT_EQ(connection.Read<std::int32_t>(), 0);
    return connection.Read<std::vector<double>>(static_cast<int>(resultCount));
  }
  void Finish() {
    connection.Write(std::int32_t{0});
    EXPECT_EQ(connection.Read<std::int32_t>(), 0);
    EXPECT_THROW(connection.Read<char>(), ConnectionLost);
  }

 private:
  static bool IsText(const Text& name) { return name.ends_with(U'$'); }
  void Write(const std::vector<Text>& names) {
    std::vector<Text> plain;
    for (const Text& name : names) plain.push_back(name.substr(0, name.find(U'$')));
    const Text list = JoinNames(plain);
    connection.Write(static_cast<std::int32_t>(names.size()));
    connection.Write(static_cast<std::int32_t>(list.size()));
    connection.WriteText(list);
  }

  Connection connection;
  const std::size_t fieldCount, resultCount;
};

class StreamScore : public ServiceTest {
 protected:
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

// As if the records were scored one after the other, wherever the rows of their keys lie.
TEST_P(StreamScore, RemembersWhatItKnowsOfAKey) {
  std::vector<double> ids, balances;
  for (int i = 0; i < 1000; ++i) ids.push_back(i % 500), balances.push_back(i);  // the first 500 count
  AddTable("ACCOUNTS", {{U"id", ids}, {U"balance", balances}});
  AddTable("SHOPS", {{U"shop", {1, 2}}, {U"sold", {0, 0}}});
  RecordStream stream(address, {U"id", U"amount", U"shop"}, {U"left", U"sold", U"nothing", U"id", U"left"},
                      U"balance = balance + amount; left = balance; sold = sold + amount;",
                      {"ACCOUNTS", "SHOPS"});
  std::map<double, double> left, sold;
  for (int i = 0; i < 500; ++i) left[i] = i;
  std::int64_t next = 0;
  for (int batch = 0; batch < 20; ++batch) {
    const auto record = [](std::int64_t i) -> std::vector<double> {
      return {static_cast<double>(i * 7 % 600), static_cast<double>(i % 10), static_cast<double>(i % 3)};
    };
    const std::int64_t first = next;
    for (; next < first + 1 + 37 * batch; ++next) stream.Send(next, record(next));
    for (std::int64_t i = first; i < next; ++i) {
      const std::vector<double> sent = record(i), scored = stream.Read(i);
      EXPECT_EQ(scored[0], left[sent[0]] += sent[1]);
      EXPECT_EQ(scored[1], sold[sent[2]] += sent[1]);
      EXPECT_TRUE(std::isnan(scored[2]));
      EXPECT_EQ(scored[3], sent[0]);
      EXPECT_EQ(scored[4], scored[0]);
    }
  }
  stream.Finish();
  EXPECT_THAT(RowLines(AskRows(address, {{"SHOPS"}, {U"sold"}})), ElementsAre("0", "0"));
}

TEST_P(StreamScore, TellsWhatIsWrong) {
  AddTable("ACCOUNTS", {{U"id", {1}}, {U"balance", {1}}});
  EXPECT_THAT(Fail({U"id"}, U"z = 1;\nz = (;", ZOLT_E_FORMULA_81F), HasSubstr("Line 2"));
  EXPECT_THAT(Fail({U"id", U"balance"}, U"z = 1;", ZOLT_E_FORMULA_985), HasSubstr("\"balance\""));
  EXPECT_THAT(Fail({U"id$"}, U"z = 1;", ZOLT_E_FORMULA_986), HasSubstr("\"id\""));
  EXPECT_THAT(Fail({U"x"}, U"z = 1;", ZOLT_E_INVALID_OPTION), HasSubstr("No field"));
  RecordStream(address, {U"id"}, {U"z"}, U"z = 1;", {"ACCOUNTS"}).Finish();
}

INSTANTIATE_TEST_SUITE_P(Processes, StreamScore, kProcesses);

}  // namespace
}  // namespace zolt
