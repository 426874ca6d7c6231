// What clients want to know of a graph, as both records say it.
#pragma once

#include "actions/graphs/wire.h"
#include "engines/graphs/measures.h"

namespace zolt {

// Some wishes for communities bring others with them, or keep them out.
void SettleCommunities(const GraphNumbers& numbers, GraphFlags& flags);

// Refuses what can't be, journaled. `community` and `noColor` hold as they are.
Status ReadGraphWishes(RequestContext& ccx, const GraphFlags& flags, const GraphNumbers& numbers,
                       const GraphSizes& sizes, GraphWishes& wishes);

}  // namespace zolt
