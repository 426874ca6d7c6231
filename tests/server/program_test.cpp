// The program that hosts the server, as a person starts and ends it.
#include <csignal>
#include <filesystem>

#include "tests/server_program.h"

namespace zolt {
namespace {

void ExpectCleanEnd(ServerProgram& server) {
  const std::string mark = std::to_string(server.Process());
  const int status = server.Wait();
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0);
  for (const char* directory : {"/tmp", "/dev/shm"}) {
    for (const auto& file : std::filesystem::directory_iterator(directory)) {
      const std::string name = file.path().filename();
      EXPECT_FALSE(name.ends_with("_" + mark) || name.find(mark + ".ulbzolt") != std::string::npos) << name;
    }
  }
}

TEST(ServerProgram, EndsAtASignalThoughAClientIsSilent) {
  ServerProgram server;
  const Connection silent(server.Address());
  kill(server.Process(), SIGTERM);
  ExpectCleanEnd(server);
}

TEST(ServerProgram, EndsWhenAClientStopsIt) {
  ServerProgram server;
  const Connection silent(server.Address());
  Connection connection(server.Address());
  connection.Write(MakeHeader(action::terminate));
  connection.AnswerChallenge();
  connection.Expect();
  connection.Expect();
  ExpectCleanEnd(server);
}

}  // namespace
}  // namespace zolt
