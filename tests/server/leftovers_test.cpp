#include <gmock/gmock.h>
#include <sys/wait.h>

#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

TEST_F(ServerTest, ClearsWhatKilledServersHaveLeft) {
  const pid_t ended = fork();
  if (ended == 0) _exit(0);
  ASSERT_EQ(waitpid(ended, nullptr, 0), ended);
  const std::string old = std::to_string(ended), running = std::to_string(getppid());
  const std::string memory = "/dev/shm/runtime_test_user_";
  const auto make = [](const std::filesystem::path& path) { std::ofstream(path) << "left"; };
  for (const std::string& name : {"ZOLT.17." + old + ".ulbzolt", "SALES_1.17." + old + ".ulbzolt.new"}) {
    make(directory / name);
  }
  const std::vector<std::string> others = {"ZOLT.17." + running + ".ulbzolt",
                                           "ZOLT.17." + old + ".ulbzolt.log", "notes." + old};
  for (const std::string& name : others) make(directory / name);
  make(memory + old);
  make(memory + running);

  Start();
  server.reset();  // with its own files
  std::vector<std::string> left;
  for (const auto& file : std::filesystem::directory_iterator(directory))
    left.push_back(file.path().filename());
  EXPECT_THAT(left, testing::UnorderedElementsAreArray(others));
  EXPECT_FALSE(std::filesystem::exists(memory + old));
  EXPECT_TRUE(std::filesystem::remove(memory + running));
  for (const std::string& name : left) std::filesystem::remove(directory / name);
}

}  // namespace
}  // namespace zolt
