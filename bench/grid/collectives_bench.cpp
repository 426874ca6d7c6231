// Cost of collective operations between the processes of a grid.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "bench/grid/grid.h"

namespace zolt {
namespace {

// All processes must make the same calls, so the numbers of iterations are fixed.
void SumOfOneNumber(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(ownGrid->World().Sum(1));
}
// Elapsed time counts, as waiting for other processes need not use CPU time.
BENCHMARK(SumOfOneNumber)->Iterations(5000)->UseRealTime();

void Broadcast(benchmark::State& state) {
  std::vector<std::byte> data(static_cast<std::size_t>(state.range()), std::byte{1});
  for (auto _ : state) {
    ownGrid->World().Broadcast(data, ownGrid->World().Size() - 1);
    // A process may leave the broadcast before the others have their data. The barrier makes the
    // iteration last until all have finished it.
    ownGrid->World().Barrier();
  }
  state.SetBytesProcessed(state.iterations() * state.range());
}
BENCHMARK(Broadcast)->Arg(1 << 10)->Iterations(2000)->UseRealTime();
BENCHMARK(Broadcast)->Arg(1 << 30)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

// The argument is the number of bytes that each process sends in total.
void AllToAll(benchmark::State& state) {
  Communicator& world = ownGrid->World();
  const auto size = static_cast<std::size_t>(world.Size());
  // Rounded down: three processes share 2^30 bytes as 357,913,941 each, and one byte is left out.
  // A process also has a part for itself.
  const std::size_t part = static_cast<std::size_t>(state.range()) / size;
  std::vector<std::byte> sent(part * size, std::byte{1}), received(part * size);
  std::vector<Communicator::Bytes> out;
  std::vector<Communicator::Room> in;
  for (std::size_t i = 0; i < size; ++i) {
    // These are views into `sent` and `received`, which therefore must keep their size and outlive
    // the loop.
    out.push_back(std::span(sent).subspan(i * part, part));
    in.push_back(std::span(received).subspan(i * part, part));
  }
  for (auto _ : state) {
    world.AllToAll(out, in);
    world.Barrier();
  }
  state.SetBytesProcessed(state.iterations() * state.range());
}
BENCHMARK(AllToAll)->Arg(1 << 30)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

void SumOfManyNumbers(benchmark::State& state) {
  std::vector<double> numbers(static_cast<std::size_t>(state.range()), 1);
  // `count` is a number of doubles, not of bytes, and the sum replaces the values in `into`.
  const auto add = [](const std::byte* from, std::byte* into, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
      reinterpret_cast<double*>(into)[i] += reinterpret_cast<const double*>(from)[i];
    }
  };
  for (auto _ : state)
    ownGrid->World().Reduce(std::as_writable_bytes(std::span(numbers)), sizeof(double), add);
  state.SetBytesProcessed(state.iterations() * state.range() * 8);
}
BENCHMARK(SumOfManyNumbers)->Arg(10)->Iterations(2000)->UseRealTime();
// 2^24 numbers are 128 MiB per process, against 80 bytes in the small case, where latency
// dominates.
BENCHMARK(SumOfManyNumbers)->Arg(1 << 24)->Iterations(5)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
