// Cost of writing a line to the request log, which happens after the client has its reply.
#include <benchmark/benchmark.h>

#include "actionlog/log.h"
#include "client/connection.h"
#include "request/action_codes.h"
#include "request/request_state.h"

namespace zolt {
namespace {

void WriteLine(benchmark::State& state) {
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  ServerOptions options;
  options.log.form = ActionLogOptions::Form::Standard;
  InstanceState instance(*host, *grid, Role::Soloist, options);
  ZoltSysLog log(instance, U"/bench", 1);
  ClientLink noClient(nullptr, instance.end);
  RequestContext ccx(instance, noClient);
  MutableStateOf(ccx).header = MakeHeader(action::summary, "SALES");
  MutableStateOf(ccx).visible.where = U"price > 100 and kind = 'new'";
  ccx.logRecord.Begin(ccx.header);
  for (auto _ : state) log.Write(ccx, {}, "Summary");
}
BENCHMARK(WriteLine);

}  // namespace
}  // namespace zolt
