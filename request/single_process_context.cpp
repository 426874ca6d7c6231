/*
 * Creates a second context for the same instance and client, then carries over the state, start
 * time, further tables and authentication flag.
 */
#include "request/single_process_context.h"

#include "request/request_state.h"

namespace zolt {

std::unique_ptr<RequestContext> MakeSingleProcessContext(RequestContext& ccx) {
  auto apart = std::make_unique<RequestContext>(ccx.instance, ccx.client);
  MutableStateOf(*apart) = MutableStateOf(ccx);
  apart->started = ccx.started;
  apart->furtherTables = ccx.furtherTables;
  apart->isPreauthenticated = ccx.isPreauthenticated;
  return apart;
}

}  // namespace zolt
