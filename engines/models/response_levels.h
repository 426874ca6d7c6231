#pragma once

#include "engines/models/design.h"
#include "request/request.h"

namespace zolt {

// Finds the two levels of the response, of which the first is the event, or the last if `isLastEvent`. From
// then on all readers of the design have 1 for it and 0 for the other. Fails with
// ZOLT_E_MODEL_RESPONSE_LEVELS, journaled, when there are more. Collective.
Status FindResponseLevels(RequestContext& ccx, const FormattedColumn& response, bool isLastEvent,
                          ModelDesign& design);

}  // namespace zolt
