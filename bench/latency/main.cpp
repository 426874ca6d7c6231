// Latency of small queries to a running server, on one or several machines, which must have the table of
// programs/sample.csv:
//
//   build/bin/bench_latency 7000 alpha
//
// An optional last argument is the number of repetitions. With a latency of 50 ms between machines, the times
// show how often the processes wait for each other, however busy they are.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

#include "client/columns.h"
#include "client/distributions.h"
#include "client/statistics.h"

namespace zolt {
namespace {

using Clock = std::chrono::steady_clock;

double MillisecondsOf(const std::function<void()>& query) {
  const auto start = Clock::now();
  query();
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

void Measure(const char* name, std::size_t count, const std::function<void()>& query) {
  std::vector<double> times;
  for (std::size_t i = 0; i < count + count / 15 + 1; ++i) {
    const double taken = MillisecondsOf(query);
    if (i > count / 15) times.push_back(taken);  // skip the first runs, which fill caches
  }
  std::ranges::sort(times);
  std::this_thread::sleep_for(std::chrono::seconds(3));
  std::printf("%-24s half of them %7.2f ms, 95 of 100 %7.2f ms; after 3 s of silence %7.2f ms\n", name,
              times[count / 2], times[count * 95 / 100], MillisecondsOf(query));
  std::fflush(stdout);
}

void MeasureAll(const ServerAddress& server, std::size_t count) {
  const Selection all{.table = "SALES"}, some{.table = "SALES", .where = U"units > 10"};
  Selection byRegion = all;
  byRegion.by.columns = {U"region"};
  Measure("count", count, [&] { AskNumRows(server, all); });
  Measure("count with a clause", count, [&] { AskNumRows(server, some); });
  Measure("summary", count, [&] { AskSummary(server, all); });
  Measure("summary by group", count, [&] { AskGroupSummary(server, byRegion); });
  Measure("percentiles", count, [&] { AskPercentiles(server, all); });
}

}  // namespace
}  // namespace zolt

int main(int argc, char** argv) {
  zolt::ServerAddress server;
  if (argc > 1) server.port = static_cast<std::uint16_t>(std::atoi(argv[1]));
  if (argc > 2) server.host = argv[2];
  zolt::MeasureAll(server, argc > 3 ? static_cast<std::size_t>(std::max(std::atoi(argv[3]), 1)) : 300);
}
