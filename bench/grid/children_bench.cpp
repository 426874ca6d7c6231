// Many clients with small questions about one table: what a grid answers alone, and with children that have a
// copy.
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
        ThreadsEach(), static_cast<int>(state.range(0)));
  }
  state.SetItemsProcessed(state.iterations() * kClients * kQuestions);
}
BENCHMARK(SmallQuestions)->ArgName("copies")->Arg(0)->Arg(1)->Arg(4)->UseManualTime()->Iterations(3);

}  // namespace
}  // namespace zolt
