// What questions about many groups take of each process of a grid: none should need more than its part. Alone
// the process that answers has all of it.
#include <benchmark/benchmark.h>

#include <array>
#include <fstream>
#include <functional>
#include <vector>

#include "bench/grid/server.h"
#include "bench/memory_peak.h"
#include "client/administration.h"
#include "client/aggregates.h"
#include "client/distributions.h"
#include "client/models.h"
#include "client/rules.h"
#include "client/statistics.h"

namespace zolt {
namespace {

double ProcessorSeconds(pid_t process) {
  constexpr int kBefore = 11;  // words between the name and the times
  std::ifstream report("/proc/" + std::to_string(process) + "/stat");
  std::string skipped;
  std::getline(report, skipped, ')');
  for (int i = 0; i < kBefore; ++i) report >> skipped;
  double user = 0, system = 0;
  report >> user >> system;
  return (user + system) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

struct Question {
  const char* name;
  std::function<void(const ServerAddress& address)> ask;
};

// The rows of `key` are about five in each group; those of `a` are nearly alone.
const std::array kQuestions{
    Question{"baskets",
             [](const ServerAddress& address) {
               BasketQuestion question{.basket = U"key", .item = U"item"};
               question.parameters.maxNumItems = 2;
               for (const std::string& made : AskRules(address, {"rows"}, question).kept)
                 AskDrop(address, made);
             }},
    Question{"percentiles",
             [](const ServerAddress& address) {
               Selection rows{"rows"};
               rows.by.columns = {U"key"};
               AskDrop(address, AskPercentileTable(address, rows, std::array{Text(U"b")}));
             }},
    Question{"fits",
             [](const ServerAddress& address) {
               Selection rows{"rows"};
               rows.by.columns = {U"key"};
               AskFitModel(address, rows, {.response = U"b", .effects = {{U"c"}}});
             }},
    Question{"windows",
             [](const ServerAddress& address) {
               AggregationQuestion question{.items = {{.column = U"b"}}};
               AskAggregates(address, {"rows"}, question.Every(U"day", U"DAY", U"MONTH"));
             }},
    Question{"sums",
             [](const ServerAddress& address) {
               AggregationQuestion question{.items = {{.column = U"b"}}};
               Selection rows{"rows"};
               rows.by.columns = {U"a"};
               AskDrop(address, AskAggregateTable(address, rows, question));
             }},
};

// `general` is the process that talks to the client, who is in it, too. The others are the workers with the
// most and the least to do; all in processor seconds, and in mebibytes the most memory that one of them took.
void SharesOfProcesses(benchmark::State& state) {
  const auto& [name, ask] = kQuestions[static_cast<std::size_t>(state.range(1))];
  state.SetLabel(name);
  for (auto _ : state) {
    const auto measure = [&](const ServerAddress& address) {
      Upload(address, state.range());
      const std::string keys = std::to_string(state.range() / 5);
      AskAddColumn(address, "rows", U"key", U"key = mod(a, " + FromAscii(keys) + U")");
      AskAddColumn(address, "rows", U"item", U"item = mod(b, 500)");
      AskAddColumn(address, "rows", U"day", U"day = mod(c, 7000)");
      std::vector<MemoryPeak> peaks;
      std::vector<double> seconds, memory;
      for (const pid_t process : ownProcesses) {
        peaks.emplace_back(std::vector{process});
        seconds.push_back(-ProcessorSeconds(process));
      }
      Time(state, [&] { ask(address); });
      for (std::size_t i = 0; i < seconds.size(); ++i) {
        seconds[i] += ProcessorSeconds(ownProcesses[i]);
        memory.push_back(peaks[i].Growth() / (1 << 20));
      }
      state.counters["general"] = seconds.back();
      state.counters["MiB_general"] = memory.back();
      if (seconds.size() == 1) return;
      seconds.pop_back();
      memory.pop_back();
      state.counters["most"] = std::ranges::max(seconds);
      state.counters["least"] = std::ranges::min(seconds);
      state.counters["MiB_most"] = std::ranges::max(memory);
    };
    WithServer(measure, 1);
  }
}
BENCHMARK(SharesOfProcesses)
    ->ArgNames({"rows", "question"})
    ->ArgsProduct({{1'500'000}, benchmark::CreateDenseRange(0, kQuestions.size() - 1, 1)})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
