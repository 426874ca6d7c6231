// Association rules in a million baskets with ten thousand distinct items, on reproducible data for
// comparison with other programs, and inputs on which naive algorithms are slow.
#include <benchmark/benchmark.h>

#include "bench/own_server.h"
#include "bench/reproducible_random.h"
#include "client/recommender.h"
#include "client/rules.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Times requests for association rules and sequences, and the building of a recommender from
// rules, against a server that each benchmark constructs for itself. A benchmark first uploads
// generated rows as table "T", and only the request is repeated in the timed loop. The rows are
// computed from their row numbers, so every run sees the same data. The shop data is sent in
// portions because it has ten million rows; the other benchmarks collect their rows in memory and
// send them at once.
constexpr std::uint64_t kRows = 10'000'000, kBaskets = 1'000'000, kItems = 10'000;

// Some odd rows take an item derived from that of the even row before them, which plants pairs for
// the rules to find: item 3 brings 3 * 7 + 1 = 22, and item 5,000 brings 35,001 % 10,000 = 5,001.
// The arguments of Skewed for row - 1 must stay equal to those in the last line, or the pairs no
// longer match.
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
      // Halving the row number gives rows 2k and 2k + 1 the same basket, so that the pairs made by
      // ItemOf end up together. Five million such pairs over a million baskets make ten rows per
      // basket on average.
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
  BasketRequest query{U"basket", U"item"};
  query.parameters.minNumItems = 2;
  query.parameters.maxNumItems = static_cast<std::int32_t>(state.range(0));
  query.parameters.minSupport = 1000;
  query.parameters.flags = ARMParms::kRules;
  QJTable summary(U"");
  for (auto _ : state) summary = AskRules(server.address, {"T"}, query).summary;
  // The label comes from the summary of the last iteration, which is why the summary is declared
  // outside the loop.
  state.SetLabel(std::string(summary.Columns()[1].TextAt(2)) + " sets, " +
                 std::string(summary.Columns()[1].TextAt(4)) + " rules");
}
BENCHMARK(rules_of_a_shop)->Arg(2)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

// The values lie row by row in the order of the columns, so their number must be a multiple of the
// number of columns. The record length follows from the columns, 24 bytes for three.
void Upload(const ServerAddress& server, const std::vector<Text>& columns, const std::vector<double>& rows) {
  RowLayout layout;
  for (const Text& column : columns) layout.AddNumVar(column);
  const auto length = static_cast<std::int32_t>(columns.size() * sizeof(double));
  TableUpload upload(server, "T", *layout.Columns(), {.recordLength = length});
  upload.Send(std::as_bytes(std::span(rows)));
  upload.Finish();
}

// A thousand customers with a hundred visits each. The argument is the minimum support.
void sequences_of_customers(benchmark::State& state) {
  const OwnServer server;
  std::vector<double> rows;
  for (std::uint64_t row = 0; row < 100'000; ++row) {
    // Row 12,345 is customer 123 on day 45. No customer has two rows on one day, so the order of
    // the visits is unambiguous.
    rows.insert(rows.end(), {static_cast<double>(row / 100), static_cast<double>(Skewed(row, 1, 3, 8)),
                             static_cast<double>(row % 100)});
  }
  Upload(server.address, {U"customer", U"item", U"day"}, rows);
  BasketRequest query{U"customer", U"item", U"day"};
  query.parameters.sequMinNumItems = 2;
  query.parameters.sequMaxNumItems = 4;
  query.parameters.minSupport = query.parameters.sequMinSupport = static_cast<double>(state.range());
  query.parameters.flags = ARMParms::kSequences;
  QJTable summary(U"");
  for (auto _ : state) summary = AskRules(server.address, {"T"}, query).summary;
  state.SetLabel(std::string(summary.Columns()[1].TextAt(4)) + " sequences");
}
BENCHMARK(sequences_of_customers)->Arg(200)->Arg(50)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

// 10,000 baskets that contain most of 60 items.
void rules_of_full_baskets(benchmark::State& state) {
  const OwnServer server;
  std::vector<double> rows;
  for (std::uint64_t row = 0; row < 600'000; ++row) {
    // Keeps about 54 of the 60 items in each basket. A set of four items is then in roughly 0.9^4
    // = 66 percent of the baskets, about 6,500, far above the minimum support of 100. Support
    // therefore prunes next to nothing, and nearly all 487,635 sets of four remain.
    if (Fraction(row, 0) < 0.9) {
      rows.insert(rows.end(), {static_cast<double>(row / 60), static_cast<double>(row % 60)});
    }
  }
  Upload(server.address, {U"basket", U"item"}, rows);
  BasketRequest query{U"basket", U"item"};
  query.parameters.minNumItems = 2;
  query.parameters.maxNumItems = 4;
  query.parameters.minSupport = 100;
  query.parameters.ruleMaxNumRHS = 2;
  query.parameters.flags = ARMParms::kRules | ARMParms::kShortestRules;
  for (auto _ : state) benchmark::DoNotOptimize(AskRules(server.address, {"T"}, query));
}
BENCHMARK(rules_of_full_baskets)->Unit(benchmark::kMillisecond)->UseRealTime();

// 600 users who have rated 150 of 1,000 films each.
void rules_of_a_recommender(benchmark::State& state) {
  const OwnServer server;
  std::vector<double> rows;
  for (std::uint64_t row = 0; row < 90'000; ++row) {
    rows.insert(rows.end(),
                {static_cast<double>(row / 150), static_cast<double>(Skewed(row, 1, 5, 10) % 1000),
                 static_cast<double>(1 + Pick(row, 2, 5))});
  }
  Upload(server.address, {U"user", U"item", U"rating"}, rows);
  // The recommender must exist before ratings are added, and both steps must precede the loop,
  // which builds the same method from the same ratings each time.
  MakeRecommender(server.address, "R", {U"user", U"item", U"rating"});
  AddToRecommender(server.address, "R", RecommenderSource::Ratings, {"T"});
  MethodOptions parts;
  parts.rules.maxItems = 3;
  parts.rules.minConfidence = 0.1;
  parts.rules.flags = ARMParms::kFittingSupport;
  for (auto _ : state) BuildMethod(server.address, "R", UsualRecommendParms(MethodKind::Arm), {}, parts);
}
BENCHMARK(rules_of_a_recommender)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
