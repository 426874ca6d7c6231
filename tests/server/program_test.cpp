// The server program: start, signals, options, and failures of its processes.
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "client/columns.h"
#include "client/load.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tables/saved/table_file_names.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/low_limit.h"
#include "tests/server_program.h"

namespace zolt {
namespace {

// Callers collect the ids while the server still runs and call this only after Wait or Stop has
// returned, when the processes have had their chance to clean up.
void ExpectNoFilesOf(const std::vector<pid_t>& members) { EXPECT_THAT(FilesOf(members), testing::IsEmpty()); }

// The exit code has a meaning only if the process ended by itself, so WIFEXITED comes first. Exit
// code 0 gives true, while exit code 1 or an end by SIGKILL gives false.
bool IsSuccess(int status) { return WIFEXITED(status) && WEXITSTATUS(status) == 0; }

TEST(ProgramTest, EndsOnASignalDespiteSilentClients) {
  ServerProgram server;
  // It never sends a request and stays open until the end of the test, so the server can't wait
  // for this client to finish or to leave.
  const Connection silent(server.Address());
  const auto members = server.ProcessIds();
  kill(server.Process(), SIGTERM);
  EXPECT_TRUE(IsSuccess(server.Wait()));
  ExpectNoFilesOf(members);
}

TEST(ProgramTest, EndsOnRequestDespiteSilentClients) {
  for (const int processes : {1, 5}) {
    ServerProgram server(processes);
    const Connection silent(server.Address());
    const auto members = server.ProcessIds();
    EXPECT_EQ(std::ssize(members), processes);
    server.Stop();
    ExpectNoFilesOf(members);
  }
}

TEST(ProgramTest, ServesRequestsSignedWithItsKey) {
  const std::string file = testing::TempDir() + "key_" + std::to_string(getpid());
  // The temporary stream closes at the end of the statement, so the file is complete before the
  // server starts. Its eight characters fill exactly the 64 bits of a key.
  std::ofstream(file) << "12345678";
  const ServerProgram server(1, {"--signing-key", file});
  // The server must have read the key by now. If it opened the file for each request, the signed
  // requests below would fail.
  std::remove(file.c_str());
  // The second key differs only in its last byte, so the signature must depend on the whole key.
  for (const std::string key : {"12345678", "12345679"}) {
    std::uint64_t signingKey;
    std::memcpy(&signingKey, key.data(), sizeof signingKey);
    const std::string token = MakeToken(signingKey, {.action = action::serverVersion});
    QJPLIM_ACTION header = MakeHeader(action::serverVersion);
    // The flag announces that the length of the token and then the token follow the header.
    header.flags |= flag::isSigned;
    Connection connection(server.Address());
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    EXPECT_EQ(connection.ReadStatus().status, key == "12345678" ? Status() : ZOLT_E_AUTH_FAILED);
  }
}

// A user who can read the key file of a right has this right.
TEST(ProgramTest, LoadsTablesAtStartForAuthorizedUsers) {
  const std::string name = "begin" + std::to_string(getpid()), file = testing::TempDir() + name + ".csv";
  const std::string keys = file + ".keys";
  // The point in the first amount may separate thousands or decimals, and 950 doesn't settle it.
  // The server has to report this and still load both rows.
  std::ofstream(file) << "a\n12.500 €\n950 €\n";
  std::filesystem::create_directories(keys);
  for (const int processes : {1, 3}) {
    // The capture redirects the descriptor itself, so it must begin before the server starts and
    // inherits it. Only one capture can be active at a time, so each round also ends its own.
    testing::internal::CaptureStderr();
    // The first file to load doesn't exist. The server must start anyway and load the second one,
    // so exactly one table is expected below.
    const ServerProgram server(processes,
                               {"--access", "750", "--keys", keys, "--load", file + ".missing", file});
    const std::string messages = testing::internal::GetCapturedStderr();
    // mpiexec may forward them later.
    if (processes == 1) {
      EXPECT_THAT(messages, testing::HasSubstr(file + " are ambiguous"));
    }
    const std::vector<TableDescription> tables = AskTables(server.Address());
    ASSERT_EQ(tables.size(), 1u);
    EXPECT_EQ(tables[0].name, TableNameOfCsv(file, kUtf8));
    EXPECT_EQ(tables[0].info.rows, 2);
    // The permissions of the key file for a right, which the server names.
    const auto modeFor = [&](std::int32_t right) {
      QJPLIM_ACTION header = MakeHeader(action::checkWritePerm, tables[0].name);
      header.subAction = right;
      Connection connection(server.Address());
      connection.Write(header);
      connection.Expect();
      // The server answers with the length of a path and then the path. The test looks at this
      // file itself, which works because both run on the same machine.
      const std::filesystem::path key = connection.Read<Text>(connection.Read<std::int32_t>());
      return static_cast<unsigned>(std::filesystem::status(key).permissions());
    };
    constexpr std::int32_t kChange = 0, kRead = 1, kAdminister = 2;
    // The group has 5 = 4 + 1 of the access 750, which lacks the 2 for writing. So it can read the
    // keys for reading and administering (0740) but not the one for changes (0700), and others can
    // read none.
    EXPECT_EQ(modeFor(kRead), 0740u);
    EXPECT_EQ(modeFor(kChange), 0700u);
    EXPECT_EQ(modeFor(kAdminister), 0740u);
  }
  std::filesystem::remove_all(keys);
  std::remove(file.c_str());
}

TEST(ProgramTest, AppliesItsOptions) {
  const std::filesystem::path folder = testing::TempDir() + "zolt_keys_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  {
    // The server lives only in this block. Its destructor must have run before the folder is
    // checked for leftover keys.
    const ServerProgram server(1, {"--keys", folder, "--locale", "de_DE", "--log-size", "1", "--old-logs",
                                   "2", "--stream-memory", "50", "--addresses", "1"});
    EXPECT_FALSE(std::filesystem::is_empty(folder));
    EXPECT_EQ(FieldText(AskServer(server.Address()).info.locale), U"de_DE");
    const std::string file = folder / "rows.csv";
    std::ofstream(file) << "a\n1\n";
    EXPECT_EQ(StatusOfRequest([&] { LoadCsv(server.Address(), file, "t"); }), ZOLT_E_MEMORY_LIMIT);
    // The test's own file must go first, or the folder wouldn't be empty below.
    std::filesystem::remove(file);
  }
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  std::filesystem::remove(folder);
}

TEST(ProgramTest, ServesManyClientsDespiteLowShellLimits) {
  const auto start = [] {
    // A new process inherits both limits, and they are declared in the function so that they end
    // with it. The 100 clients below need more than 64 descriptors, and writing past the file size
    // limit ends a process by default.
    const LoweredLimit descriptors(RLIMIT_NOFILE, 64), fileSize(RLIMIT_FSIZE, 1024);
    return ServerProgram();
  };
  const ServerProgram server = start();
  std::vector<Connection> silent;
  for (int client = 0; client < 100; ++client) silent.emplace_back(server.Address());
  for (int request = 0; request < 10; ++request) {  // one line of the log each
    Connection connection(server.Address());
    connection.Write(MakeHeader(action::serverVersion));
    connection.Expect();
  }
}

TEST(ProgramTest, ServesWithoutSharedMemory) {
  // unshare changes only the calling thread, so the mounts don't affect other tests and vanish
  // with the thread and the processes it started. Marking all mounts private keeps the new one
  // from spreading to the rest of the system.
  std::thread([] {
    // A full file system, seen only by this thread and the processes that it starts.
    if (unshare(CLONE_NEWNS) != 0 || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("none", "/dev/shm", "tmpfs", 0, "size=4k") != 0) {
      GTEST_SKIP() << "Only root can mount file systems.";
    }
    // The 4096 characters use up the whole 4k of the file system, so nothing is left there for the
    // server.
    std::ofstream("/dev/shm/full") << std::string(4096, '.');
    const ServerProgram server;
    Connection connection(server.Address());
    connection.Write(MakeHeader(action::serverVersion));
    connection.Expect();
  }).join();
}

TEST(ProgramTest, EndsWhenAnyProcessIsKilled) {
  // Since version 5 mpiexec gives the other processes only a quarter of a second, which isn't enough to
  // remove their logs.
  const bool canWait = std::system("mpiexec --version | grep -q ' 4[.]'") == 0;
  for (const std::size_t killed : {0, 2}) {  // the General, a Captain
    // Seconds that mpiexec gives the other processes. On a busy machine one isn't enough to remove their
    // files.
    setenv("OMPI_MCA_odls_base_sigkill_timeout", killed == 0 ? "1" : "5", true);
    // The timeout is in the environment by now, where the started processes find it.
    ServerProgram server(3);
    const auto members = server.ProcessIds();
    QJPLIM_ACTION header = MakeHeader(action::serverVersion);
    Connection waiting(server.Address()), other(server.Address());
    other.Write(header);
    // The header promises one character of a clause that is never sent. The other connection got
    // its header before this change and can be answered.
    header.whereLength = 1;
    waiting.Write(header);  // a request that can't end without the killed process
    other.Expect();
    RowLayout layout;
    layout.AddNumVar(U"x");
    const TableUpload upload(server.Address(), "T", *layout.Columns(), {.recordLength = 8});
    kill(members.at(killed), SIGKILL);
    EXPECT_FALSE(IsSuccess(server.Wait()));
    // After the General is killed the others have just one second, too little to demand that no
    // files are left.
    if (killed != 0 && canWait) ExpectNoFilesOf(members);
    RemoveFilesOf(members);
  }
}

TEST(ProgramTest, EndsWithItsParentProcess) {
  const std::string program = CommandLine(1, "zoltserver").front();
  // Each shell prints its own id, and exec keeps the id of the inner one for the server. The outer
  // shell waits, so it remains the parent until it is killed.
  const std::string commands = "echo $$; sh -c 'echo $$; OMPI_COMM_WORLD_SIZE=1 exec \"" + program +
                               "\" --memory 100 --port 0' & wait";
  FILE* const output = popen(commands.c_str(), "r");
  int starter = 0, server = 0, port = 0;
  // This returns only after the server has printed its port, so the server is known to run before
  // its parent is killed.
  ASSERT_EQ(std::fscanf(output, "%d %d port %d", &starter, &server, &port), 3);
  kill(starter, SIGKILL);
  // Signal 0 sends nothing and only checks whether the process still exists.
  Await([server] { return kill(server, 0) != 0; });
  pclose(output);
}

TEST(ProgramTest, EndsEvenIfAProcessHangs) {
  constexpr std::chrono::seconds kToBegin{2};
  ServerProgram server(3);
  const auto members = server.ProcessIds();
  // A stopped process keeps its connections open, so the others see silence instead of a failure.
  kill(members.at(1), SIGSTOP);
  Connection waiting(server.Address());
  waiting.Write(MakeHeader(action::serverVersion));
  std::this_thread::sleep_for(kToBegin);  // nothing tells when the coordinator waits for the process
  QJPLIM_ACTION header = MakeHeader(action::terminate);
  header.subAction = 1;  // at once
  Connection connection(server.Address());
  connection.Write(header);
  connection.AnswerChallenge();
  connection.Expect();
  EXPECT_TRUE(IsSuccess(server.Wait()));  // it was asked to end
  // The stopped process can't clean up after itself, so leftover files are no error here.
  RemoveFilesOf(members);
}

// After such an exception the processes are no longer in step, so the whole server must end.
TEST(ProgramTest, EndsWhenAProcessThrowsBetweenTwoSteps) {
  const std::string file = testing::TempDir() + "throw_" + std::to_string(getpid());
  setenv("ZOLT_FORCE_FAILURE", file.c_str(), true);
  for (const char* place : {"1 1 0", "1 2 0", "2 1 0", "2 2 0"}) {  // a Captain or the General, and its step
    SCOPED_TRACE(place);
    // The file still names the place of the previous round, so it must be reset before the next
    // server starts. The real place is written only after the upload, which has to succeed.
    std::ofstream(file) << "9 9 0";  // no process
    ServerProgram server(3);
    const auto members = server.ProcessIds();
    RowLayout layout;
    layout.AddNumVar(U"x");
    TableUpload(server.Address(), "T", *layout.Columns(), {.recordLength = 8}).Finish();
    std::ofstream(file) << place;
    EXPECT_ANY_THROW(AskNumRows(server.Address(), {.table = "T", .where = U"x > 0"}));
    EXPECT_FALSE(IsSuccess(server.Wait()));
    RemoveFilesOf(members);
  }
  std::remove(file.c_str());
  // Servers of later tests would inherit the variable.
  unsetenv("ZOLT_FORCE_FAILURE");
}

}  // namespace
}  // namespace zolt
