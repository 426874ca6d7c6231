// Conversion of the graph options in both records into a query.
#pragma once

#include "actions/graphs/wire.h"
#include "engines/graphs/measures.h"

namespace zolt {

// Options for communities imply or exclude others.
void CompleteCommunityOptions(const GraphNumbers& numbers, GraphFlags& flags);

// Converts options, and returns an error with a message in the journal if they are invalid. Call
// CompleteCommunityOptions first.
Status ReadGraphQuery(RequestContext& ccx, const GraphFlags& flags, const GraphNumbers& numbers,
                      const GraphSizes& sizes, GraphQuery& graphQuery);

}  // namespace zolt
