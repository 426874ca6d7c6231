// Overhead of a request: connection, handshake, header and a short reply. CPU time includes both sides.
#include <benchmark/benchmark.h>

#include <array>

#include "bench/own_server.h"
#include "client/connection.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {
namespace {

void ServerVersion(benchmark::State& state) {
  static const OwnServer server;  // shared by the client threads of a run
  const QJPLIM_ACTION header = MakeHeader(action::serverVersion);
  for (auto _ : state) {
    Connection connection(server.address);
    connection.Write(header);
    benchmark::DoNotOptimize(connection.Read<std::array<std::int32_t, 6>>());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ServerVersion)->Threads(1)->Threads(8)->Threads(64)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
}  // namespace zolt
