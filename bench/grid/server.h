// Servers that run in the benchmark's own processes, and test data for them.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "bench/grid/grid.h"
#include "client/tables.h"
#include "host/api/kernel.h"
#include "runtime/process/memory_cache.h"
#include "server/captain.h"
#include "server/fast_path/fast_path.h"
#include "server/server.h"
#include "tables/columns/row_layout.h"

namespace zolt {

inline constexpr int kThreads = 4;  // total of all processes

// Returns the number of threads for each process that stores rows.
inline int ThreadsEach() { return std::max(kThreads / std::max(ownGrid->World().Size() - 1, 1), 1); }

// Runs client(address) in the coordinator, with `threads` threads for each worker process and `replicaCount`
// read replicas of each table. The coordinator answers queries on tables of less than `small` bytes alone.
template <typename Client>
void WithServer(Client client, int threads = ThreadsEach(), int replicaCount = 0, std::int64_t small = 0) {
  Communicator& world = ownGrid->World();
  const ServerOptions options{.threads = threads, .memoryPercent = 100, .replicaCount = replicaCount};
  if (world.Rank() < world.Size() - 1) {
    Captain captain(*Exported_QJHandle, *ownGrid, options);
    if (captain.Start().Ok()) (void)captain.Ended().Wait();
    return ReleaseCachedMemory();  // otherwise the next benchmark would seem to need less
  }
  Server server(*Exported_QJHandle, *ownGrid, options);
  server.Instance().Data<TableCopies>().mostBytes = small;
  if (server.Start().Ok()) client(ServerAddress{.port = server.Port()});
}

// Measures a step, and nothing else. If it is repeated, the average is reported.
template <typename Step>
void Time(benchmark::State& state, Step step, int times = 1) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < times; ++i) step();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  state.SetIterationTime(time.count() / times);
}

inline void Upload(const ServerAddress& address, std::int64_t rows, const std::string& table = "rows") {
  RowLayout layout;
  for (const TextView name : {U"a", U"b", U"c", U"d"}) layout.AddNumVar(name);
  std::mt19937_64 random;
  const std::int64_t chunk = std::min(rows, std::int64_t{100'000});
  std::vector<double> block(4 * static_cast<std::size_t>(chunk));
  for (double& value : block) value = static_cast<double>(random() >> 40);
  for (std::size_t i = 3; i < block.size(); i += 4) block[i] = static_cast<double>(i % 7);  // seven groups
  TableUpload upload(address, table, *layout.Columns(), {.recordLength = 32});
  for (std::int64_t row = 0; row < rows; row += chunk) upload.Send(std::as_bytes(std::span(block)));
  upload.Finish();
}

}  // namespace zolt
