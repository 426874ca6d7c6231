// Many clients with small questions about one table: what all processes answer together, children that have a
// copy, and the General that has one.
#include <thread>

#include "bench/grid/server.h"
#include "client/statistics.h"

namespace zolt {
namespace {

void SmallQuestions(benchmark::State& state) {
  constexpr int kClients = 64;
  constexpr int kQuestions = 50;  // of each
  constexpr std::int64_t kRows = 10'000;
  for (auto _ : state) {
    WithServer(
        [&](const ServerAddress& address) {
          Upload(address, kRows);
          (void)AskSummary(address, {"ROWS"});
          Time(state, [&] {
            std::vector<std::jthread> clients;
            for (int i = 0; i < kClients; ++i) {
              clients.emplace_back([&address] {
                for (int j = 0; j < kQuestions; ++j) (void)AskSummary(address, {"ROWS"});
              });
            }
          });
        },
        ThreadsEach(), static_cast<int>(state.range(0)), state.range(1));
  }
  state.SetItemsProcessed(state.iterations() * kClients * kQuestions);
}
BENCHMARK(SmallQuestions)
    ->ArgNames({"copies", "small"})
    ->Args({0, 0})
    ->Args({1, 0})
    ->Args({4, 0})
    ->Args({0, 1 << 20})
    ->UseManualTime()
    ->Iterations(3);

}  // namespace
}  // namespace zolt
