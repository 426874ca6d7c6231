// Time and memory that a query takes in each process of a grid.
#pragma once

#include <ctime>
#include <vector>

#include "bench/grid/server.h"
#include "bench/memory_peak.h"

namespace zolt {

inline double SecondsOn(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

inline double ProcessorSeconds(pid_t process) {
  clockid_t clock;
  clock_getcpuclockid(process, &clock);
  return SecondsOn(clock);
}

// Lets the host of a virtual machine allocate pages again that it has reclaimed after some idle seconds. That
// takes ten times as long as using free pages and would distort the comparison of processes.
inline void RefreshFreePages() {
  constexpr std::size_t kBytes = std::size_t{1} << 30;
  AreaVector<char> pages(kBytes);
  benchmark::DoNotOptimize(pages.data());
}

// Reports CPU seconds and MiB. `general` is the process that talks to the client; the client runs in it, too,
// and is included in its memory but not in its time. `most` and `least` are the busiest and the least busy of
// the other processes. MiB_most is the largest memory peak among them.
template <typename Ask>
void MeasureProcessLoad(benchmark::State& state, Ask ask) {
  RefreshFreePages();
  std::vector<MemoryPeak> peaks;  // the constructors release the refreshed pages
  std::vector<double> seconds, memory;
  for (const pid_t process : ownProcesses) {
    peaks.emplace_back(std::vector{process});
    seconds.push_back(-ProcessorSeconds(process));
  }
  seconds.back() += SecondsOn(CLOCK_THREAD_CPUTIME_ID);
  Time(state, ask);
  seconds.back() -= SecondsOn(CLOCK_THREAD_CPUTIME_ID);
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
}

}  // namespace zolt
