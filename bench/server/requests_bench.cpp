// What the frame around an action costs: a connection, its hello, a header and a short answer. The processor
// time is that of both sides.
#include <benchmark/benchmark.h>

#include <array>

#include "client/connection.h"
#include "request/action_codes.h"
#include "server/server.h"

namespace zolt {
namespace {

// One server for all client threads of a run.
struct Running {
  Running() { (void)server.Start(); }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  Server server{*host, *grid, {}};
};

void ServerVersion(benchmark::State& state) {
  static Running running;
  const ServerAddress address{"127.0.0.1", running.server.Port()};
  const QJPLIM_ACTION header = MakeHeader(action::serverVersion);
  for (auto _ : state) {
    Connection connection(address);
    connection.Write(header);
    benchmark::DoNotOptimize(connection.Read<std::array<std::int32_t, 6>>());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ServerVersion)->Threads(1)->Threads(8)->Threads(64)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
}  // namespace zolt
