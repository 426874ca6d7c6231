#include "request/apart.h"

#include "request/terms.h"

namespace zolt {

std::unique_ptr<RequestContext> StepAside(RequestContext& ccx) {
  auto apart = std::make_unique<RequestContext>(ccx.instance, ccx.client);
  TermsOf(*apart) = TermsOf(ccx);
  apart->started = ccx.started;
  apart->furtherTables = ccx.furtherTables;
  apart->isHeard = ccx.isHeard;
  return apart;
}

}  // namespace zolt
