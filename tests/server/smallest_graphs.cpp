#include "actions/graphs/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

// x is a number, so that only `kind` names vertices; one value alone makes no graph.
QJPLIM_HYPGRP_PARMS Links() {
  QJPLIM_HYPGRP_PARMS parameters;
  parameters.varNameCount = 2;
  parameters.varNamesLength = 4;
  parameters.numbers.flags = GraphNumbers::kWide | GraphNumbers::kTakeNumbers;
  return parameters;
}
QJPLIM_HYPGRPWHERE_PARMS Values() {
  QJPLIM_HYPGRPWHERE_PARMS parameters;
  parameters.firstVarNameLength = parameters.secondVarNameLength = 2;
  return parameters;
}

const SmallestRequests kGraphs{
    {action::hypergroup, Says(Links(), U'x', U'\0', U'y', U'\0')},
    {action::hypGrpWhere, Says(Values(), U'x', U'\0', U'y', U'\0')},
};

}  // namespace
}  // namespace zolt
