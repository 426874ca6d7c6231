// Limits the harm that clients can do to others, whatever they send and whenever they disconnect.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <filesystem>
#include <iterator>

#include "actions/rows/wire.h"
#include "client/columns.h"
#include "client/statistics.h"
#include "host/api/compression.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "tests/await.h"
#include "tests/memory_peak.h"
#include "tests/server/small_tables.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

constexpr std::int64_t kMebibyte = std::int64_t{1} << 20;

// The server refuses a client by a status, or by closing the connection if unread data remains.
bool IsRefused(Connection& client) {
  try {
    return client.ReadStatus().status.Failed();
  } catch (const ConnectionLost&) {
    return true;
  }
}

class UnauthenticatedClientsTest : public SmallTables<ServiceTest> {
 protected:
  static std::vector<std::byte> OneColumn(TextView name) {
    RowLayout one;
    one.AddNumVar(name);
    return zqjvCreateBlobFromVarList(*one.Columns());
  }
  // Uploads a table T up to its first block of rows.
  Connection BeginRows(std::span<const std::byte> columns, std::uint32_t flags, const Text& label = {},
                       std::int64_t rowLength = 8) {
    Connection connection = BeginByHand(MakeHeader(action::addTable, "T"));
    connection.Write(std::ssize(columns));
    connection.Write(columns);
    connection.Write(std::int64_t{0});
    connection.Write(
        std::array{kUtf8, static_cast<std::int32_t>(rowLength), static_cast<std::int32_t>(flags)});
    connection.Write(static_cast<std::int32_t>(label.size()));
    connection.WriteText(label);
    connection.Write(std::int32_t{0});
    return connection;
  }
  // Sets the address space limit of each process of a grid; 0 means none.
  void LimitAddresses(double mebibytes) const {
    QJPLIM_SETPARM parameters{};
    parameters.kind = QJPLIM_SETPARM::kVirtualMemory;
    parameters.value = mebibytes;
    Connection connection = Ask(MakeHeader(action::setParm));
    connection.Authenticate();
    connection.Write(parameters);
    connection.Expect();
  }
  // Relative to the largest process.
  void LimitGrowth(double mebibytes) const {
    std::int64_t most = 0;
    for (const pid_t member : ProcessIds()) most = std::max(most, ReadProcessStatus(member, "VmSize:"));
    LimitAddresses(static_cast<double>(most) / 1024 + mebibytes);
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, UnauthenticatedClientsTest, testing::Values(1, 3));

// Other clients may not be able to decode such names.
TEST_P(UnauthenticatedClientsTest, MustSendValidCharactersInNames) {
  constexpr std::size_t kNameInList = 44 + 80;
  const std::array<QJChar, 2> invalid{0x110000, 0xD800};
  std::vector<std::byte> list = OneColumn(U"abc");
  std::memcpy(&list.at(kNameInList), invalid.data(), sizeof invalid);
  Connection connection = BeginRows(list, 0, {invalid.begin(), invalid.end()});
  connection.Write(std::int64_t{0});
  connection.Write(std::int32_t{0});
  connection.Expect();
  EXPECT_EQ(AskTable(address, "T").label, U"\uFFFD\uFFFD");
  EXPECT_EQ(FieldText(AskColumnInfo(address, "T").at(0).record.name), U"\uFFFD\uFFFDc");

  const std::string name = "caf\xC3\xA9\xFF\xC3";
  Load(name);
  EXPECT_EQ(AskTable(address, name).name, "CAF\xC3\x89??");
}

// A reader needs memory for one chunk of the rows, however many rows a client has compressed into a few
// bytes.
TEST_P(UnauthenticatedClientsTest, CannotExhaustTheMemoryOfReaders) {
  if (GetParam() > 1) GTEST_SKIP() << "Clients send uncompressed rows to grids.";
  constexpr std::int64_t kBlocks = 4;
  const std::vector<std::byte> rows(128 * kMebibyte);
  std::vector<std::byte> stream(kMebibyte);
  stream.resize(Compress(rows, stream));
  for (const std::int64_t rowLength : {std::int64_t{8}, std::ssize(rows)}) {
    Connection connection = BeginRows(OneColumn(U"x"), upload::compressed, {}, rowLength);
    for (int block = 0; block < kBlocks; ++block) {
      connection.Write(std::array{std::ssize(stream), std::ssize(rows)});
      connection.Write(std::span(stream));
    }
    connection.Write(std::int64_t{0});
    connection.Write(std::int32_t{0});
    connection.Expect();
    const MemoryPeak peak(ProcessIds().front());
    EXPECT_EQ(AskSummary(address, {"T"}).at(0).n, kBlocks * std::ssize(rows) / rowLength);
    EXPECT_LT(peak.Growth(), std::ssize(rows) * 3 / 4);
    AskDrop(address, "T");
  }
}

// Any other request about the tables that describe the server requires the right to add tables.
TEST_P(UnauthenticatedClientsTest, CanOnlyReadServerTables) {
  const auto isOpen = [&](const QJPLIM_ACTION& header, TextView program = {}, TextView keys = {}) {
    Connection connection = Ask(header);
    connection.WriteText(keys);
    if (!program.empty()) {
      connection.Write(QJPLIM_COMPUTEDCOL_PARMS{{U'n'}, static_cast<std::int32_t>(program.size()), {}});
      connection.WriteText(program);
    }
    try {
      connection.AnswerChallenge(ProtectionEntry::kNoKey);
      return connection.ReadStatus().status.Ok();
    } catch (const std::runtime_error&) {
      return false;
    }
  };
  for (const char* const table : {"_T_ZOLTMEMORY", "_T_TABLEMEMORY"}) {
    std::vector<std::int32_t> open;
    for (std::int32_t action = 0; action < 120; ++action) {
      if (action != action::serverInfo && isOpen(MakeHeader(action, table))) open.push_back(action);
    }
    EXPECT_THAT(
        open, testing::ElementsAre(action::tableInfo, action::summary, action::columnInfo, action::fetchRows,
                                   action::numRows, action::checkWritePerm, action::fetchRowsOBY));
    QJPLIM_ACTION header = MakeHeader(action::numRows, table);
    header.flags |= flag::computedColumns;
    EXPECT_FALSE(isOpen(header, U"do while (1); end;"));
    header = MakeHeader(action::summary, table);
    header.groupLength = 9;
    EXPECT_FALSE(isOpen(header, {}, {U"Hostname\0", 9}));
  }
}

// Clients may request a column repeatedly, and any width for it.
TEST_P(UnauthenticatedClientsTest, AreLimitedToShortRows) {
  Text formats, names;
  for (int i = 0; i < 1000; ++i) {
    formats += TextView(U"$32000.\0", 8);
    names += TextView(U"Hostname\0", 9);
  }
  const auto fetch = [&](TextView ofColumns) {
    QJPLIM_FETCH_PARMS parameters{};
    parameters.nameChars = static_cast<std::int32_t>(names.size());
    parameters.nameCount = 1000;
    parameters.formatChars = static_cast<std::int32_t>(ofColumns.size());
    Connection connection = Ask(MakeHeader(action::fetchRows, "_T_ZOLTMEMORY"));
    connection.AnswerChallenge(ProtectionEntry::kNoKey);
    connection.Expect();
    connection.Write(parameters);
    connection.WriteText(ofColumns);
    connection.WriteText(names);
    return connection.ReadStatus().status;
  };
  EXPECT_EQ(fetch({}), ZOLT_E_NO_MEMORY);
  EXPECT_EQ(fetch(formats), ZOLT_E_NO_MEMORY);
}

// Different replies would tell these clients the columns and values of a table in a series of requests.
TEST_P(UnauthenticatedClientsTest, LearnNothingFromClauses) {
  Load("T");
  for (const TextView clause : {U"id = 0", U"salary > 9"}) {
    QJPLIM_ACTION header = MakeHeader(action::tableInfo, "T");
    header.whereLength = static_cast<std::int32_t>(clause.size());
    Connection connection = Ask(header);
    connection.WriteText(clause);
    connection.AnswerChallenge(ProtectionEntry::kNoKey);
    connection.Expect();
  }
}

// Each of these requests would take hours. The server runs one at a time, so the next client isn't served
// before it has stopped.
TEST_P(UnauthenticatedClientsTest, StopTheirRequestsByDisconnecting) {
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
  const Selection queries[] = {
      {"T", {}, {U"n"}, U"do i = 1 to 90000000; n = i; end;"},
      {"T", {}, {U"n"}, longTexts + U"do i = 1 to 90000; t = trim(t) || t; end; n = length(t);"},
      {"T", {}, {U"n"}, straight + U"n = length(u);"},
      {"T", clause + U" > 0"},
  };
  for (const Selection& query : queries) {
    {
      Connection connection(busy);
      zolt::Ask(connection, action::summary, query);
      connection.Write(QJPLIM_SUMMARY_PARMS{});
    }
    EXPECT_EQ(AskNumRows(busy, {"T"}), 100'000);
  }
}

// A parsed clause takes many times the memory of its text.
TEST_P(UnauthenticatedClientsTest, AreLimitedToShortClauses) {
  Text clause = U"id = 0";
  while (clause.size() < 4'000'000) clause += U" or id = 1";
  Load("T");
  std::vector<MemoryPeak> peaks;
  for (const pid_t member : ProcessIds()) peaks.emplace_back(member);
  EXPECT_THROW(AskNumRows(address, {"T", clause}), RequestFailed);
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), 200 * kMebibyte);
  EXPECT_EQ(AskNumRows(address, {"T", clause.substr(0, 400'006)}), 10);
}

// The address space of the processes of a grid can be limited.
TEST_P(UnauthenticatedClientsTest, CannotExceedTheMemoryLimit) {
  if (GetParam() == 1) GTEST_SKIP() << "Only the address space of grids can be limited.";
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Sanitizers reserve more address space than the limit allows.";
#endif
  constexpr std::size_t kGroups = 4'000'000, kColumns = 2'000'000;
  std::vector<std::array<double, 2>> rows(kGroups);
  for (std::size_t row = 0; row < kGroups; ++row) rows[row] = {static_cast<double>(row), 0};
  TableUpload upload = Begin("T");
  upload.Send(std::as_bytes(std::span(rows)));
  upload.Finish();

  std::vector<std::byte> list = OneColumn(U"x");
  const auto column = std::vector(list.begin() + 44, list.end());
  while (list.size() < 44 + kColumns * column.size()) list.insert(list.end(), column.begin(), column.end());
  const std::int64_t size = std::ssize(list);
  const auto count = static_cast<std::int32_t>(kColumns);
  std::memcpy(&list.at(24), &size, sizeof size);
  std::memcpy(&list.at(32), &count, sizeof count);

  LimitGrowth(400);
  EXPECT_EQ(StatusOfRequest([&] {
              AskGroupSummary(address, {"T", {}, {}, {}, {.columns = {U"id"}}});
            }),
            ZOLT_E_MEMORY_LIMIT);
  AskDrop(address, "T");
  Connection wide = BeginRows(list, 0);
  EXPECT_EQ(wide.ReadStatus().status, ZOLT_E_MEMORY_LIMIT);
  LimitAddresses(0);
}

// A client that scores a stream of records creates a row for each new key.
TEST_P(UnauthenticatedClientsTest, CannotCreateUnlimitedRows) {
  if (GetParam() == 1) GTEST_SKIP() << "Only the address space of grids can be limited.";
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Sanitizers reserve more address space than the limit allows.";
#endif
  constexpr std::int32_t kRowLength = 320'008;
  RowLayout wide;
  wide.AddNumVar(U"id");
  for (const TextView name : {U"a", U"b", U"c", U"d", U"e", U"f", U"g", U"h", U"i", U"j"}) {
    wide.AddChrVar(name, 32'000);
  }
  TableUpload(address, "T", *wide.Columns(), {.recordLength = kRowLength}).Finish();

  Connection stream(address);
  const QJPLIM_MULTITABLE options{};
  zolt::Ask(stream, MakeHeader(action::streamScore, "T"), {"T"}, &options);
  stream.Write(std::array{1, 3});
  stream.WriteText({U"id", 3});
  // A number at offset 0 with 8 bytes, no results, and the program.
  stream.Write(std::array{1, 0, 8, 0, 0, 6});
  stream.WriteText(U"x = 1;");
  stream.Expect();
  EXPECT_EQ(stream.Read<std::int32_t>(), 0);

  LimitGrowth(100);
  constexpr std::size_t kRecord = 20;
  std::vector<std::byte> records(10'000 * kRecord);
  for (std::int32_t i = 0; i < 10'000; ++i) {
    const std::int32_t isThere = 1;
    const double key = i;
    std::memcpy(&records[i * kRecord], &isThere, sizeof isThere);
    std::memcpy(&records[i * kRecord + 12], &key, sizeof key);
  }
  const MemoryPeak peak(ProcessIds().front());
  try {
    stream.Write(std::span(records));
    for (;;) stream.Read<std::array<std::int32_t, 3>>();
  } catch (const ConnectionLost&) {  // while results arrive
  }
  LimitAddresses(0);
  EXPECT_LT(peak.Growth(), 150 * kMebibyte);
}

// Clients can't make the server use memory by announcing data, nor by sending texts that it hasn't asked for.
TEST_P(UnauthenticatedClientsTest, UseLittleMemoryTogether) {
  std::vector<MemoryPeak> peaks;
  for (const pid_t member : ProcessIds()) peaks.emplace_back(member);
  QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
  header.whereLength = 1 << 28;
  std::vector<Connection> clients;
  for (int client = 0; client < 3; ++client) clients.push_back(Ask(header));

  header.whereLength = 1;
  header.flags |= flag::isSigned;
  header.flags2 |= flag2::comment;
  const std::vector<std::byte> text(kMebibyte);
  for (int client = 0; client < 100; ++client) {
    clients.push_back(Ask(header));
    try {
      clients.back().Write(static_cast<std::int32_t>(text.size()));
      clients.back().Write(std::span(text));
      clients.back().Write(static_cast<std::int32_t>(text.size()));
      clients.back().Write(std::span(text).subspan(1));
    } catch (const ConnectionLost&) {  // the server needed the memory for other clients
    }
  }
  for (Connection& client : clients) client.EndWriting();
  for (Connection& client : clients) EXPECT_TRUE(IsRefused(client));
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), 150 * kMebibyte);
}

// A name takes many times the memory of its text, an empty one most of all.
TEST_P(UnauthenticatedClientsTest, CannotSendUnlimitedNames) {
  Load("T");
  std::vector<MemoryPeak> peaks;
  for (const pid_t member : ProcessIds()) peaks.emplace_back(member);
  const std::vector<std::byte> names(1'000'000);
  QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
  header.flags2 |= flag2::multiTable;
  QJPLIM_MULTITABLE tables{};
  tables.namesLength = static_cast<std::int32_t>(names.size());
  std::vector<Connection> clients;
  for (int client = 0; client < 20; ++client) {
    clients.push_back(Ask(header));
    clients.back().Write(tables);
    clients.back().Write(std::span(names));
  }
  EXPECT_EQ(AskNumRows(address, {"T"}), 10);
  for (const MemoryPeak& peak : peaks) EXPECT_LT(peak.Growth(), 200 * kMebibyte);
}

// Clients may close their side of the connection after the request.
TEST_P(UnauthenticatedClientsTest, GetResultsAfterClosingTheirSide) {
  Connection connection = Ask(MakeHeader(action::serverVersion));
  connection.EndWriting();
  connection.Expect();
}

// The worker processes receive a request only after its client has sent it completely and proved its right.
TEST_P(UnauthenticatedClientsTest, KeepNoWorkerProcessWaiting) {
  const auto countThreads = [] {
    std::int64_t most = 0;
    for (const pid_t member : ProcessIds()) {
      if (member != ProcessIds().front()) most = std::max(most, ReadProcessStatus(member, "Threads:"));
    }
    return most;
  };
  Load("T");
  QJPLIM_ACTION unfinished = MakeHeader(action::numRows, "T");
  unfinished.whereLength = 1;
  std::vector<Connection> silent;
  for (int round = 0; round < 50; ++round) {
    silent.push_back(Ask(unfinished));
    for (const std::int32_t action :
         {action::numRows, action::addTable, action::createTable, action::setParm, action::purgeTemptables}) {
      silent.push_back(Ask(MakeHeader(action, action == action::numRows ? "T" : "OTHER")));
      silent.back().Expect();  // the challenge for a key
    }
  }
  EXPECT_EQ(AskNumRows(address, {"T"}), 10);
  EXPECT_LT(countThreads(), 50);
}

// Threads end even if no further clients connect.
TEST_P(UnauthenticatedClientsTest, LeaveNoThreadsBehind) {
  const ServerProgram server(GetParam());
  const auto countThreads = [members = server.ProcessIds()] {
    std::int64_t most = 0;
    for (const pid_t member : members) most = std::max(most, ReadProcessStatus(member, "Threads:"));
    return most;
  };
  (void)AskVersion(server.Address());
  const std::int64_t before = countThreads();
  {
    QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
    header.flags &= ~flag::readByGeneral;
    std::vector<Connection> clients;
    for (int client = 0; client < 50; ++client) clients.emplace_back(server.Address()).Write(header);
    Await([&] { return countThreads() > before + 40; });
  }
  Await([&] { return countThreads() <= before + 3; });  // some threads wait for the next client
}

// When there are too many connections, the oldest one is closed: of a silent client, of one that would send
// data to the workers, or of one that stays connected after its result.
TEST_P(UnauthenticatedClientsTest, AreDisconnectedInFavourOfOthers) {
  const ServerProgram server(GetParam(), {"--connections", "20"});
  QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
  header.flags &= ~flag::readByGeneral;
  std::vector<Connection> lasting;
  for (int client = 0; client < 100; ++client) {
    lasting.emplace_back(server.Address());
    if (client % 3 == 1) lasting.back().Write(header);
    if (client % 3 == 2) lasting.back().Write(MakeHeader(action::serverVersion));
    if (client % 3 == 2) lasting.back().Expect();
    EXPECT_TRUE(AskTables(server.Address()).empty());
  }
  EXPECT_TRUE(IsRefused(lasting.front()));
}

TEST_P(UnauthenticatedClientsTest, LeaveDescriptorsForOthers) {
  const ServerProgram server(GetParam());
  (void)AskVersion(server.Address());
  for (const pid_t member : server.ProcessIds()) {
    const std::filesystem::directory_iterator open("/proc/" + std::to_string(member) + "/fd");
    const auto most = static_cast<rlim_t>(std::distance(begin(open), end(open)) + 20);
    const rlimit few{most, most};
    ASSERT_EQ(prlimit(member, RLIMIT_NOFILE, &few, nullptr), 0);
  }
  std::vector<Connection> silent;
  for (int client = 0; client < 100; ++client) silent.emplace_back(server.Address());
  for (int request = 0; request < 10; ++request) (void)AskVersion(server.Address());
}

}  // namespace
}  // namespace zolt
