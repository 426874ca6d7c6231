// Graph partitioning runs in a separate program, here longer than any timeout.
#include <chrono>
#include <csignal>
#include <fstream>
#include <optional>
#include <random>

#include "client/graphs.h"
#include "tests/await.h"
#include "tests/server_program.h"
#include "tests/upload.h"

namespace zolt {
namespace {

// Starts a client process that can be killed while it waits.
pid_t AskForColors(const ServerAddress& server) {
  const pid_t client = fork();
  if (client != 0) return client;
  HypergraphRequest query{.options = {.noCoord = 1}};
  query.columns = {U"from", U"to"};
  query.sizes.maxNodes = 10'000;
  try {
    AskHypergraph(server, {"T"}, query);
  } catch (const std::exception&) {
  }
  _exit(0);
}

// Returns 0 if there is none.
pid_t FindDivider(const std::vector<pid_t>& members) {
  for (const pid_t member : members) {
    for (const pid_t child : ServerProgram::ChildrenOf(member)) {
      std::string name;
      std::getline(std::ifstream("/proc/" + std::to_string(child) + "/comm"), name);
      if (name == "zoltdivider") return child;
    }
  }
  return 0;
}

// Suspends the program when it starts, which has a second of work.
void SuspendDivider(const std::vector<pid_t>& members) {
  pid_t divider;
  Await([&] { return (divider = FindDivider(members)) != 0; });
  kill(divider, SIGSTOP);
}

TEST(PartitioningTest, EndsWithItsClientAndWithItsServer) {
  constexpr std::uint32_t kVertices = 100'000;
  std::vector<double> from, to;
  std::mt19937 draws;
  for (std::uint32_t i = 1; i < kVertices; ++i) {
    for (int edge = 0; edge < 2; ++edge) {
      from.push_back(i);
      to.push_back(draws() % i);
    }
  }
  for (const int processes : {1, 3}) {
    std::optional<FastPathDisabled> together;
    if (processes > 1) together.emplace();
    ServerProgram server(processes);
    const std::vector<pid_t> members = server.ProcessIds();
    Upload(server.Address(), "T", TestRows({{U"from", from}, {U"to", to}}));
    const pid_t leaving = AskForColors(server.Address());
    SuspendDivider(members);
    kill(leaving, SIGKILL);
    waitpid(leaving, nullptr, 0);
    const auto begin = std::chrono::steady_clock::now();
    Await([&] { return FindDivider(members) == 0; });
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));

    const pid_t waiting = AskForColors(server.Address());
    SuspendDivider(members);
    server.Stop();
    waitpid(waiting, nullptr, 0);
  }
}

}  // namespace
}  // namespace zolt
