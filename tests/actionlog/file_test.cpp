// Location and permissions of log files.
#include "actionlog/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace zolt {
namespace {

class LogFileTest : public testing::Test {
 protected:
  LogFileTest() { std::filesystem::create_directories(home / "chosen"); }
  ~LogFileTest() override { std::filesystem::remove_all(home); }

  // Writes a first line. Expects the file at `expected` and returns the status.
  Status Write(const std::filesystem::path& chosen, TextView serverName, const std::string& expected) {
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_LOG_DIR", chosen.u32string()).Ok());
    LogFile file(*host, {}, serverName);
    const Status status = file.Append("line\n");
    EXPECT_EQ(std::filesystem::exists(expected), status.Ok()) << expected;
    return status;
  }

  const std::string mark = "log_file_test_" + std::to_string(getpid());
  const std::filesystem::path home = std::filesystem::temp_directory_path() / mark;
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
};

TEST_F(LogFileTest, IsNamedAfterItsServer) {
  const std::string chosen = home / "chosen";
  EXPECT_TRUE(Write(chosen, U"/x/y/srv", chosen + "/srv.log").Ok());
  EXPECT_TRUE(Write(chosen + "/", U"srv", chosen + "/zolt.log").Ok());
}

TEST_F(LogFileTest, IsInTheFirstExistingDirectory) {
  const Text name = U"/" + FromAscii(mark);
  EXPECT_TRUE(Write(home / "missing", name, "/tmp/" + mark + ".log").Ok());
  EXPECT_TRUE(Write({}, name, "/tmp/" + mark + ".log").Ok());
  std::ofstream(home / "file");
  EXPECT_EQ(Write(home / "file", name, "/tmp/" + mark + ".log"), ZOLT_E_LOG_FOLDER);
}

TEST_F(LogFileTest, IsReadableByItsOwnerOnly) {
  const std::filesystem::path path = home / "srv.log";
  std::ofstream(path) << "older\n";
  std::filesystem::permissions(path, std::filesystem::perms(0644));
  LogFile file(*host, {.keep = true, .directory = home.u32string()}, U"/srv");
  EXPECT_TRUE(file.Append("line\n").Ok());
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
  EXPECT_EQ(std::filesystem::file_size(path), 11u);
}

// The names of a server's key files in /tmp reveal that of its log, so another user could create it first.
TEST_F(LogFileTest, IsNotWrittenToFilesOfOtherUsers) {
  const std::filesystem::path path = home / "srv.log", other = home / "other";
  const auto write = [&] {
    return LogFile(*host, {.keep = true, .directory = home.u32string()}, U"/srv").Append("line\n");
  };
  std::ofstream(other).close();
  std::filesystem::create_symlink(other, path);
  EXPECT_EQ(write(), ZOLT_E_LOG_FOLDER);
  EXPECT_EQ(std::filesystem::file_size(other), 0u);
  std::filesystem::remove(path);
  ASSERT_EQ(mkfifo(path.c_str(), 0666), 0);
  EXPECT_EQ(write(), ZOLT_E_LOG_FOLDER);
  std::filesystem::remove(path);
  if (geteuid() != 0) GTEST_SKIP() << "Only root can create files of other users.";
  std::ofstream(path).close();
  ASSERT_EQ(chown(path.c_str(), 65534, 65534), 0);
  ASSERT_EQ(chmod(path.c_str(), 0666), 0);
  EXPECT_TRUE(write().Ok());  // to a file with another name
  EXPECT_EQ(std::filesystem::file_size(path), 0u);
  std::uintmax_t logged = 0;
  for (const auto& file : std::filesystem::directory_iterator(home)) {
    if (file.path().filename().string().starts_with("ZOLT.")) logged += file.file_size();
  }
  EXPECT_EQ(logged, 5u);
}

TEST_F(LogFileTest, ReplacesInvalidLimitsByDefaults) {
  ActionLogOptions options;
  options.directory = home.u32string();
  options.largestFile = options.oldFiles = 0;
  LogFile file(*host, options, U"/srv");
  for (int line = 0; line < 3; ++line) EXPECT_TRUE(file.Append("line\n").Ok());
  EXPECT_EQ(std::filesystem::file_size(home / "srv.log"), 15u);
}

}  // namespace
}  // namespace zolt
