// Tests the result of `cmake --install`.
#include <gmock/gmock.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/mpiexec.h"

namespace zolt {
namespace {

namespace fs = std::filesystem;

// Starts a server, sends it a query and stops it by SIGTERM, as a service manager does.
constexpr const char* kScript = R"(
  cd "$0" || exit
  rm -f port
  bin/$1 --port 0 --memory 100 --threads 2 --log none --keys "$0" >port &
  server=$!
  while kill -0 $server && ! grep -q port port; do sleep 0.05; done
  bin/zolt --port $(cut -d" " -f2 port) load "$2" t
  kill $server; wait $server; echo "It ends with $?.")";

TEST(InstalledSlow, ServersWorkInAnyFolder) {
  const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
  const fs::path folder = fs::absolute(testing::TempDir()) / ("installed_" + std::to_string(getpid()));
  const fs::path made = folder / "made", moved = folder / "moved here";
  fs::create_directories(folder);
  std::ofstream(folder / "rows.csv") << "a\n1\n2\n";
  const auto quoted = [](const fs::path& path) { return "'" + path.string() + "' "; };
  ASSERT_TRUE(RunCommand("cmake --install " + quoted(build) + "--prefix " + quoted(made)).hasSucceeded);
  fs::rename(made, moved);
  EXPECT_TRUE(fs::exists(moved / "include/zolt/modules/zolt_module.h"));
  for (const std::string server : {"zoltserver", "zoltgrid 3"}) {
    const ProgramResult outcome = RunCommand(
        "env OMPI_ALLOW_RUN_AS_ROOT=1 OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1 sh -c '" + std::string(kScript) +
        "' " + quoted(moved) + "'" + server + "' " + quoted(folder / "rows.csv"));
    EXPECT_THAT(outcome.output, testing::HasSubstr("t: 2 rows")) << server;
    EXPECT_THAT(outcome.output, testing::HasSubstr("It ends with 0.")) << server;
  }
  fs::remove_all(folder);
}

}  // namespace
}  // namespace zolt
