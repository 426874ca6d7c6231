// A program that launches a server and talks to it through a socket pair instead of a port.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <optional>
#include <thread>

#include "actions/files/wire.h"
#include "actions/rows/wire.h"
#include "actions/stats/frequency_wire.h"
#include "client/administration.h"
#include "client/columns.h"
#include "client/files.h"
#include "client/launched_server.h"
#include "client/models.h"
#include "client/rows.h"
#include "client/selection.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/messages.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/wire.h"
#include "server/actions.h"
#include "tables/columns/row_layout.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/server/smallest_requests.h"
#include "tests/server_program.h"

namespace zolt {
namespace {

std::vector<pid_t> DescendantsOf(pid_t process) {
  std::vector<pid_t> all;
  std::error_code gone;
  const std::string tasks = "/proc/" + std::to_string(process) + "/task";
  for (const auto& thread : std::filesystem::directory_iterator(tasks, gone)) {
    std::ifstream list(thread.path() / "children");
    for (pid_t child; list >> child;) {
      all.push_back(child);
      const std::vector<pid_t> further = DescendantsOf(child);
      all.insert(all.end(), further.begin(), further.end());
    }
  }
  return all;
}

std::vector<std::string> ServerArguments(int processes, const std::vector<std::string>& options) {
  std::vector<std::string> words = CommandLine(processes, "zoltserver");
  if (processes > 1) words.front() = "/usr/bin/env";
  words.insert(words.end(), {"--memory", "100"});
  words.insert(words.end(), options.begin(), options.end());
  return words;
}

// Child processes, without those of servers that earlier suites have started and that still run.
class Descendants {
 public:
  std::vector<pid_t> New() const {
    std::vector<pid_t> all = DescendantsOf(getpid());
    std::erase_if(all, [&](pid_t each) { return std::ranges::count(before, each) > 0; });
    return all;
  }

 private:
  const std::vector<pid_t> before = DescendantsOf(getpid());
};

// A launched server of this build, whose processes are known.
class TestServer : Descendants, public LaunchedServer {
 public:
  explicit TestServer(int processes, const std::vector<std::string>& options = {})
      : LaunchedServer(ServerArguments(processes, options)) {}
  std::vector<pid_t> ProcessIds() const { return New(); }
};

void ExpectNoTraces(const std::vector<pid_t>& members, pid_t program = getpid()) {
  EXPECT_FALSE(members.empty());
  EXPECT_THAT(FilesOf(members), testing::IsEmpty());  // after they have ended
  const std::string socket = "zolt_launch_" + std::to_string(program) + "_";
  for (const auto& file : std::filesystem::directory_iterator(std::filesystem::temp_directory_path())) {
    EXPECT_FALSE(file.path().filename().string().starts_with(socket)) << file.path();
  }
}

// The rows follow y = 2 x + 1, except the last one.
void AddLine(const ServerAddress& address, const std::string& name) {
  RowLayout layout;
  layout.AddChrVar(U"kind", 1);
  layout.AddNumVar(U"x");
  layout.AddNumVar(U"y");
  TableUpload upload(address, name, *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                      .withLevels = true,
                      .partitionBy = {U"kind\0", 5}});
  RowWriter rows(layout);
  for (int x = 1; x <= 10; ++x) rows.Add(x % 2 == 0 ? "a" : "b").Add(x).Add(x < 10 ? 2 * x + 1 : 26);
  upload.Send(rows.Take());
  upload.Finish();
}

// Returns all bytes that the server sends. Without `query` the client disconnects when it should prove its
// right.
std::string AnswerOf(const ServerAddress& address, std::int32_t action, const SmallestRequest* query) {
  QJPLIM_ACTION header = MakeHeader(action, "T");
  const bool isAboutAll = action == action::columnInfo || action == action::classLevels;
  FillField(header.firstColumn, isAboutAll ? U"" : U"x");
  FillField(header.secondColumn, U"y");
  if (action == action::exportTable) header.subAction = transfer::known;
  std::string answer;
  try {
    Connection connection(address);
    connection.Write(header);
    if (query) {
      connection.Authenticate();
      connection.Write(std::as_bytes(std::span(query->parameters)));
    } else {
      connection.EndWriting();
    }
    ReadReply(connection, action, answer);
  } catch (const RequestFailed& failure) {
    return std::string("refused: ") + failure.what();
  } catch (const ConnectionLost&) {
    return answer;
  }
}

class LaunchedServerTest : public testing::TestWithParam<int> {};
// Run in a process of their own: these tests inspect all child processes, so shared servers may not be among
// them.
INSTANTIATE_TEST_SUITE_P(Own, LaunchedServerTest, testing::Values(1, 3));

TEST_P(LaunchedServerTest, ServesTheProgramThatHasLaunchedTheServer) {
  const TestServer server(GetParam());
  EXPECT_EQ(server.Channel().Ask(launch::processCount), GetParam());
  server.Channel().SendCommand(launch::threads, std::int32_t{2});
  AddLine(server.Address(), "T");

  const Selection rows{.table = "T"};
  EXPECT_EQ(AskSummary(server.Address(), rows).at(0).mean, 5.5);
  EXPECT_EQ(StatusOfRequest([&] { AskRows(server.Address(), {.rows = {.table = "NOWHERE"}}); }),
            ZOLT_E_TABLE_NOT_FOUND);
  const ModelResult fit = AskFitModel(server.Address(), {.table = "T", .where = U"x < 10"},
                                      {.response = U"y", .effects = {{U"x"}}});
  EXPECT_FALSE(fit.tables.empty());
  EXPECT_EQ(AskSummary(server.Address(), rows).at(1).max, 26);
}

TEST_P(LaunchedServerTest, SendsTheStatusOfARequestLast) {
  const TestServer server(GetParam());
  AddLine(server.Address(), "T");
  for (const bool isThere : {false, true}) {
    Connection connection(server.Address());
    connection.Write(MakeHeader(action::numRows, isThere ? "T" : "NOWHERE"));
    if (isThere) connection.Authenticate();
    const Status first = connection.ReadStatus().status;
    if (isThere) {
      EXPECT_EQ(connection.Read<std::int64_t>(), 10);
    }
    EXPECT_EQ(first, isThere ? Status() : ZOLT_E_TABLE_NOT_FOUND);
    EXPECT_EQ(Status(connection.Read<std::uint32_t>()), first);
  }
}

// Like a connection to a port.
TEST_P(LaunchedServerTest, CarriesSeveralRequestsAtOnce) {
  const TestServer server(GetParam());
  AddLine(server.Address(), "T");
  const auto rows = OpenRows(server.Address(), {.rows = {.table = "T"}});
  std::vector<std::jthread> clients;
  for (int client = 0; client < 8; ++client) {
    clients.emplace_back([&] {
      for (int i = 0; i < 20; ++i) EXPECT_EQ(AskNumRows(server.Address(), {.table = "T"}), 10);
    });
  }
  clients.clear();
  EXPECT_NE(rows->Next(), nullptr);
}

TEST_P(LaunchedServerTest, HasTheSameResultsAsAPort) {
  const std::string folder = testing::TempDir() + "mail_road_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  const TestServer server(GetParam(), {"--files", folder});
  server.Channel().SendCommand(launch::mode, std::int32_t{1});
  const auto port = static_cast<std::uint16_t>(server.Channel().AskList<std::int32_t>(launch::ports).back());
  const ServerAddress roads[] = {server.Address(), {.port = port}};
  AddLine(server.Address(), "T");
  for (const Action& action : Actions()) {
    const auto& known = SmallestRequests::Known();
    const auto smallest = std::ranges::find(known, action.code, &SmallestRequest::action);
    const SmallestRequest* const query = smallest == known.end() ? nullptr : &*smallest;
    std::vector<std::string> answers;
    for (const ServerAddress& channel : roads) {
      if (query) {  // it may change how the rows are stored
        AskDrop(channel, "T");
        AddLine(channel, "T");
      }
      answers.push_back(AnswerOf(channel, action.code, query));
    }
    // New tables have names and times of their own.
    const bool variesWithTime =
        answers[0].find("_T_") != answers[0].npos || action.code == action::serverInfo;
    const std::size_t same = variesWithTime ? sizeof(Status) : answers[1].size();
    EXPECT_TRUE(answers[0].substr(0, same) == answers[1].substr(0, same))
        << action.name << ' ' << answers[0].size() << ' ' << answers[1].size();
    const bool hasSucceeded = query && query->begin == 0 && answers[0].starts_with(RawBytes(0));
    EXPECT_TRUE(!hasSucceeded || answers[0].ends_with(RawBytes(0))) << action.name;
    const bool isWhole = variesWithTime || answers[0].starts_with("refused");
    EXPECT_TRUE(isWhole || answers[0].size() == same + sizeof(Status)) << action.name;
    EXPECT_TRUE(!query || query->dependsOnStorage || answers[0].starts_with(RawBytes(query->begin)))
        << action.name;
  }
  std::filesystem::remove_all(folder);
}

// Settings apply to all processes. One that arrives too late is reported.
TEST_P(LaunchedServerTest, TakesSettingsBeforeTheServerStarts) {
  const std::string folder = testing::TempDir() + "mail_keys_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  {
    const TestServer server(GetParam());
    LaunchChannel& channel = server.Channel();
    EXPECT_EQ(channel.AskList<MachineName>(launch::machines).size(), static_cast<std::size_t>(GetParam()));
    EXPECT_EQ((channel.Ask<std::array<std::int32_t, 4>>(launch::version)), (std::array{1, 0, 9, 13}));
    EXPECT_EQ(channel.Ask(launch::journalLevel), 0);
    channel.SendCommand(launch::folder, std::string_view("!de_DE"));
    channel.SendCommand(launch::folder, std::string_view(folder));
    channel.SendCommand(launch::addresses, std::int64_t{1});
    channel.SendCommand(launch::memoryPercents, 0.0, 150.0);  // invalid percentages, which are ignored
    EXPECT_EQ(Status(channel.Ask<std::uint32_t>(launch::logFolder, std::string_view("/nowhere"))),
              ZOLT_E_LOG_FOLDER);
    EXPECT_EQ(Status(channel.Ask<std::uint32_t>(launch::logFolder, std::string_view(folder))), Status());
    channel.SendCommand(17);  // an unknown command

    EXPECT_EQ(FieldText(AskServer(server.Address()).info.locale), U"de_DE");
    EXPECT_FALSE(std::filesystem::is_empty(folder));
    EXPECT_EQ(StatusOfRequest([&] { AddLine(server.Address(), "T"); }), ZOLT_E_MEMORY_LIMIT);
    channel.SendCommand(launch::addresses, std::int64_t{0});
    EXPECT_THAT(channel.AskMessages(), testing::SizeIs(2));
    EXPECT_THAT(channel.AskMessages(), testing::IsEmpty());
    EXPECT_EQ(channel.Ask(launch::journalLevel), static_cast<std::int32_t>(StatusLevel::Error));
  }
  std::filesystem::remove_all(folder);
}

// Our own client doesn't use the limits, so the request is that of another one.
TEST_P(LaunchedServerTest, AppliesSettingsToRequests) {
  const FastPathDisabled together;  // a replica answers
  const std::string folder = testing::TempDir() + "mail_log_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  constexpr std::uint64_t kKey = 7;
  {
    const std::vector<std::string> options{"--replicas", "1"};  // for a grid
    const TestServer server(GetParam(), GetParam() > 1 ? options : std::vector<std::string>());
    LaunchChannel& channel = server.Channel();
    channel.SendCommand(launch::signingKey, kKey);
    channel.SendCommand(launch::levelLimits, std::int32_t{10}, std::int32_t{3});
    channel.SendCommand(launch::logForm, launch::commonLog);
    EXPECT_EQ(channel.Ask(launch::logFolder, std::string_view(folder)), 0);
    AddLine(server.Address(), "T");

    QJPLIM_ACTION header = MakeHeader(action::frequency, "T");
    header.flags |= flag::isSigned;
    header.flags2 = 0;
    const std::string token = MakeToken(kKey, {.action = header.action, .tableName = "T"});
    Connection connection(server.Address());
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.Authenticate();
    WriteWithNames(connection, QJPLIM_FREQ_PARMS{}, std::vector<Text>{U"x"});
    connection.Expect();
    EXPECT_EQ(connection.ReadCount(), 1);
    EXPECT_EQ(connection.Read<QJPLIM_CLASSINFO>().levels, 3);
    std::string line;
    Await([&] {  // it is written after the reply
      for (const auto& log : std::filesystem::directory_iterator(folder)) {
        std::getline(std::ifstream(log.path()), line);
      }
      return !line.empty();
    });
    EXPECT_THAT(line, testing::HasSubstr("\"GET /"));
  }
  std::filesystem::remove_all(folder);
}

TEST_P(LaunchedServerTest, ReportsWhyTheServerCannotStart) {
  std::unique_ptr<QJListener> other;
  ASSERT_TRUE(QJListener::Listen(0, QJListener::Reach::Everywhere, other).Ok());
  const TestServer server(GetParam());
  server.Channel().SendCommand(launch::port, std::int32_t{other->Port()});
  EXPECT_EQ(StatusOfRequest([&] { server.Channel().Start(); }), ZOLT_E_PORT_IN_USE);
  EXPECT_THAT(server.Channel().AskMessages(), testing::SizeIs(1));
  server.Channel().SendCommand(launch::port, std::int32_t{0});
  EXPECT_TRUE(AskTables(server.Address()).empty());
}

TEST_P(LaunchedServerTest, LoadsSavedTables) {
  if (GetParam() == 1) return;  // only grids can save tables
  const std::string folder = testing::TempDir() + "mail_saved_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  const TestServer server(GetParam(), {"--files", folder});
  LaunchChannel& channel = server.Channel();
  channel.SendCommand(launch::access, std::int32_t{644}, std::int32_t{600});
  AddLine(server.Address(), "T");
  constexpr std::string_view kPassword = "open";
  (void)AskSave(server.Address(), {.table = "T"},
                {.path = "saved", .password = Secret(std::as_bytes(std::span(kPassword)))});
  channel.SendCommand(launch::where, std::string_view("x > 4"));
  channel.SendCommand(launch::label, TextView(U"Saved"));
  channel.SendCommand(launch::password, std::int32_t{0}, kPassword);
  channel.SendCommand(launch::tableFile, std::string_view("saved.ulbhdat"), std::string_view("lib.sales"),
                      std::int32_t{kUtf8});
  channel.SendCommand(launch::mode, std::int32_t{2});
  AddLine(server.Address(), "HADOOP.SAVED");  // the name that the file suggests
  EXPECT_EQ(Status(channel.Ask<std::uint32_t>(launch::load)), Status());
  EXPECT_EQ(AskTable(server.Address(), "LIB.SALES").label, U"Saved");
  EXPECT_EQ(AskNumRows(server.Address(), {.table = "LIB.SALES"}), 6);
  AddLine(server.Address(), "LATER");
  const std::vector<QJChar> file = channel.AskList<QJChar>(launch::keyFile);
  const std::string path = ToUtf8(Text(file.begin(), file.end()));
  EXPECT_THAT(path, testing::HasSubstr("SALES"));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms::owner_all);
  std::filesystem::remove_all(folder);
}

TEST_P(LaunchedServerTest, EndsServersThatListenOnNoPort) {
  const Descendants descendants;
  for (const bool isTold : {false, true}) {
    std::vector<pid_t> members;
    {
      const TestServer server(GetParam());
      AddLine(server.Address(), "T");
      members = server.ProcessIds();
      if (isTold) server.Channel().SendCommand(launch::leave);
    }
    ExpectNoTraces(members);
  }
  {
    const TestServer unneeded(GetParam());
    EXPECT_EQ(unneeded.Channel().Ask(launch::processCount), GetParam());
  }
  EXPECT_THAT(descendants.New(), testing::IsEmpty());
}

TEST_P(LaunchedServerTest, EndsOnASignalBeforeItServes) {
  const TestServer unneeded(GetParam());
  EXPECT_EQ(unneeded.Channel().Ask(launch::processCount), GetParam());
  for (const pid_t member : unneeded.ProcessIds()) kill(member, SIGTERM);
  EXPECT_THROW((void)unneeded.Channel().Ask(launch::processCount), ConnectionLost);
}

TEST(LaunchChannel, SurvivesALackOfFileDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Sanitizers need file descriptors to check memory.";
#endif
  const TestServer server(1);
  AddLine(server.Address(), "T");
  rlimit usual;
  const pid_t process = server.ProcessIds().at(0);
  ASSERT_EQ(prlimit(process, RLIMIT_NOFILE, nullptr, &usual), 0);
  const rlimit none{0, usual.rlim_max};
  ASSERT_EQ(prlimit(process, RLIMIT_NOFILE, &none, nullptr), 0);
  EXPECT_THROW(AskNumRows(server.Address(), {.table = "T"}), ConnectionLost);
  ASSERT_EQ(prlimit(process, RLIMIT_NOFILE, &usual, nullptr), 0);
  EXPECT_EQ(AskNumRows(server.Address(), {.table = "T"}), 10);
}

// A client that found a status there would take the partial result for the complete one.
TEST(LaunchChannel, SendsNoStatusAfterAPartialResult) {
  const TestServer server(3, {"--children", "3"});
  RowLayout layout;
  layout.AddNumVar(U"x");
  RowWriter rows(layout);
  constexpr int kRows = 1'000'000;
  for (int i = 0; i < kRows; ++i) rows.Add(0.1);  // none of its bytes is 0
  TableUpload upload(server.Address(), "T", *layout.Columns(), {.recordLength = 8});
  upload.Send(rows.Take());
  upload.Finish();

  Connection connection(server.Address());
  connection.Write(MakeHeader(action::fetchRows, "T"));
  connection.Authenticate();
  connection.Write(QJPLIM_FETCH_PARMS{.to = kRows});
  connection.Expect();
  for (const pid_t member : server.ProcessIds()) {
    std::string name;
    std::ifstream("/proc/" + std::to_string(member) + "/comm") >> name;
    if (name == "smpzolt") kill(member, SIGKILL);
  }
  std::string answer;
  EXPECT_THROW(for (;;) answer += connection.Read<char>(), ConnectionLost);
  EXPECT_LT(answer.size(), kRows * sizeof(double));
  EXPECT_FALSE(answer.ends_with(RawBytes(Status().Code())));
}

TEST_P(LaunchedServerTest, ReportsAMissingLauncherOrServer) {
  const std::string path = testing::TempDir() + "nobody_" + std::to_string(getpid());
  std::ofstream(path) << "of somebody else";
  const ProgramResult alone = RunProgram(GetParam(), "zoltserver", "--launcher " + path);
  EXPECT_FALSE(alone.hasSucceeded);
  EXPECT_THAT(alone.output, testing::HasSubstr(std::string(GetMessageText(ZOLT_E_CONNECT_FAILED))));
  EXPECT_TRUE(std::filesystem::remove(path));
  EXPECT_THROW(LaunchedServer({"/bin/false"}), ConnectionLost);
}

TEST_P(LaunchedServerTest, KeepsAServerRunningOnceItServes) {
  ServerAddress address;
  std::vector<pid_t> members;
  {
    TestServer server(GetParam());
    AddLine(server.Address(), "T");
    members = server.ProcessIds();
    address.port = server.LetServe();
  }
  EXPECT_EQ(AskNumRows(address, {.table = "T"}), 10);
  StopServer(address);
  for (const pid_t member : members) waitpid(member, nullptr, 0);
  ExpectNoTraces(members);
}

// The program may crash during a request.
TEST_P(LaunchedServerTest, EndsTheServerWhenTheProgramCrashes) {
  for (const bool isAsking : {false, true}) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t program = fork();
    if (program == 0) {
      const std::vector<std::string> options{"--children", "1"};  // for a grid
      const TestServer server(GetParam(), GetParam() > 1 ? options : std::vector<std::string>());
      AddLine(server.Address(), "T");
      std::optional<Connection> request;
      if (isAsking) request.emplace(server.Address()).Write(MakeHeader(action::summary, "T"));
      (void)!write(ready[1], "!", 1);
      pause();
    }
    char word;
    ASSERT_EQ(read(ready[0], &word, 1), 1);
    const std::vector<pid_t> members = DescendantsOf(program);
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    ExpectNoTraces(members, program);
    close(ready[0]);
    close(ready[1]);
  }
}

}  // namespace
}  // namespace zolt
