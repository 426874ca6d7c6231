// What a question takes of each process of a grid.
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

// The host of a virtual machine takes back pages that have been free for some seconds, and needs ten times as
// long to give them again. Without this, luck would decide which process seems to do more.
inline void RefreshFreePages() {
  constexpr std::size_t kBytes = std::size_t{1} << 30;
  AreaVector<char> pages(kBytes);
  benchmark::DoNotOptimize(pages.data());
}

// `general` is the process that talks to the client, who is in it, too: with his memory, but not his time.
// The others are the workers with the most and the least to do; all in processor seconds, and in mebibytes
// the most memory that one of them took.
template <typename Ask>
void MeasureShares(benchmark::State& state, Ask ask) {
  RefreshFreePages();
  std::vector<MemoryPeak> peaks;  // which give them back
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
