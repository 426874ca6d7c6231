#include "actions/graphs/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

QJPLIM_HYPGRP_PARMS Links() {
  QJPLIM_HYPGRP_PARMS parameters;
  parameters.varNameCount = 2;
  parameters.varNamesLength = 4;
  parameters.numbers.flags = GraphNumbers::kWide;
  return parameters;
}
QJPLIM_GRAPH_PARMS Edges() {
  QJPLIM_GRAPH_PARMS parameters;
  for (const auto end : {parameters.kSource, parameters.kTarget}) {
    parameters.counts[end] = 1;
    parameters.nameLengths[end] = 5;
  }
  return parameters;
}
QJPLIM_HYPGRPWHERE_PARMS Values() {
  QJPLIM_HYPGRPWHERE_PARMS parameters;
  parameters.firstVarNameLength = parameters.secondVarNameLength = 2;
  return parameters;
}

constexpr std::array<QJChar, 5> kKind{U'k', U'i', U'n', U'd'};

const SmallestRequests kGraphs{
    {action::hypergroup, RawBytes(Links(), U'x', U'\0', U'y', U'\0'), true},
    {action::graph, RawBytes(Edges(), kKind, kKind)},
    {action::hypGrpWhere, RawBytes(Values(), U'x', U'\0', U'y', U'\0')},
};

}  // namespace
}  // namespace zolt
