// What clients may cost the others, whatever they send and whenever they leave.
#include <gmock/gmock.h>

#include "client/statistics.h"
#include "host/api/compression.h"
#include "request/action_codes.h"
#include "runtime/varlist/blob.h"
#include "tests/server/small_tables.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

constexpr std::int64_t kMebibyte = std::int64_t{1} << 20;

// The most memory that a process has had since this object was made, beyond what it had then.
class MemoryPeak {
 public:
  explicit MemoryPeak(pid_t member) : folder("/proc/" + std::to_string(member)) {
    std::ofstream(folder + "/clear_refs") << 5;
    before = Read("VmRSS:");
  }
  std::int64_t Growth() const { return Read("VmHWM:") - before; }

 private:
  std::int64_t Read(std::string_view label) const {
    std::ifstream report(folder + "/status");
    for (std::string line; std::getline(report, line);) {
      if (line.starts_with(label)) return std::stoll(line.substr(label.size())) * 1024;
    }
    return 0;
  }

  const std::string folder;
  std::int64_t before;
};

class StrangersTest : public SmallTables<ServiceTest> {
 protected:
  static std::vector<std::byte> OneColumn(TextView name) {
    RowLayout one;
    one.AddNumVar(name);
    return zqjvCreateBlobFromVarList(*one.Columns());
  }
  // A table T up to its first block of rows.
  Connection BeginRows(std::span<const std::byte> columns, std::uint32_t flags, const Text& label = {}) {
    Connection connection = BeginByHand(MakeHeader(action::addTable, "T"));
    connection.Write(std::ssize(columns));
    connection.Write(columns);
    connection.Write(std::int64_t{0});
    connection.Write(std::array{kUtf8, 8, static_cast<std::int32_t>(flags)});
    connection.Write(static_cast<std::int32_t>(label.size()));
    connection.WriteText(label);
    connection.Write(std::int32_t{0});
    return connection;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, StrangersTest, testing::Values(1, 3));

// Others may not be able to read such names.
TEST_P(StrangersTest, NameTablesAndColumnsInCharacters) {
  constexpr std::size_t kNameInList = 44 + 80;
  const std::array<QJChar, 2> notOnes{0x110000, 0xD800};
  std::vector<std::byte> list = OneColumn(U"abc");
  std::memcpy(&list.at(kNameInList), notOnes.data(), sizeof notOnes);
  Connection connection = BeginRows(list, 0, {notOnes.begin(), notOnes.end()});
  connection.Write(std::int64_t{0});
  connection.Write(std::int32_t{0});
  connection.Expect();
  EXPECT_EQ(AskTable(address, "T").label, U"\uFFFD\uFFFD");
  EXPECT_EQ(FieldText(AskColumnInfo(address, "T").at(0).record.name), U"\uFFFD\uFFFDc");
}

// A reader has room for a piece of the rows, however many a client has packed into a few bytes.
TEST_P(StrangersTest, CannotMakeReadersTakeMuch) {
  if (GetParam() > 1) GTEST_SKIP() << "A grid takes plain rows from this client.";
  constexpr std::int64_t kBlocks = 4;
  const std::vector<std::byte> rows(128 * kMebibyte);
  std::vector<std::byte> stream(kMebibyte);
  stream.resize(Compress(rows, stream));
  Connection connection = BeginRows(OneColumn(U"x"), upload::compressed);
  for (int block = 0; block < kBlocks; ++block) {
    connection.Write(std::array{std::ssize(stream), std::ssize(rows)});
    connection.Write(std::span(stream));
  }
  connection.Write(std::int64_t{0});
  connection.Write(std::int32_t{0});
  connection.Expect();
  const MemoryPeak peak(Members().front());
  EXPECT_EQ(AskSummary(address, {"T"}).at(0).n, kBlocks * std::ssize(rows) / 8);
  EXPECT_LT(peak.Growth(), std::ssize(rows));
}

// Each of these would work for hours. The server has one place, so nobody is served before it is free.
TEST_P(StrangersTest, LeaveNoWorkBehind) {
  const ServerProgram server(GetParam(), {"--requests", "1", "--threads", "2"});
  const ServerAddress& busy = server.Address();
  {
    TableUpload upload(busy, "T", *layout.Columns(), {.recordLength = kRecordLength});
    upload.Send(std::vector<std::byte>(100'000 * kRecordLength));
    upload.Finish();
  }
  const Text longTexts = U"length t u $32000; t = 'x'; do i = 1 to 15; t = trim(t) || t; end; ";
  Text straight = longTexts, clause = U"id";
  for (int i = 0; i < 20'000; ++i) straight += U"u = upper(t); ";
  for (int i = 0; i < 20'000; ++i) clause += U" + lgamma(id + 1.5)";
  const Selection questions[] = {
      {"T", {}, {U"n"}, U"do i = 1 to 90000000; n = i; end;"},
      {"T", {}, {U"n"}, longTexts + U"do i = 1 to 90000; t = trim(t) || t; end; n = length(t);"},
      {"T", {}, {U"n"}, straight + U"n = length(u);"},
      {"T", clause + U" > 0"},
  };
  for (const Selection& question : questions) {
    {
      Connection connection(busy);
      zolt::Ask(connection, action::numRows, question);
    }
    EXPECT_EQ(AskNumRows(busy, {"T"}), 100'000);
  }
}

// A clause takes many times the memory of its text.
TEST_P(StrangersTest, MayNotAskTooMuchAtOnce) {
  Text clause = U"id = 0";
  while (clause.size() < 4'000'000) clause += U" or id = 1";
  Load("T");
  std::vector<MemoryPeak> peaks;
  for (const pid_t member : Members()) peaks.emplace_back(member);
  EXPECT_THROW(AskNumRows(address, {"T", clause}), RequestFailed);
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), 200 * kMebibyte);
  EXPECT_EQ(AskNumRows(address, {"T", clause.substr(0, 400'006)}), 10);
}

}  // namespace
}  // namespace zolt
