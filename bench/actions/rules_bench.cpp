// Rules in a million baskets of a shop with ten thousand goods, which other programs can make, too.
#include <benchmark/benchmark.h>

#include "bench/made_rows.h"
#include "bench/own_server.h"
#include "client/rules.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr std::uint64_t kRows = 10'000'000, kBaskets = 1'000'000, kItems = 10'000;

std::uint64_t ItemOf(std::uint64_t row) {
  if (row % 2 == 1 && Pick(row, 2, 4) == 0) return (Skewed(row - 1, 1, 2, 14) % kItems * 7 + 1) % kItems;
  return Skewed(row, 1, 2, 14) % kItems;
}

void Load(const ServerAddress& server) {
  constexpr std::uint64_t kAtOnce = 100'000;
  RowLayout layout;
  layout.AddNumVar(U"basket");
  layout.AddNumVar(U"item");
  TableUpload upload(server, "T", *layout.Columns(), {.recordLength = 16});
  std::vector<double> rows(2 * kAtOnce);
  for (std::uint64_t first = 0; first < kRows; first += kAtOnce) {
    for (std::uint64_t i = 0; i < kAtOnce; ++i) {
      rows[2 * i] = static_cast<double>(Pick((first + i) / 2, 0, kBaskets));
      rows[2 * i + 1] = static_cast<double>(ItemOf(first + i));
    }
    upload.Send(std::as_bytes(std::span(rows)));
  }
  upload.Finish();
}

void rules_of_a_shop(benchmark::State& state) {
  const OwnServer server;
  Load(server.address);
  BasketQuestion question{U"basket", U"item"};
  question.parameters.minNumItems = 2;
  question.parameters.maxNumItems = static_cast<std::int32_t>(state.range(0));
  question.parameters.minSupport = 1000;
  question.parameters.flags = ARMParms::kRules;
  QJTable summary(U"");
  for (auto _ : state) summary = AskRules(server.address, {"T"}, question).summary;
  state.SetLabel(std::string(summary.Columns()[1].TextAt(2)) + " sets, " +
                 std::string(summary.Columns()[1].TextAt(4)) + " rules");
}
BENCHMARK(rules_of_a_shop)->Arg(2)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
