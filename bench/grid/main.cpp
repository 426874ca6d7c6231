// Benchmarks of a grid. Run them on several processes, or on one for comparison:
//   mpiexec -n 5 --bind-to none build/bin/bench_grid
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <span>

#include "bench/grid/grid.h"
#include "host/api/kernel.h"

namespace zolt {

std::unique_ptr<QJGrid> ownGrid;
std::vector<pid_t> ownProcesses;

namespace {

// Reporter of the worker processes, whose measurements are not printed.
struct Silence final : benchmark::BenchmarkReporter {
  bool ReportContext(const Context&) override { return true; }
  void ReportRuns(const std::vector<Run>&) override {}
};

}  // namespace
}  // namespace zolt

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  const auto host = zolt::CreateHostHandle();
  Exported_QJHandle = host.get();
  zolt::ownGrid = zolt::JoinGrid(*host);
  zolt::Communicator& world = zolt::ownGrid->World();
  zolt::ownProcesses.resize(static_cast<std::size_t>(world.Size()));
  const pid_t mine = getpid();
  world.AllGather(std::as_bytes(std::span(&mine, 1)), std::as_writable_bytes(std::span(zolt::ownProcesses)));
  zolt::Silence silence;
  benchmark::RunSpecifiedBenchmarks(world.Rank() == world.Size() - 1 ? nullptr : &silence);
  zolt::ownGrid.reset();
}
