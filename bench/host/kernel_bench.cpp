// Memory pools, events and named values of the host.
#include <benchmark/benchmark.h>

#include <memory>
#include <memory_resource>
#include <string>
#include <vector>

#include "host/api/kernel.h"

namespace zolt {
namespace {

// Times pools, events, threads, named values and traps of a single host handle, which is created
// before main and shared by the benchmarks. The heap benchmark repeats the block sizes of the pool
// benchmark, but has to free each block by itself. The event benchmark bounces between two
// threads, with one event for each direction.
const std::unique_ptr<QJHandle> host = CreateHostHandle();

// Memory pattern of a task: many small blocks, which are freed together.
void BM_PoolAllocateAndReset(benchmark::State& state) {
  const auto pool = host->CreatePool("bench");
  const auto blocks = state.range(0);
  for (auto _ : state) {
    // Sizes cycle through 16, 40, 64 and so on up to 160 bytes.
    for (std::int64_t i = 0; i < blocks; ++i) benchmark::DoNotOptimize(pool->allocate(16 + i % 7 * 24));
    pool->Reset();
  }
  state.SetItemsProcessed(state.iterations() * blocks);
}
BENCHMARK(BM_PoolAllocateAndReset)->Arg(10)->Arg(1000)->Arg(100000);

void BM_HeapAllocateAndFree(benchmark::State& state) {
  std::vector<void*> blocks(static_cast<std::size_t>(state.range(0)));
  auto* const heap = std::pmr::new_delete_resource();
  for (auto _ : state) {
    for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i] = heap->allocate(16 + i % 7 * 24);
    // A memory resource must get back the size that was allocated, so the same formula is
    // repeated.
    for (std::size_t i = 0; i < blocks.size(); ++i) heap->deallocate(blocks[i], 16 + i % 7 * 24);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_HeapAllocateAndFree)->Arg(1000);

void BM_PoolReset(benchmark::State& state) {
  const auto pool = host->CreatePool("bench");
  for (auto _ : state) {
    state.PauseTiming();
    for (std::int64_t i = 0; i < state.range(0); ++i) benchmark::DoNotOptimize(pool->allocate(64));
    state.ResumeTiming();
    pool->Reset();
  }
}
// The count is fixed because the library would choose it by the timed part alone, and a short
// Reset would then bring very many rounds of untimed allocations.
BENCHMARK(BM_PoolReset)->Arg(1)->Arg(1000000)->Iterations(20);

// Hands a task to another thread and waits for its result.
void BM_EventRoundTrip(benchmark::State& state) {
  const auto task = host->CreateEvent("task");
  const auto done = host->CreateEvent("done");
  const auto partner = host->CreateThread("partner", [&] {
    while (task->Wait().Ok()) {
      // Reset comes before the answer. After it, the next task could be posted at any moment, and
      // a late Reset would erase it and leave both threads waiting.
      task->Reset();
      done->Post();
    }
    return Status();
  });
  for (auto _ : state) {
    task->Post();
    (void)done->Wait();  // can't fail without a timeout
    done->Reset();
  }
  // Makes Wait return a failure in the partner, which ends its loop.
  task->Post(ZOLT_E_TIMEOUT);
}
// Real time, since the main thread sleeps while the partner works, which CPU time would not show.
BENCHMARK(BM_EventRoundTrip)->UseRealTime();

void BM_ThreadStartAndEnd(benchmark::State& state) {
  for (auto _ : state) host->CreateThread("short", [] { return Status(); });
}
BENCHMARK(BM_ThreadStartAndEnd)->UseRealTime();

void BM_NamedValue(benchmark::State& state) {
  for (int i = 0; i < 200; ++i) {
    // Can't fail for a new name.
    (void)host->SetNamedValue(U"name." + FromAscii(std::to_string(i)), std::int64_t{i});
  }
  NamedValue value;
  for (auto _ : state) benchmark::DoNotOptimize(host->GetNamedValue(U"name.137", value));
}
BENCHMARK(BM_NamedValue)->ThreadRange(1, 4);

void BM_Trap(benchmark::State& state) {
  for (auto _ : state) host->Trap([] {});
}
BENCHMARK(BM_Trap);

}  // namespace
}  // namespace zolt
