// Parallel processing of row chunks by work stealing. Results don't depend on which thread processes a chunk.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

#include "threads/pool.h"

namespace zolt {

// Distributes the chunks of a pass over threads. Each thread begins with the same chunks in every pass, since
// its cache may still contain them, and then takes chunks from other threads.
class ChunkScheduler {
 public:
  ChunkScheduler(std::size_t begin, std::size_t end, std::size_t threads) : queues(threads) {
    for (std::size_t i = 0; i < threads; ++i) {
      queues[i].next = begin + (end - begin) * i / threads;
      queues[i].end = begin + (end - begin) * (i + 1) / threads;
    }
  }

  // The next chunk for a thread; nothing if all chunks have been assigned.
  std::optional<std::size_t> Next(std::size_t thread) {
    for (std::size_t i = 0; i < queues.size(); ++i) {
      Queue& queue = queues[(thread + i) % queues.size()];
      if (queue.next.load(std::memory_order_relaxed) >= queue.end) continue;
      const std::size_t chunk = queue.next++;
      if (chunk < queue.end) return chunk;
    }
    return {};
  }

 private:
  struct alignas(64) Queue {  // a cache line of its own
    std::atomic<std::size_t> next = 0;
    std::size_t end = 0;
  };
  std::vector<Queue> queues;
};

// Merges the states of adjacent chunks, in a binary tree, as soon as both are ready. The tree depends only on
// the number of chunks, so rounding is the same for any number of threads.
template <typename State>
class StateMerger {
 public:
  // The merged state of `count` chunks, beginning with `chunk`.
  struct Merged {
    std::size_t chunk, count;
    State part;
  };

  StateMerger(State& itsTotal, std::size_t chunks)
      : total(itsTotal), parts(chunks), counts(chunks), isMerging(chunks) {}

  // Adds the merged state of `count` chunks, beginning with `chunk`.
  void Take(std::size_t chunk, State part, std::size_t count = 1) {
    parts[chunk].emplace(std::move(part));
    for (std::size_t distance = count; distance < parts.size(); distance *= 2) {
      const std::size_t left = chunk & ~(2 * distance - 1), right = left + distance;
      if (right < parts.size()) {
        counts[chunk] = distance;
        // The first of the two threads leaves the merge to the second.
        if (!isMerging[right].exchange(true, std::memory_order_acq_rel)) return;
        parts[left]->Merge(*parts[right]);
        parts[right].reset();
      }
      chunk = left;
    }
    total.Merge(*parts.front());  // no chunk needs a copy of its initial state any more
  }

  // The states whose neighbours belong to other processes, in their order.
  std::vector<Merged> TakeUnmerged() {
    std::vector<Merged> rest;
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (parts[i]) rest.push_back({i, counts[i], *std::move(parts[i])});
    }
    return rest;
  }

 private:
  State& total;
  std::vector<std::optional<State>> parts;
  std::vector<std::size_t> counts;           // number of chunks merged in each waiting state
  std::vector<std::atomic<bool>> isMerging;  // by the right state of each pair
};

// Calls `add(thread, chunk, part)` for the chunks from `begin` to `end`, each with a copy of `total`, and
// passes the results to `merger`.
template <typename State, typename Add>
Status AddChunks(ThreadPool& pool, std::size_t begin, std::size_t end, const State& total,
                 StateMerger<State>& merger, Add add) {
  const std::size_t threads = std::min(end - begin, pool.Size());
  ChunkScheduler scheduler(begin, end, threads);
  return pool.Run(threads, [&](PoolThread& thread) -> Status {
    while (const std::optional<std::size_t> chunk = scheduler.Next(thread.Index())) {
      State part = total;  // Local, so that compilers know that it has no aliases
      if constexpr (requires { part.Begin(thread); }) part.Begin(thread);
      RETURN_IF_FAILED(add(thread, *chunk, part));
      if (thread.MustStop()) return {};
      merger.Take(*chunk, std::move(part));
    }
    return {};
  });
}

// The same for all chunks. Merges the results into `total`, which is invalid after a failure.
template <typename State, typename Add>
Status RunChunks(ThreadPool& pool, std::size_t chunks, State& total, Add add) {
  StateMerger<State> merger(total, chunks);
  return AddChunks(pool, 0, chunks, total, merger, add);
}

}  // namespace zolt
