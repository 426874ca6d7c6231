// Replacement of tables by new ones of the same name.
#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "actions/tables/wire.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/load.h"
#include "client/rows.h"
#include "request/action_codes.h"
#include "tests/other_user.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

class ReplaceTest : public ServiceTest {
 protected:
  // Each value is the number of rows.
  static TestRows RowsOf(int count) {
    return TestRows({{U"x", std::vector<double>(static_cast<std::size_t>(count), count)}});
  }
  TableUpload Begin(int count, unsigned access = 0) const {
    const TestRows rows = RowsOf(count);
    TableUpload upload(address, "T", *rows.Layout().Columns(),
                       {.recordLength = static_cast<std::int32_t>(rows.Layout().RowLength()),
                        .access = access,
                        .mayReplace = true});
    upload.Send(rows.Bytes(0, rows.Count()));
    return upload;
  }
  void Replace(int count) const { Begin(count).Finish(); }
};
INSTANTIATE_TEST_SUITE_P(Processes, ReplaceTest, kProcesses);

TEST_P(ReplaceTest, ShowsEitherTableAtAnyTime) {
  constexpr int kTimes = 25;
  Replace(1);
  std::atomic<int> writing = 2;
  std::vector<std::jthread> clients;
  clients.emplace_back([&] {
    for (int i = 1; i <= kTimes; ++i) EXPECT_NO_THROW(Replace(i));
    --writing;
  });
  clients.emplace_back([&] {
    for (int i = 0; i < kTimes; ++i) {
      EXPECT_NO_THROW(RenameTemporaries(address, {{AskPartition(address, {"T"}), "T"}}, true));
    }
    --writing;
  });
  for (int i = 0; i < 3; ++i) {
    clients.emplace_back([&] {
      while (writing > 0 && !HasFailure()) {
        EXPECT_NO_THROW({
          const std::vector<double> values =
              Numbers(AskRows(address, {.rows = {"T"}, .columns = {U"x"}}), U"x");
          EXPECT_THAT(values, testing::Each(static_cast<double>(values.size())));
        });
      }
    });
  }
  clients.clear();
  EXPECT_EQ(AskTables(address).size(), 1u);
}

TEST_P(ReplaceTest, KeepsTheOldTableUntilTheNewOneIsComplete) {
  Replace(3);
  { const TableUpload lost = Begin(5); }  // its client has disconnected
  EXPECT_EQ(AskNumRows(address, {"T"}), 3);
  const TableUpload late = Begin(5);
  EXPECT_EQ(AskNumRows(address, {"T"}), 3);
  EXPECT_EQ(AskTables(address).size(), 1u);
}

TEST_P(ReplaceTest, RequiresTheRightToChangeTheOldTable) {
  constexpr unsigned kForOwner = 0700, kForReaders = 0744;
  for (const unsigned access : {kForOwner, kForReaders}) {
    Begin(3, access).Finish();
    AsOtherUser("/tmp", [&] {
      EXPECT_NE(StatusOfRequest([&] { Replace(5); }), Status());
      EXPECT_NE(StatusOfRequest([&] { CheckMayChange(address, "T"); }), Status());
    });
    EXPECT_EQ(AskNumRows(address, {"T"}), 3);
  }
  EXPECT_NO_THROW(CheckMayChange(address, "T"));
  EXPECT_NO_THROW(CheckMayChange(address, "OTHER"));
}

// Other clients may send any value in the field by which our own client requests a replacement.
TEST_P(ReplaceTest, IsRefusedToOtherClients) {
  Replace(3);
  const std::string made = AskDerive(address, {.rows = {"T"}, .program = U"y = x;"});
  QJPLIM_ACTION header = MakeHeader(action::promote, made);
  header.tableName[made.size() + 1] = 'T';
  header.flags2 = 0;
  header.mayReplace = 1;
  Connection connection = Ask(header);
  const auto ask = [&] {
    connection.Authenticate();  // to the temporary table
    connection.Authenticate();  // to add tables
  };
  EXPECT_EQ(StatusOfRequest(ask), ZOLT_E_TABLE_NAME_IN_USE);
  const TestRows rows = RowsOf(2);
  EXPECT_EQ(StatusOfRequest([&] { Upload(address, "T", rows); }), ZOLT_E_TABLE_EXISTS);
  EXPECT_EQ(AskNumRows(address, {"T"}), 3);
}

TEST_P(ReplaceTest, ReplacesComputedColumnsInOneStep) {
  constexpr int kTimes = 20;
  Replace(3);
  AskAddColumn(address, "T", U"y", U"y = x;");
  std::atomic<bool> isDone = false;
  std::jthread reader([&] {
    while (!isDone) EXPECT_EQ(AskNumRows(address, {"T", U"y >= 3"}), 3);
  });
  for (int i = 2; i <= kTimes; ++i) {
    EXPECT_NO_THROW(AskAddColumn(address, "T", U"Y", U"y = x * " + FromUtf8(std::to_string(i)), true));
  }
  isDone = true;
  reader.join();
  AskAddColumn(address, "T", U"z", U"z = x + 1;");
  const struct {
    TextView column, program;
    bool mayReplace;
    Status status;
  } cases[] = {
      {U"y", U"y = 1;", false, ZOLT_E_VAR_EXISTS},
      {U"x", U"x = 1;", true, ZOLT_E_VAR_EXISTS},  // stored
      {U"y", U"y = unknown;", true, ZOLT_E_PROGRAM_INVALID},
      {U"y", U"z = 1; y = z;", true, ZOLT_E_PROGRAM_ASSIGNS_INPUT},
      {U"y", U"y = 'a'; do i = 1 to 2000; y = y || 'a'; end;", true, ZOLT_E_PROGRAM_FAILED},  // too long
  };
  for (const auto& [column, program, mayReplace, status] : cases) {
    EXPECT_EQ(StatusOfRequest([&] { AskAddColumn(address, "T", column, program, mayReplace); }), status)
        << ToUtf8(program);
  }
  EXPECT_EQ(AskNumRows(address, {"T", U"y = 3 * 20 and z = 4"}), 3);
}

// The rows arrive in another layout than those that other clients append at the same time.
TEST_P(ReplaceTest, AppendsWidenTextColumns) {
  AddTable("T", {{U"n", {1, 2}}, {U"word", {}, {"a", "b"}}});
  AskAddColumn(address, "T", U"twice", U"twice = n * 2;");
  constexpr int kClients = 3, kTimes = 4;
  std::vector<std::jthread> clients;
  for (int client = 1; client <= kClients; ++client) {
    clients.emplace_back([&, client] {
      for (int time = 1; time <= kTimes; ++time) {
        const std::string word(static_cast<std::size_t>(7 * time + client), 'x');
        const auto length = static_cast<std::int32_t>(word.size());
        TableAppend target(address, "T", {length, {U"word"}, {0}, {length}});
        target.Send(std::as_bytes(std::span(word)));
        target.Finish();
      }
    });
  }
  clients.clear();
  EXPECT_EQ(AskNumRows(address, {"T"}), 2 + kClients * kTimes);
  for (int client = 1; client <= kClients; ++client) {
    for (int time = 1; time <= kTimes; ++time) {
      const Text word(static_cast<std::size_t>(7 * time + client), U'x');
      EXPECT_EQ(AskNumRows(address, {"T", U"word = '" + word + U"'"}), 1) << word.size();
    }
  }
  EXPECT_THAT(RowLines(AskRows(address, {.rows = {"T", U"n > 0"}, .columns = {U"word", U"twice"}})),
              testing::UnorderedElementsAre("a 2", "b 4"));
}

// The first values determine the type. Texts that come after numbers are refused.
TEST_P(ReplaceTest, AppendsAgreeOnTheTypeOfAColumn) {
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("types_" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const char* const files[] = {"n,b\n2,10\n", "n,b\n2,9\n", "n,b\n2,word\n", "n,b\n2,\n"};
  for (int i = 0; i < 4; ++i) std::ofstream(folder / std::to_string(i)) << files[i];
  for (int round = 0; round < 10; ++round) {
    const std::string table = "T" + std::to_string(round);
    AddTable(table, {{U"n", {1}}, {U"b", {}, {""}}});
    std::atomic<int> appended = 0;
    std::vector<std::jthread> clients;
    for (int i = 0; i < 4; ++i) {
      clients.emplace_back([&, i] {
        try {
          (void)AppendCsv(address, folder / std::to_string(i), table);
          ++appended;
        } catch (const std::runtime_error& refused) {
          EXPECT_EQ(i, 2) << refused.what();
        }
      });
    }
    clients.clear();
    EXPECT_EQ(AskNumRows(address, {table}), 1 + appended);
    EXPECT_EQ(AskNumRows(address, {table, U"not missing(b)"}), appended - 1);
    const bool isNumeric =
        FindColumn(AskColumnInfo(address, table), U"b")->record.type == QJPLIM_COLINFO::kNumeric;
    EXPECT_EQ(isNumeric, appended == 3);
  }
  std::filesystem::remove_all(folder);
}

TEST_P(ReplaceTest, AppendsWidenTheKeysOfPartitions) {
  AddTable("ROWS", {{U"n", {3, 1, 2, 4}}, {U"word", {}, {"b", "a", "b", "a"}}});
  Selection rows{"ROWS"};
  rows.by.columns = {U"word"};
  rows.by.order = {{U"n"}};
  RenameTemporary(address, AskPartition(address, rows), "T");
  (void)AskDeleteRows(address, {"T", U"n = 4"});
  const auto append = [&](double number, std::string word) {
    std::vector<std::byte> row(sizeof number + word.size());
    std::memcpy(row.data(), &number, sizeof number);
    std::memcpy(&row[sizeof number], word.data(), word.size());
    TableAppend target(address, "T",
                       {static_cast<std::int32_t>(row.size()),
                        {U"n", U"word"},
                        {0, 8},
                        {8, static_cast<std::int32_t>(word.size())}});
    target.Send(row);
    target.Finish();
  };
  append(0, "b         ");
  append(5, "banana");
  append(2.5, "b");
  EXPECT_THAT(
      RowLines(AskRows(address, {.rows = {"T"}, .columns = {U"word", U"n"}, .order = {{U"word"}, {U"n"}}})),
      testing::ElementsAre("a 1", "b 0", "b 2", "b 2.5", "b 3", "banana 5"));
  EXPECT_EQ(AskDeleteRows(address, {"T"}, DeleteMode::Restore).restored, 1);
  EXPECT_EQ(AskTable(address, "T").partitionBy, Text(U"word\0", 5));
}

// The process of a new partition depends on the length of its key.
TEST_P(ReplaceTest, AppendsKeepPartitionsWholeWhileOthersWidenTheirKeys) {
  const auto listPartitions = [&] {
    Connection connection = Ask(MakeHeader(action::partitionInfo, "T"));
    connection.Authenticate();
    connection.Expect();
    std::vector<std::string> keys;
    for (auto process = connection.Read<std::int32_t>(); process > 0; --process) {
      auto left = connection.Read<std::int32_t>();
      connection.Read<std::array<char, 64>>();
      for (; left > 0; --left) {
        const auto info = connection.Read<QJPLIM_PARTITIONINFO>();
        keys.emplace_back(TrimRight(connection.Read<std::string>(info.keyLength)));
      }
    }
    return keys;
  };
  const std::vector<std::string> words{"b", "c", "d", "e", "f", "g", "h"};
  const auto send = [&](TableAppend& target, std::int32_t length) {
    std::string sent(static_cast<std::size_t>(length), 'a');
    for (std::string word : words) {
      word.resize(static_cast<std::size_t>(length), ' ');
      sent += word;
    }
    target.Send(std::as_bytes(std::span(sent)));
  };
  const std::int32_t lengths[][2] = {{1, 5}, {5, 1}, {5, 9}, {9, 5}};
  for (const int commits : {1, 3}) {
    for (const auto& [first, second] : lengths) {
      AddTable("ROWS", {{U"word", {}, {"a"}}});
      Selection rows{"ROWS"};
      rows.by.columns = {U"word"};
      RenameTemporaries(address, {{AskPartition(address, rows), "T"}}, true);
      AskDrop(address, "ROWS");
      const auto begin = [&](std::int32_t length, std::int32_t commitInterval) {
        return TableAppend(address, "T", {length, {U"word"}, {0}, {length}}, commitInterval);
      };
      TableAppend one = begin(first, commits > 1), other = begin(second, 0);
      send(other, second);
      other.Finish();
      for (int i = 0; i < commits; ++i) send(one, first);
      one.Finish();
      std::set<std::string> expected(words.begin(), words.end());
      for (const std::int32_t length : {1, first, second}) {
        expected.emplace(static_cast<std::size_t>(length), 'a');
      }
      EXPECT_THAT(listPartitions(), testing::UnorderedElementsAreArray(expected))
          << first << ' ' << second << ' ' << commits;
      EXPECT_EQ(AskNumRows(address, {"T"}), (commits + 1) * (std::ssize(words) + 1) + 1);
    }
  }
}

}  // namespace
}  // namespace zolt
