#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <limits>
#include <thread>

#include "server/leftovers.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

TEST_F(ServerTest, RemovesFilesOfKilledServers) {
  const pid_t ended = fork();
  if (ended == 0) _exit(0);
  siginfo_t end;  // the parent process reaps it only later
  ASSERT_EQ(waitid(P_PID, static_cast<id_t>(ended), &end, WEXITED | WNOWAIT), 0);
  const std::string old = std::to_string(ended), running = std::to_string(getppid());
  const std::string memory = "/dev/shm/runtime_test_user_";
  const auto make = [](const std::filesystem::path& path) { std::ofstream(path) << "left"; };
  for (const std::string& name : {"ZOLT.17." + old + ".ulbzolt", "SALES_1.17." + old + ".ulbzolt.new"}) {
    make(directory / name);
  }
  // There is no such process here, but one of another machine that shares the folder may have this number.
  const std::string unknown = std::to_string(std::numeric_limits<pid_t>::max());
  const std::vector<std::string> others = {
      "ZOLT.17." + unknown + ".ulbzolt", "SALES.18." + unknown + ".ulbzolt",
      "ZOLT.17." + running + ".ulbzolt", "ZOLT.17." + old + ".ulbzolt.log", "notes." + old};
  for (const std::string& name : others) make(directory / name);
  const std::ofstream held(directory / others[0]);
  make(memory + old);
  make(memory + running);
  const std::string ofGrid = "/dev/shm/vader_segment.test.0." + old + ".";
  const std::string ofNewerGrid = "/dev/shm/sm_segment.test.0." + old + ".0";
  make(ofGrid + "0");
  make(ofNewerGrid);
  std::ofstream used(ofGrid + "1");
  std::array<char, 256> machine{};
  ASSERT_EQ(gethostname(machine.data(), machine.size() - 1), 0);
  std::string sessions = std::filesystem::temp_directory_path() / "ompi.";
  sessions +=
      std::string(machine.data(), std::strcspn(machine.data(), ".")) + "." + std::to_string(geteuid());
  const std::filesystem::path ofStarter = sessions + "/pid." + old;
  const std::filesystem::path ofNewerStarter =
      std::filesystem::temp_directory_path() / ("prterun.test." + old + ".0");
  const std::filesystem::path ofModule =
      std::filesystem::temp_directory_path() / ("zolt_module_" + old + "_1_mean.so");
  for (const auto& folder : {ofStarter, ofNewerStarter, ofModule})
    std::filesystem::create_directories(folder / "0");

  Start();
  server.reset();  // it removes its own files
  std::vector<std::string> left;
  for (const auto& file : std::filesystem::directory_iterator(directory))
    left.push_back(file.path().filename());
  EXPECT_THAT(left, testing::UnorderedElementsAreArray(others));
  EXPECT_FALSE(std::filesystem::exists(memory + old));
  EXPECT_TRUE(std::filesystem::remove(memory + running));
  for (const std::filesystem::path& gone :
       {std::filesystem::path(ofGrid + "0"), std::filesystem::path(ofNewerGrid), ofStarter, ofNewerStarter,
        ofModule}) {
    EXPECT_FALSE(std::filesystem::exists(gone)) << gone;
  }
  EXPECT_TRUE(std::filesystem::remove(ofGrid + "1"));
  for (const std::string& name : left) std::filesystem::remove(directory / name);
  EXPECT_EQ(waitpid(ended, nullptr, 0), ended);
}

// Systems remove old files from /tmp.
TEST_F(ServerTest, KeepsItsKeyFilesYoung) {
  namespace fs = std::filesystem;
  Start();
  const auto now = fs::file_time_type::clock::now();
  const std::vector<fs::path> keys(fs::directory_iterator(directory), fs::directory_iterator{});
  EXPECT_EQ(keys.size(), 3u);
  for (const fs::path& key : keys) fs::last_write_time(key, now - std::chrono::days(9));
  const auto isYoung = [&](const fs::path& key) {
    return now - fs::last_write_time(key) < std::chrono::hours(1);
  };
  Await([&] { return std::ranges::all_of(keys, isYoung); });
}

// Another server may hold the lock of a file while this one looks for leftovers: the signal that reports this
// mustn't end the process.
TEST_F(ServerTest, LooksForLeftoversWhileOtherServersStart) {
  const std::filesystem::path key = directory / ("ZOLT.17." + std::to_string(getppid()) + ".ulbzolt");
  {
    const std::jthread other([&](const std::stop_token& end) {
      while (!end.stop_requested()) std::ofstream(key, std::ios::app).close();
    });
    for (int i = 0; i < 300; ++i) ClearLeftovers(directory.u32string());
  }
  EXPECT_TRUE(std::filesystem::remove(key));
}

}  // namespace
}  // namespace zolt
