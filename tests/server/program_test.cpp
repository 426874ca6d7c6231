// The program that hosts the server, as a person starts and ends it.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>

#include <gtest/gtest.h>

#include "client/connection.h"

namespace zolt {
namespace {

class ServerProgram : public testing::Test {
 protected:
  void SetUp() override {
    const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "zoltserver";
    int output[2];
    ASSERT_EQ(pipe(output), 0);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
    char name[] = "zoltserver";
    char* arguments[] = {name, nullptr};
    ASSERT_EQ(posix_spawn(&process, program.c_str(), &actions, nullptr, arguments, environ), 0);
    posix_spawn_file_actions_destroy(&actions);
    close(output[1]);

    const std::unique_ptr<FILE, int (*)(FILE*)> lines(fdopen(output[0], "r"), fclose);
    ASSERT_EQ(std::fscanf(lines.get(), "port %hu", &address.port), 1);
  }

  void ExpectCleanEnd() {
    int status = 0;
    ASSERT_EQ(waitpid(process, &status, 0), process);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0);
    const std::string mark = std::to_string(process);
    for (const char* directory : {"/tmp", "/dev/shm"}) {
      for (const auto& file : std::filesystem::directory_iterator(directory)) {
        const std::string name = file.path().filename();
        EXPECT_FALSE(name.ends_with("_" + mark) || name.find(mark + ".ulbzolt") != std::string::npos) << name;
      }
    }
  }

  pid_t process = 0;
  ServerAddress address;
};

TEST_F(ServerProgram, EndsAtASignalThoughAClientIsSilent) {
  const Connection silent(address);
  kill(process, SIGTERM);
  ExpectCleanEnd();
}

TEST_F(ServerProgram, EndsWhenAClientStopsIt) {
  const Connection silent(address);
  Connection connection(address);
  connection.Write(MakeHeader(6));
  connection.AnswerChallenge();
  connection.Expect();
  connection.Expect();
  ExpectCleanEnd();
}

}  // namespace
}  // namespace zolt
