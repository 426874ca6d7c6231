// Parallel merge sort: each thread sorts a part, then adjacent parts are merged.
#pragma once

#include <algorithm>
#include <vector>

#include "threads/pool.h"

namespace zolt {

// Not stable.
template <typename Items, typename IsBefore>
Status ParallelSort(ThreadPool& pool, Items& items, IsBefore isBefore) {
  constexpr std::size_t kMinPerThread = 16384;  // items per thread
  // For 40000 items this gives 2 chunks if the pool is that large; fewer than 32768 stay one
  // chunk.
  const std::size_t chunks = std::clamp(items.size() / kMinPerThread, std::size_t{1}, pool.Size());
  // Any index past the last chunk gives the end of the items.
  const auto edge = [&](std::size_t i) {
    return items.begin() + static_cast<std::ptrdiff_t>(items.size() * std::min(i, chunks) / chunks);
  };
  RETURN_IF_FAILED(RunJobs(pool, chunks, chunks, [&](std::size_t i) {
    std::sort(edge(i), edge(i + 1), isBefore);
    return Status();
  }));
  for (std::size_t step = 1; step < chunks; step *= 2) {
    // Rounds up so that an odd chunk gets a job too: 3 chunks take 2 jobs at step 1, the second
    // merging with an empty range, and 1 job at step 2.
    RETURN_IF_FAILED(RunJobs(pool, (chunks + 2 * step - 1) / (2 * step), chunks, [&](std::size_t i) {
      const std::size_t first = 2 * step * i;
      std::inplace_merge(edge(first), edge(first + step), edge(first + 2 * step), isBefore);
      return Status();
    }));
  }
  return {};
}

}  // namespace zolt
