// Benchmarks of a grid. Run them as one, or alone to compare:
//   mpiexec -n 5 build/bin/bench_grid
#include <benchmark/benchmark.h>

#include "bench/grid/grid.h"
#include "host/api/kernel.h"

namespace zolt {

std::unique_ptr<QJGrid> ownGrid;

namespace {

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
  const zolt::Communicator& world = zolt::ownGrid->World();
  zolt::Silence silence;
  benchmark::RunSpecifiedBenchmarks(world.Rank() == world.Size() - 1 ? nullptr : &silence);
  zolt::ownGrid.reset();
}
