// What questions about many groups take of each process of a grid: none should need more than its part. Alone
// the process that answers has all of it.
#include <benchmark/benchmark.h>

#include <array>
#include <functional>
#include <vector>

#include "bench/grid/shares.h"
#include "client/administration.h"
#include "client/aggregates.h"
#include "client/distributions.h"
#include "client/models.h"
#include "client/rules.h"
#include "client/statistics.h"

namespace zolt {
namespace {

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
      MeasureShares(state, [&] { ask(address); });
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
